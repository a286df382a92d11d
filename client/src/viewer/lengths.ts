import type { LengthUnit } from '@zorlen/workbench';
import { metresPerUnit } from '../geometry/model-view.ts';

const digits = { mm: 2, cm: 3, m: 4, in: 3 } as const; // about a hundredth of a millimetre

/** A length in metres as people write it, without its unit. "3,175 mm" would be 3 mm to many. */
export function lengthIn(unit: LengthUnit, metres: number): string {
  const format = new Intl.NumberFormat(undefined, {
    maximumFractionDigits: digits[unit],
    useGrouping: false,
    signDisplay: 'negative', // no "-0" for the middle of a part
  });
  return format.format(metres / metresPerUnit[unit]);
}

export function showLength(unit: LengthUnit, metres: number): string {
  return `${lengthIn(unit, metres)} ${unit}`;
}

export function showAngle(degrees: number): string {
  return `${new Intl.NumberFormat(undefined, { maximumFractionDigits: 2 }).format(degrees)}°`;
}
