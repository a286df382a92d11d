import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';

/** Values of u and v at which a surface may bend suddenly, from low to high. */
export interface Knots {
  readonly u: readonly number[];
  readonly v: readonly number[];
}

/**
 * Parameters that part a curve in u and v into stretches that rules of integration can measure: each is smooth, turns
 * by a quarter at most, and crosses none of the surface's knots.
 */
export function stretchesOf(uv: Curve, knots: Knots): number[] {
  const smooth = smoothStretchesOf(uv);
  if (knots.u.length === 0 && knots.v.length === 0) return smooth;
  const crossings = smooth
    .slice(1)
    .flatMap((end, i) => crossingsWithin(uv, smooth[i]!, end, knots));
  return [...smooth, ...crossings].toSorted((a, b) => a - b);
}

/** The rule gives a quarter turn of an arc, or around a round surface, to the last digit, but a whole one only roughly. */
function smoothStretchesOf(uv: Curve): number[] {
  const turn = turnOf(uv);
  if (turn === null) return breaksBetween(uv, uv.from, uv.to);
  const quarters = Math.ceil(turn / (Math.PI / 2) - 1e-9);
  const count = quarters > MAX_QUARTERS ? 1 : Math.max(1, quarters);
  const step = (uv.to - uv.from) / count;
  return [...Array.from({ length: count }, (_, i) => uv.from + i * step), uv.to];
}

const MAX_QUARTERS = 8; // what is longer is a length, not an angle

/** How far an arc turns, or a straight line leads around a surface whose u is an angle; null for other curves. */
function turnOf(uv: Curve): number | null {
  if (uv.kind === 'line') return Math.abs(uv.direction[0]) * (uv.to - uv.from);
  if (uv.kind === 'circle' || uv.kind === 'ellipse') return uv.to - uv.from;
  const isStraight = uv.kind === 'bspline' && uv.poles.length === 2;
  return isStraight ? Math.abs(uv.poles[1]![0] - uv.poles[0]![0]) : null;
}

const SAMPLES = 8; // a curve that crosses a knot twice between two of them only costs halvings

function crossingsWithin(uv: Curve, from: number, to: number, knots: Knots): number[] {
  const places = Array.from({ length: SAMPLES + 1 }, (_, i) => from + ((to - from) * i) / SAMPLES);
  const points = places.map((t) => pointOn(uv, t));
  const margin = 1e-9 * (to - from);
  return ([knots.u, knots.v] as const).flatMap((values, axis) =>
    places.slice(1).flatMap((end, i) => {
      const [before, after] = [points[i]![axis]!, points[i + 1]![axis]!];
      const [low, high] = before < after ? [before, after] : [after, before];
      return values
        .filter((knot) => knot > low && knot <= high)
        .map((knot) => crossingBetween(uv, axis, knot, places[i]!, end))
        .filter((t) => t > from + margin && t < to - margin);
    }),
  );
}

function crossingBetween(uv: Curve, axis: number, knot: number, from: number, to: number): number {
  const rises = pointOn(uv, to)[axis]! > pointOn(uv, from)[axis]!;
  let [low, high] = [from, to];
  while (high - low > 1e-14 * Math.max(1, Math.abs(low), Math.abs(high))) {
    const middle = (low + high) / 2;
    if (pointOn(uv, middle)[axis]! < knot === rises) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}
