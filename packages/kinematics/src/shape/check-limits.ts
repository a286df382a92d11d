/*
 * Checks one pair of bounds, either of which may be left out. Both must be usable before they are
 * compared with each other, and for symmetric limits the pair must also mirror around 0.
 */
import { isPlainRecord } from '@zorlen/core';
import type { MechanismIssue } from '@zorlen/types';
import { issue, show, unknownKeys, type IssuePath } from '../issues.ts';

const recovery = 'Give finite numbers with lower ≤ upper, and leave out a bound that is open.';

export function checkLimits(
  limits: unknown,
  path: IssuePath,
  { isSymmetric }: { isSymmetric: boolean },
): MechanismIssue[] {
  if (limits === undefined) return [];
  if (!isPlainRecord(limits)) {
    return [issue('INVALID_LIMITS', path, 'Limits must be an object { lower, upper }.', recovery)];
  }
  const { lower, upper } = limits;
  // An open bound becomes an infinity, so the comparisons need no case for it.
  return [
    ...unknownKeys(limits, ['lower', 'upper'], path),
    ...(isBound(lower) && isBound(upper)
      ? checkRange(lower ?? -Infinity, upper ?? Infinity, path, isSymmetric)
      : [unorderedLimits(lower, upper, path)]),
  ];
}

function isBound(value: unknown): value is number | undefined {
  // An infinity written in the document is refused; a bound is opened by leaving it out.
  return value === undefined || Number.isFinite(value);
}

function checkRange(
  lower: number,
  upper: number,
  path: IssuePath,
  isSymmetric: boolean,
): MechanismIssue[] {
  if (lower > upper) return [unorderedLimits(lower, upper, path)];
  // With both bounds open, -Infinity equals -Infinity and passes. With just an upper bound of 30,
  // -Infinity isn't -30 and the limits are refused.
  if (!isSymmetric || lower === -upper) return [];
  return [
    issue(
      'INVALID_LIMITS',
      path,
      `Spherical limits must be symmetric, lower = −upper; got ${lower} and ${upper}.`,
      'Give both bounds, as far to one side as to the other, or neither.',
    ),
  ];
}

function unorderedLimits(lower: unknown, upper: unknown, path: IssuePath): MechanismIssue {
  const message = `Limits need finite lower ≤ upper; got ${show(lower)} and ${show(upper)}.`;
  return issue('INVALID_LIMITS', path, message, recovery);
}
