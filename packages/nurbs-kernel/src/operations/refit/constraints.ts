import { closestOnCurve } from '../../curves/closest.ts';
import type { Curve } from '../../curves/data.ts';
import { derivativesOn } from '../../curves/evaluate.ts';
import { closestOnSurface, refineOnSurface } from '../../surfaces/closest.ts';
import type { Surface } from '../../surfaces/data.ts';
import { normalOfSurface } from '../../surfaces/evaluate.ts';
import {
  cross,
  distance,
  dot,
  norm,
  perpendicular,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../../vectors.ts';

/** A direction and how far a point still has to go in it. */
interface Demand {
  readonly normal: Vector;
  readonly missing: number;
}

/** Something that a point has to lie on: it tells what is missing from where the point is. */
export type Constraint = (point: Vector) => readonly Demand[];

export function onSurface(surface: Surface): Constraint {
  let last: { readonly from: Vector; readonly u: number; readonly v: number } | undefined;
  return (point) => {
    const place = placeOn(surface, point, last);
    last = { from: point, u: place.u, v: place.v };
    const normal = normalOfSurface(surface, place.u, place.v);
    return [{ normal, missing: dot(subtract(place.point, point), normal) }];
  };
}

/** The search of free-form surfaces begins where the last one ended, unless that leads to another side of them. */
function placeOn(
  surface: Surface,
  point: Vector,
  last: { readonly from: Vector; readonly u: number; readonly v: number } | undefined,
) {
  if ('frame' in surface || !last) return closestOnSurface(surface, point);
  const near = refineOnSurface(surface, point, last.u, last.v);
  const isClose = near.distance <= 0.1 * distance(point, last.from) + 1e-9;
  return isClose ? near : closestOnSurface(surface, point);
}

/** Lines and arcs go on past their ends. */
export function onCurve(curve: Curve): Constraint {
  const whole = unbounded(curve);
  return (point) => {
    const { point: nearest, t } = closestOnCurve(whole, point);
    const along = unit(derivativesOn(whole, t, 1)[1]!);
    const across = perpendicular(along);
    const away = subtract(nearest, point);
    return [across, cross(along, across)].map((normal) => ({ normal, missing: dot(away, normal) }));
  };
}

export function unbounded(curve: Curve): Curve {
  if (curve.kind === 'line') return { ...curve, from: -Infinity, to: Infinity };
  if (curve.kind === 'circle' || curve.kind === 'ellipse') {
    return { ...curve, from: 0, to: 2 * Math.PI };
  }
  return curve;
}

/** Directions that differ by less than a degree or so don't settle a place. */
const INDEPENDENT = 0.02;
const ROUNDS = 60;

/**
 * The place near a point where all constraints hold, by steps that are as short as they can be; null where there is none.
 */
export function settle(
  start: Vector,
  constraints: readonly Constraint[],
  tolerance: number,
): Vector | null {
  let point = start;
  for (let round = 0; round < ROUNDS; round += 1) {
    const demands = constraints.flatMap((constraint) => constraint(point));
    const step = shortestStep(demands);
    point = [point[0] + step[0], point[1] + step[1], point[2] + step[2]];
    if (!Number.isFinite(point[0] + point[1] + point[2])) return null;
    if (norm(step) <= 1e-14 * (1 + norm(point))) break;
  }
  const isThere = constraints
    .flatMap((constraint) => constraint(point))
    .every(({ missing }) => Math.abs(missing) <= tolerance);
  return isThere ? point : null;
}

function shortestStep(demands: readonly Demand[]): Vector {
  const independent: Vector[] = [];
  let step: Vector = [0, 0, 0];
  for (const { normal, missing } of demands) {
    let rest = normal;
    for (const known of independent) rest = subtract(rest, scaled(known, dot(rest, known)));
    const size = norm(rest);
    if (size < INDEPENDENT) continue;
    const direction = scaled(rest, 1 / size);
    independent.push(direction);
    const by = (missing - dot(step, normal)) / size;
    step = [step[0] + by * direction[0], step[1] + by * direction[1], step[2] + by * direction[2]];
    if (independent.length === 3) break;
  }
  return step;
}
