import { CodedError, type PlainRecord } from '@zorlen/core';
import { isDeeperThan, MAX_DEPTH } from '../../depth.ts';
import { withPatternLimits, type MatchPattern } from '../../patterns/index.ts';
import { typeFinder } from '../definitions.ts';
import type { StructureFinding } from '../findings.ts';
import type { SchemaResources } from '../imports.ts';
import { isTypeDefinition } from '../keywords.ts';
import { openSchema } from '../schema/schema-check.ts';
import { createSchemaCompiler } from './compile-schema.ts';
import { CheckTooLarge, findingHere, report, startRun, type ValueCheck } from './instance-run.ts';

/** Returns all faults of a value; none when it fits the schema. */
export type InstanceCheck = (value: unknown) => StructureFinding[];

/**
 * Prepares the check of values against a schema document. Make it once for a schema and keep it. An
 * unsound document, of which `checkSchema` tells all faults, is refused with the code of the first.
 */
export function prepareInstanceCheck(
  schemaDocument: unknown,
  resources?: SchemaResources,
): InstanceCheck {
  const { document, findings } = openSchema(schemaDocument, resources);
  const [fault] = findings;
  if (fault !== undefined) throw new CodedError(fault.code, `${fault.path}: ${fault.message}`);
  const check = rootCheck(document);
  return (value) => withPatternLimits((matches) => runCheck(check, value, matches));
}

function rootCheck(document: PlainRecord): ValueCheck {
  const findType = typeFinder(document);
  const root = Object.hasOwn(document, '$root') ? findType(document['$root']) : document;
  if (root !== undefined && isTypeDefinition(root)) {
    return createSchemaCompiler(findType).compile(root);
  }
  return (_value, run) => {
    report(run, 'INSTANCE_ROOT_UNRESOLVED', 'the schema document describes no values');
  };
}

function runCheck(check: ValueCheck, value: unknown, matches: MatchPattern): StructureFinding[] {
  const run = startRun(matches);
  try {
    if (isDeeperThan(value, MAX_DEPTH)) throw new CheckTooLarge();
    check(value, run);
    return [...run.findings, ...run.refusals];
  } catch (error) {
    if (!(error instanceof CheckTooLarge)) throw error;
    // What was found so far may be from alternatives that were still being tried.
    const message = 'the value is too deep, or its schema too entangled, to be checked';
    return [findingHere(run, 'INSTANCE_MAX_DEPTH_EXCEEDED', message)];
  }
}
