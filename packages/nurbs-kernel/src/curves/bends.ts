import { add, cross, dot, norm, scaled, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Curve } from './data.ts';
import { derivativesOn } from './evaluate.ts';

/** The vector to the centre of curvature, as long as the curvature. Where the curve stands still it is zero. */
export function curvatureAt(curve: Curve, t: number): Vector {
  const [, first, second] = derivativesOn(curve, t, 2) as [Vector, Vector, Vector];
  const square = dot(first, first);
  if (square === 0) return [0, 0, 0];
  const along = dot(first, second) / square;
  return scaled(add(second, scaled(first, -along)), 1 / square);
}

/** Parameters where the curve bends more than at both sides of them. */
export function tightestBends(curve: Curve, from: number, to: number): number[] {
  if (curve.kind === 'line' || curve.kind === 'circle') return [];
  const bend = (t: number) => norm(curvatureAt(curve, t));
  return smoothStretches(curve, from, to).flatMap((places) => {
    const bends = places.map(bend);
    return places.flatMap((place, i) => {
      const before = bends[i - 1] ?? -1;
      const after = bends[i + 1] ?? -1;
      const isPeak = bends[i]! > 0 && bends[i]! >= before && bends[i]! > after;
      return isPeak ? [peakBetween(bend, places[i - 1] ?? place, places[i + 1] ?? place)] : [];
    });
  });
}

/** A place where the curve passes from one bending side to the other, or the straight stretch between the two. */
export interface Inflection {
  readonly t: number;
  readonly end?: number;
}

export function inflections(curve: Curve, from: number, to: number): Inflection[] {
  if (curve.kind !== 'bspline') return [];
  const places = [...new Set(smoothStretches(curve, from, to).flat())];
  const found: Inflection[] = [];
  let last: { t: number; side: Vector } | undefined;
  // The ends of a clamped curve count with their own derivatives, and a knot with those after it.
  for (const t of places) {
    const side = bendingSide(curve, t);
    if (!side) continue;
    if (last && dot(last.side, side) < 0) {
      const known = last.side;
      const bendsAsBefore = (at: number) => dot(known, bendingSide(curve, at) ?? [0, 0, 0]) > 0;
      const bendsAsAfter = (at: number) => dot(side, bendingSide(curve, at) ?? [0, 0, 0]) > 0;
      const start = lastWhere(bendsAsBefore, last.t, t);
      const end = lastWhere((at) => !bendsAsAfter(at), start, t);
      found.push(end - start > 1e-9 * (to - from) ? { t: start, end } : { t: (start + end) / 2 });
    }
    last = { t, side };
  }
  return found;
}

/** The direction around which the curve turns, or nothing where it runs straight. */
function bendingSide(curve: Curve, t: number): Vector | undefined {
  const [, first, second] = derivativesOn(curve, t, 2) as [Vector, Vector, Vector];
  const side = cross(first, second);
  // Derivatives of a straight stretch are off by rounding alone.
  const isStraight = norm(side) * (curve.to - curve.from) <= 1e-12 * norm(first) ** 2;
  return isStraight ? undefined : side;
}

/** Places from knot to knot, close enough that the bend has at most one peak between three neighbours. */
function smoothStretches(curve: Curve, from: number, to: number): number[][] {
  const breaks = breaksBetween(curve, from, to);
  const count = curve.kind === 'bspline' ? 4 * curve.degree + 4 : 64;
  return breaks.slice(1).map((end, i) => {
    const start = breaks[i]!;
    return Array.from({ length: count + 1 }, (_, k) => start + ((end - start) * k) / count);
  });
}

const GOLDEN = (Math.sqrt(5) - 1) / 2;

function peakBetween(height: (t: number) => number, from: number, to: number): number {
  let low = from;
  let high = to;
  let left = high - GOLDEN * (high - low);
  let right = low + GOLDEN * (high - low);
  let heights = [height(left), height(right)] as const;
  while (high - low > 1e-10 * Math.max(1, Math.abs(low), Math.abs(high))) {
    if (heights[0] > heights[1]) {
      [high, right] = [right, left];
      left = high - GOLDEN * (high - low);
      heights = [height(left), heights[0]];
    } else {
      [low, left] = [left, right];
      right = low + GOLDEN * (high - low);
      heights = [heights[1], height(right)];
    }
  }
  return (low + high) / 2;
}

/** The end of the stretch from `from` on where something holds, which ends before `to`. */
function lastWhere(holds: (t: number) => boolean, from: number, to: number): number {
  let low = from;
  let high = to;
  while (high - low > 1e-15 * Math.max(1, Math.abs(low), Math.abs(high))) {
    const middle = (low + high) / 2;
    if (middle === low || middle === high) break;
    if (holds(middle)) low = middle;
    else high = middle;
  }
  return low;
}
