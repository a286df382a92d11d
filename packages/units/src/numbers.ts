import type { NumericRepresentation, QuantityResult } from '@zorlen/types';
import { invalid, success, unsupported } from './results.ts';

/** Accepts a computed number; `underflow` says that a result of 0 can only be a vanished one. */
export function checkedNumber(
  value: number,
  representation: NumericRepresentation | undefined,
  underflow: boolean,
): QuantityResult<number> {
  if (!Number.isFinite(value)) {
    return invalid('NUMERIC_OVERFLOW', 'Operation produced a non-finite value.');
  }
  if (underflow && value === 0) {
    return unsupported('NUMERIC_UNDERFLOW', 'Operation underflowed finite binary64.');
  }
  if (representation === 'safe-integer' && !Number.isSafeInteger(value)) {
    return unsupported('REPRESENTATION_UNSUPPORTED', 'Operation does not preserve a safe integer.');
  }
  return success(value);
}

/** Accepts the scale of a unit, or the quotient of two scales: neither may vanish. */
export function checkedScale(scale: number): QuantityResult<number> {
  return checkedNumber(withoutRoundingNoise(scale), undefined, true);
}

/**
 * Gives the short decimal number that binary arithmetic just missed, and any other number as it is.
 * The unit library has an inch as 0.025400000000000002 m, and 10 of those are no whole number of
 * millimetres. Short is what has at most 13 significant digits once it is rounded to 15.
 */
export function withoutRoundingNoise(value: number): number {
  const digits = value.toPrecision(15);
  return /00(?:e|$)/.test(digits) ? Number(digits) : value;
}
