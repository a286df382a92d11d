import { composed, identity, type Matrix, movePoint, turnAround } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import {
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { evaluateBasis } from './basis.ts';
import type { BsplineCurve, Curve } from './data.ts';
import { derivativesOn, pointOn } from './evaluate.ts';
import { grevillePlaces, interpolate } from './interpolate.ts';
import { withHigherDegree } from './join.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { fromWeighted, toWeighted, type Weighted } from './refine.ts';

/** Where an end goes, and the direction of the curve there. What isn't given stays. */
export interface EndTarget {
  readonly point: Vector | null;
  readonly direction: Vector | null;
}

/** The degree of `blend`. */
const BLEND_DEGREE = 5;

/** Goes from 0 to 1, and is so flat at both ends that the curve keeps its bend there. */
const blend = (t: number) => t ** 3 * (10 - 15 * t + 6 * t * t);

/**
 * The curve with its ends moved and turned: one rigid motion carries the start, another the end, and in between it goes
 * from one to the other. That is a spline again, of a higher degree.
 */
export function withEnds(curve: Curve, start: EndTarget, end: EndTarget): BsplineCurve {
  const form = nurbsFormOf(curve);
  const { from, to } = form;
  const motions = [motionOf(form, from, start), motionOf(form, to, end)] as const;
  const degree = form.degree + BLEND_DEGREE;
  const knots = withHigherDegree(form.knots, BLEND_DEGREE);
  const weighted = toWeighted(form.poles, form.weights);
  const basis = new Float64Array(form.degree + 1);
  const places = grevillePlaces(degree, knots);
  const values = places.map((place) => {
    const first = evaluateBasis(form.degree, form.knots, place, 0, basis);
    const [x, y, z, w] = [0, 1, 2, 3].map((axis) =>
      basis.reduce((sum, share, i) => sum + share * weighted[first + i]![axis]!, 0),
    ) as [number, number, number, number];
    const [a, b] = motions.map((motion) => movePoint(motion, [x / w, y / w, z / w]));
    const share = blend((place - from) / (to - from));
    return [...a!.map((at, axis) => w * (at + share * (b![axis]! - at))), w];
  });
  const poles = interpolate(degree, knots, places, values) as unknown as Weighted[];
  const { poles: points, weights } = fromWeighted(poles);
  return { ...form, degree, knots, weights, poles: landed(points, start, end) };
}

/** The ends exactly where they were sent, without what rounding left. */
function landed(poles: readonly Vector[], start: EndTarget, end: EndTarget): readonly Vector[] {
  return [start.point ?? poles[0]!, ...poles.slice(1, -1), end.point ?? poles.at(-1)!];
}

function motionOf(curve: BsplineCurve, t: number, { point, direction }: EndTarget): Matrix {
  const [here, speed] = derivativesOn(curve, t, 1) as [Vector, Vector];
  const shift = subtract(point ?? here, here);
  const moved: Matrix = [1, 0, 0, shift[0], 0, 1, 0, shift[1], 0, 0, 1, shift[2], 0, 0, 0, 1];
  return composed(moved, direction ? turnBetween(here, unit(speed), unit(direction)) : identity);
}

function turnBetween(origin: Vector, from: Vector, to: Vector): Matrix {
  if (norm(from) === 0 || norm(to) === 0) throw invalidInput('an end without a direction');
  const axis = cross(from, to);
  const sine = norm(axis);
  const cosine = dot(from, to);
  if (sine < 1e-15 && cosine > 0) return identity;
  return turnAround(
    origin,
    sine < 1e-12 ? perpendicular(from) : unit(axis),
    Math.atan2(sine, cosine),
  );
}

/** The farthest that an end of the curve lies from where it was sent. */
export function missOf(curve: BsplineCurve, start: EndTarget, end: EndTarget): number {
  return Math.max(
    start.point ? distance(pointOn(curve, curve.from), start.point) : 0,
    end.point ? distance(pointOn(curve, curve.to), end.point) : 0,
  );
}
