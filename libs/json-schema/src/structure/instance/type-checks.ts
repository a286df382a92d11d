/*
 * Builds the check that decides whether a value is of the kind that `type` names. `typeCheck`
 * splits unions into their members, and `memberCheck` sends built-in names to `builtInCheck` and
 * references to the schema compiler. References are resolved while the check is built, so judging
 * a value needs no more lookups of definitions.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { referenceOf } from '../definitions.ts';
import { shown, type StructureFinding } from '../findings.ts';
import { primitiveFault, primitiveTypes } from '../types.ts';
import type { SchemaCompiler } from './compile-schema.ts';
import { misfitOf, report, type ValueCheck } from './instance-run.ts';

/** The check of what `type` says: a built-in type, a defined one, or a union. */
export function typeCheck(schema: PlainRecord, compiler: SchemaCompiler): ValueCheck | undefined {
  const type = getOwn(schema, 'type');
  if (Array.isArray(type)) return unionCheck(type, schema, compiler);
  return type === undefined ? undefined : memberCheck(type, schema, compiler);
}

function memberCheck(member: unknown, schema: PlainRecord, compiler: SchemaCompiler): ValueCheck {
  if (typeof member === 'string') return builtInCheck(member, schema);
  const target = compiler.findType(referenceOf(member));
  // `prepareInstanceCheck` refuses documents with findings before anything is compiled, so this
  // guards an invariant and isn't a finding about a value.
  if (target === undefined) throw new Error('A sound schema has no open references.');
  return compiler.compile(target);
}

function builtInCheck(type: string, schema: PlainRecord): ValueCheck {
  if (primitiveTypes.has(type)) {
    const encoding = getOwn(schema, 'contentEncoding') as string | undefined;
    return (value, run) => {
      const fault = primitiveFault(type, value, encoding);
      if (fault !== undefined) report(run, fault.code, fault.message);
    };
  }
  // `any` needs a check that accepts everything, because a union calls one for each member.
  if (type === 'any') return () => {};
  const isList = ['array', 'set', 'tuple'].includes(type);
  // The code follows the name, so `set` gives INSTANCE_SET_EXPECTED though the message just asks
  // for a list.
  const code: StructureFinding['code'] = `INSTANCE_${type.toUpperCase()}_EXPECTED`;
  const wanted = isList ? 'a list' : 'an object';
  return (value, run) => {
    if (isList ? Array.isArray(value) : isPlainRecord(value)) return;
    report(run, code, `${shown(value)} is not ${wanted}`);
  };
}

function unionCheck(
  members: readonly unknown[],
  schema: PlainRecord,
  compiler: SchemaCompiler,
): ValueCheck {
  const checks = members.map((member) => memberCheck(member, schema, compiler));
  return (value, run) => {
    // The first member that fits ends the search. Otherwise the members' findings are dropped and
    // their messages become the reason of one finding.
    const reason = misfitOf(checks, value, run);
    if (reason !== undefined)
      report(run, 'INSTANCE_TYPE_MISMATCH', `it has none of the types: ${reason}`);
  };
}
