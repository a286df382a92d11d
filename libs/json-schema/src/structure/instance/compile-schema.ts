import type { PlainRecord } from '@zorlen/core';
import type { FindType } from '../definitions.ts';
import { compositionChecks } from './composition-checks.ts';
import { CheckTooLarge, spend, spendOnText, type ValueCheck } from './instance-run.ts';
import { listChecks } from './list-checks.ts';
import { recordChecks } from './record-checks.ts';
import { scalarChecks } from './scalar-checks.ts';
import { typeCheck } from './type-checks.ts';

/** What the checks of one schema are made from. */
export interface SchemaCompiler {
  readonly findType: FindType;
  /** The check of a schema, which may be one whose own check is still being made. */
  compile(schema: PlainRecord): ValueCheck;
}

/** Each open check takes some frames of the stack, of which the caller has used up some too. */
const MAX_OPEN_CHECKS = 600;

export function createSchemaCompiler(findType: FindType): SchemaCompiler {
  const compiled = new Map<PlainRecord, ValueCheck>();
  const compiler: SchemaCompiler = {
    findType,
    compile(schema) {
      let check = compiled.get(schema);
      if (check === undefined) {
        check = createCheck(schema, compiler);
        compiled.set(schema, check);
      }
      return check;
    },
  };
  return compiler;
}

function createCheck(schema: PlainRecord, compiler: SchemaCompiler): ValueCheck {
  let parts: SchemaChecks | undefined; // made on first use, since types may contain themselves
  return (value, run) => {
    parts ??= checksOf(schema, compiler);
    run.openChecks += 1;
    if (run.openChecks > MAX_OPEN_CHECKS) throw new CheckTooLarge();
    spend(run, 1);
    if (typeof value === 'string') spendOnText(run, value);

    const earlierFindings = run.findings.length;
    parts.type?.(value, run);
    // A value of another type is not measured as well.
    if (run.findings.length === earlierFindings) {
      for (const check of parts.ofScalars) check(value, run);
    }
    for (const check of parts.others) check(value, run);
    run.openChecks -= 1;
  };
}

interface SchemaChecks {
  readonly type: ValueCheck | undefined;
  readonly ofScalars: readonly ValueCheck[];
  readonly others: readonly ValueCheck[];
}

function checksOf(schema: PlainRecord, compiler: SchemaCompiler): SchemaChecks {
  return {
    type: typeCheck(schema, compiler),
    ofScalars: scalarChecks(schema),
    others: [
      ...listChecks(schema, compiler),
      ...recordChecks(schema, compiler),
      ...compositionChecks(schema, compiler),
    ],
  };
}
