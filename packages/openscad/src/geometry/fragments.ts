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
    count: positive(special('$fn')),
    angle: Math.max(LEAST, positive(special('$fa'))),
    length: Math.max(LEAST, positive(special('$fs'))),
  };
}

const LEAST = 0.01; // the language takes everything below it for that, also 0 and what is no number

function positive(value: Value): number {
  return typeof value === 'number' && value > 0 ? value : 0;
}

/** The sides of a circle of this radius. */
export function fragmentsOf(radius: number, { count, angle, length }: Resolution): number {
  if (count > 0) return Math.min(MOST_SIDES, Math.max(3, Math.trunc(count)));
  const sides = Math.ceil(Math.min(360 / angle, (2 * Math.PI * Math.abs(radius)) / length));
  return Math.min(MOST_SIDES, Math.max(FEWEST_SIDES, sides));
}
