import { breaksBetween } from '../curves/breaks.ts';
import type { Circle, Curve, Line } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import { fitCurve } from '../curves/fit.ts';
import { movedCurve } from '../placements.ts';
import { noResult } from '../runtime/failures.ts';
import {
  add,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { SpaceMap } from './piece-maps.ts';

/** How exact images are to be. */
export interface Exactness {
  readonly tolerance: number;
  /** The highest degree of images that are polynomials. */
  readonly maxDegree: number;
}

export interface CurveImage {
  readonly curve: Curve;
  /** How far a fitted image lies off the map, else 0. */
  readonly error: number;
  readonly isFitted: boolean;
}

/** A line or an arc if the image is one and runs evenly, else a spline with the curve's own parameter. */
export function imageOfCurve(
  curve: Curve,
  map: SpaceMap,
  { tolerance, maxDegree }: Exactness,
): CurveImage {
  const exact = (image: Curve) => ({ curve: image, error: 0, isFitted: false });
  if (map.placement) return exact(movedCurve(curve, map.placement));
  const pointAt = (t: number) => map.pointAt(pointOn(curve, t));
  const samples = SHARES.map((share) => pointAt(curve.from + share * (curve.to - curve.from)));
  const simple = lineThrough(samples, tolerance) ?? arcThrough(samples, tolerance);
  if (simple) return exact(simple);
  if (curve.kind === 'bspline' && map.degree === 1) {
    return exact({ ...curve, poles: curve.poles.map((pole) => map.pointAt(pole)) });
  }
  const degree = polynomialDegree(curve) * (map.degree ?? Infinity);
  const isExact = degree <= maxDegree;
  const fitted = fitCurve(
    pointAt,
    curveKinks(curve),
    tolerance,
    isExact ? 1 : undefined,
    isExact ? Math.max(degree, 1) : undefined,
  );
  if (!fitted) throw noResult('an edge is bent too sharply to be followed within the tolerance');
  if (isExact) return exact(fitted);
  const error = Math.max(
    ...SHARES.map((share, at) =>
      distance(pointOn(fitted, curve.from + share * (curve.to - curve.from)), samples[at]!),
    ),
  );
  return { curve: fitted, error, isFitted: true };
}

/** The degree of a curve that is one polynomial; else infinite. */
function polynomialDegree(curve: Curve): number {
  if (curve.kind === 'line') return 1;
  if (curve.kind !== 'bspline' || curve.weights) return Infinity;
  return breaksBetween(curve, curve.from, curve.to).length === 2 ? curve.degree : Infinity;
}

/** Shares of a range, evenly spread. */
const SHARES = Array.from({ length: 17 }, (_, at) => at / 16);

function lineThrough(samples: readonly Vector[], tolerance: number): Line | null {
  const start = samples[0]!;
  const chord = subtract(samples.at(-1)!, start);
  const length = norm(chord);
  if (length <= tolerance) return null;
  const isEven = samples.every(
    (sample, at) => distance(sample, add(start, scaled(chord, SHARES[at]!))) <= tolerance,
  );
  return isEven
    ? { kind: 'line', origin: start, direction: scaled(chord, 1 / length), from: 0, to: length }
    : null;
}

/** The arc or the whole circle that runs evenly through 17 points. */
export function arcThrough(samples: readonly Vector[], tolerance: number): Circle | null {
  const start = samples[0]!;
  const [toOne, toOther] = [5, 11].map((at) => subtract(samples[at]!, start)) as [Vector, Vector];
  const normal = cross(toOne, toOther);
  const square = dot(normal, normal);
  if (Math.sqrt(square) <= tolerance * norm(toOther)) return null; // straight
  const toCentre = scaled(
    add(
      scaled(cross(normal, toOne), dot(toOther, toOther)),
      scaled(cross(toOther, normal), dot(toOne, toOne)),
    ),
    1 / (2 * square),
  );
  const centre = add(start, toCentre);
  const radius = norm(toCentre);
  const x = scaled(toCentre, -1 / radius);
  const y = cross(unit(normal), x);
  const quarter = subtract(samples[4]!, centre);
  const to = Math.min(4 * Math.atan2(dot(quarter, y), dot(quarter, x)), 2 * Math.PI);
  if (!(to > 0)) return null;
  const arc: Circle = { kind: 'circle', centre, x, y, radius, from: 0, to };
  const isEven = samples.every(
    (sample, at) => distance(sample, pointOn(arc, to * SHARES[at]!)) <= tolerance,
  );
  return isEven ? arc : null;
}

/**
 * The ends, and the knots where the third derivative may jump. Other knots don't keep a fit from being close, and with a
 * break at each of them every further bend would double the poles.
 */
export function curveKinks(curve: Curve): number[] {
  const { from, to } = curve;
  if (curve.kind !== 'bspline') return [from, to];
  return withoutSmooth(breaksBetween(curve, from, to), curve.knots, curve.degree);
}

/** Of the breaks at knots those where the third derivative may jump, and the ends. */
export function withoutSmooth(
  breaks: readonly number[],
  knots: readonly number[],
  degree: number,
): number[] {
  const period = knots[knots.length - degree - 1]! - knots[degree]!;
  const isAt = (knot: number, at: number) => {
    const turns = (at - knot) / period; // a periodic spline has its knots again in each turn
    return Math.abs(turns - Math.round(turns)) <= 1e-9;
  };
  return breaks.filter(
    (at, index) =>
      index === 0 ||
      index === breaks.length - 1 ||
      degree - knots.filter((knot) => isAt(knot, at)).length < 3,
  );
}

/** The stretches of a curve between the places where it goes over from one piece to the next. */
export function piecesOfCurve(curve: Curve, places: readonly number[]): Curve[] {
  const margin = 1e-9 * (curve.to - curve.from);
  const inner = places
    .toSorted((one, other) => one - other)
    .filter((t, at, all) => t - (all[at - 1] ?? curve.from) > margin && curve.to - t > margin);
  const ends = [curve.from, ...inner, curve.to];
  return ends.slice(1).map((to, at) => trimmed(curve, ends[at]!, to));
}
