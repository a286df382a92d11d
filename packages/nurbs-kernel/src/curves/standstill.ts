import { dot, norm, unit, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Curve } from './data.ts';
import { derivativesOn } from './evaluate.ts';

const BESIDE = 1e-4; // of the curve's range

/**
 * The unit vector along the curve. Splines may stand still, as the image of an edge does where somebody looks along it;
 * there it is that of a place beside, within the curve.
 */
export function directionAt(curve: Curve, t: number): Vector {
  const here = speedAt(curve, t);
  if (curve.kind !== 'bspline') return unit(here);
  const { from, to } = curve;
  const aside = speedAt(curve, t + (t < (from + to) / 2 ? BESIDE : -BESIDE) * (to - from));
  return unit(norm(here) > 0.01 * norm(aside) ? here : aside);
}

const SAMPLES = 8; // between two knots

/** Where a spline stands still and goes back, in order. */
export function turningBacks(curve: Curve): number[] {
  if (curve.kind !== 'bspline') return [];
  const breaks = breaksBetween(curve, curve.from, curve.to);
  // Places off the knots, which a curve may turn back at.
  const places = breaks.slice(1).flatMap((end, at) => {
    const start = breaks[at]!;
    return Array.from({ length: SAMPLES }, (_, k) => start + ((end - start) * (k + 0.5)) / SAMPLES);
  });
  const speeds = places.map((t) => speedAt(curve, t));
  return places.slice(1).flatMap((high, at) => {
    const isReversed = dot(speeds[at]!, speeds[at + 1]!) < 0;
    return isReversed ? (reversalBetween(curve, places[at]!, high) ?? []) : [];
  });
}

/**
 * The place where the direction is suddenly the opposite one, or null where the curve just bends much. Images of fitted
 * edges don't stand still to the last digit, but turn within next to nothing.
 */
function reversalBetween(curve: Curve, from: number, to: number): number | null {
  const range = curve.to - curve.from;
  let [low, high] = [from, to];
  let [before, after] = [low, high].map((t) => speedAt(curve, t)) as [Vector, Vector];
  while (high - low > 1e-12 * range) {
    const isSudden = high - low <= BESIDE * range;
    const middle = (low + high) / 2;
    const speed = speedAt(curve, middle);
    if (dot(before, speed) <= 0) {
      [high, after] = [middle, speed];
    } else if (isSudden) {
      low = middle;
    } else if (dot(speed, after) <= 0) {
      [low, before] = [middle, speed];
    } else {
      return null;
    }
  }
  return (low + high) / 2;
}

const speedAt = (curve: Curve, t: number) => derivativesOn(curve, t, 1)[1]!;
