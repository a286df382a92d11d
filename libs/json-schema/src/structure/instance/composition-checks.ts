/*
 * Turns the keywords that combine schemas into checks that run beside the type check of a value.
 * The parts of allOf and the chosen branch of a condition report their own faults, while anyOf,
 * oneOf and not only ask whether the value fits and then report one finding. A keyword that is
 * absent adds no check.
 */
import { getOwn, type PlainRecord } from '@zorlen/core';
import { shown, shownChoices } from '../findings.ts';
import type { SchemaCompiler } from './compile-schema.ts';
import { fits, misfitOf, report, type ValueCheck } from './instance-run.ts';

/** The checks of the schemas that a value has to fit besides its type. */
export function compositionChecks(schema: PlainRecord, { compile }: SchemaCompiler): ValueCheck[] {
  const checksOf = (keyword: string): ValueCheck[] | undefined =>
    (getOwn(schema, keyword) as PlainRecord[] | undefined)?.map(compile);
  const checkOf = (keyword: string): ValueCheck | undefined => {
    const subschema = getOwn(schema, keyword) as PlainRecord | undefined;
    return subschema === undefined ? undefined : compile(subschema);
  };
  // These go into the list as they are, so 1 against two string schemas gives two findings.
  const checks = checksOf('allOf') ?? [];

  const anyOf = checksOf('anyOf');
  if (anyOf !== undefined) {
    checks.push((value, run) => {
      const reason = misfitOf(anyOf, value, run);
      if (reason === undefined) return;
      report(run, 'INSTANCE_ANY_OF_NONE_MATCHED', `it fits no alternative: ${reason}`);
    });
  }
  const oneOf = checksOf('oneOf');
  if (oneOf !== undefined) {
    const alternatives = schema['oneOf'] as PlainRecord[];
    const isChoice = alternatives.every((alternative) => Object.hasOwn(alternative, 'const'));
    const choices =
      isChoice && shownChoices(alternatives.map((alternative) => alternative['const']));
    checks.push((value, run) => {
      // All alternatives are tried, since a second fit is a fault too: with double and integer,
      // 1.5 fits one and passes, but 1 fits both.
      const count = oneOf.filter((check) => fits(check, value, run)).length;
      if (count === 1) return;
      const message =
        choices && count === 0
          ? `${shown(value)} is none of ${choices}`
          : `it fits ${count} of the alternatives, not exactly one`;
      report(run, 'INSTANCE_ONE_OF_INVALID_COUNT', message);
    });
  }
  const not = checkOf('not');
  if (not !== undefined) {
    checks.push((value, run) => {
      if (fits(not, value, run)) report(run, 'INSTANCE_NOT_MATCHED', 'it fits what it must not be');
    });
  }
  const [condition, then, otherwise] = [checkOf('if'), checkOf('then'), checkOf('else')];
  if (condition !== undefined) {
    checks.push((value, run) => {
      // The condition only selects. A missing branch accepts the value, and without a condition
      // neither branch is ever run.
      const branch = fits(condition, value, run) ? then : otherwise;
      branch?.(value, run);
    });
  }
  return checks;
}
