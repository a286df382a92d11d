import { add, dot, norm, scaled, subtract } from '../vectors.ts';
import type { Torus } from './data.ts';
import type { Line } from './line-crossings.ts';

/**
 * How far along a line it crosses a ring that doesn't cross itself. A search by Newton's steps misses one of two crossings
 * that lie close together, about once in 4,000 lines, and then takes what is outside for inside.
 */
export function crossingsOfRing({ frame, major, minor }: Torus, line: Line): number[] {
  const { origin, z } = frame;
  // Distances count from the place nearest to the middle, in units of the larger radius.
  const shift = dot(subtract(origin, line.origin), line.direction);
  const near = subtract(add(line.origin, scaled(line.direction, shift)), origin);
  const away = norm(near) / major;
  const radius = minor / major;
  if (away > 1 + radius) return [];
  const [height, climb] = [dot(near, z) / major, dot(line.direction, z)];

  // (|p|² + 1 − r²)² = 4 (|p|² − z²), where p is the place at t
  const most = away ** 2 + 1 - radius ** 2;
  const roots = rootsBetween(
    [
      most ** 2 - 4 * (away ** 2 - height ** 2),
      8 * height * climb,
      2 * most - 4 + 4 * climb ** 2,
      0,
      1,
    ],
    -1 - radius,
    1 + radius,
  );
  return roots.map((root) => shift + major * refined(root, { away, height, climb, radius }));
}

interface RingLine {
  readonly away: number;
  readonly height: number;
  readonly climb: number;
  readonly radius: number;
}

/** Of thin rings, the polynomial has lost digits that the distance from the ring's circle still has. */
function refined(root: number, { away, height, climb, radius }: RingLine): number {
  let t = root;
  for (let round = 0; round < 3; round += 1) {
    const z = height + climb * t;
    const out = Math.sqrt(Math.max(away ** 2 + t ** 2 - z ** 2, 0));
    const distance = Math.hypot(out - 1, z);
    const slope = ((out - 1) * ((t - z * climb) / out) + z * climb) / distance;
    if (!(Math.abs(slope) > 1e-4)) break; // the line all but touches
    t -= (distance - radius) / slope;
  }
  return t;
}

/** The places where a polynomial changes its sign; its coefficients begin with the constant one. */
function rootsBetween(coefficients: readonly number[], from: number, to: number): number[] {
  const valueAt = (t: number) => coefficients.reduceRight((sum, factor) => sum * t + factor, 0);
  if (coefficients.length === 1) return [];
  const slope = coefficients.slice(1).map((factor, power) => factor * (power + 1));
  const ends = [from, ...rootsBetween(slope, from, to), to];
  return ends.slice(1).flatMap((end, at) => {
    let [low, high] = [ends[at]!, end];
    const isNegative = valueAt(low) < 0;
    if (valueAt(high) < 0 === isNegative) return [];
    for (;;) {
      const middle = (low + high) / 2;
      if (!(middle > low && middle < high)) return [middle];
      if (valueAt(middle) < 0 === isNegative) low = middle;
      else high = middle;
    }
  });
}
