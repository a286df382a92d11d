/*
 * Reports each coordinate that isn't a finite number, for poses and keyframes alike;
 * Number.isFinite converts nothing, so the string "1" is refused as NaN is.
 */
import type { PlainRecord } from '@zorlen/core';
import type { MechanismIssue } from '@zorlen/types';
import { issue, type IssuePath } from '../issues.ts';

export function checkCoordinates(coordinates: PlainRecord, path: IssuePath): MechanismIssue[] {
  return Object.entries(coordinates)
    .filter(([, value]) => !Number.isFinite(value))
    .map(([id]) =>
      issue(
        'INVALID_VALUE',
        [...path, id],
        `Coordinate "${id}" must be finite.`,
        "Give a plain number in the coordinate's unit.",
      ),
    );
}
