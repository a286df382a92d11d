import type { Value } from '../values/values.ts';

/** How finely curves are drawn: by the special variables `$fn`, `$fa` and `$fs`. */
export interface Resolution {
  /** Sides of a full circle; 0 lets the other two decide. */
  readonly count: number;
  /** Least angle of a side, in degrees. */
  readonly angle: number;
  /** Least length of a side. */
  readonly length: number;
}

const FEWEST_SIDES = 5; // unless `$fn` asks for fewer
const MOST_SIDES = 100_000; // a typing error shouldn't fill the memory

/** Reads the special variables as the place sees them that draws the curve. */
export function resolutionOf({ special }: { special(name: string): Value }): Resolution {
  return {
    count: positive(special('$fn'), 0),
    angle: positive(special('$fa'), 12),
    length: positive(special('$fs'), 2),
  };
}

function positive(value: Value, otherwise: number): number {
  return typeof value === 'number' && value > 0 ? Math.max(value, 0.01) : otherwise;
}

/** The sides of a circle of this radius. */
export function fragmentsOf(radius: number, { count, angle, length }: Resolution): number {
  if (count > 0) return Math.min(MOST_SIDES, Math.max(3, Math.trunc(count)));
  const sides = Math.ceil(Math.min(360 / angle, (2 * Math.PI * Math.abs(radius)) / length));
  return Math.min(MOST_SIDES, Math.max(FEWEST_SIDES, sides));
}
