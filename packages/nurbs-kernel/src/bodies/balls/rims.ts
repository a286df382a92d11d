import type { Curve } from '../../curves/data.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { add, cross, dot, norm, subtract, unit, type Vector } from '../../vectors.ts';
import type { Rim } from '../rims.ts';

export type RimEdges = readonly {
  readonly curve: Curve | null;
  readonly start: number;
  readonly end: number;
}[];

/** The rims without the seam, along which the face runs both ways. Null where one doesn't close. */
export function closedRims(uses: Rim, edges: RimEdges): Rim[] | null {
  const counts = new Map<number, number>();
  for (const { edge } of uses) counts.set(edge, (counts.get(edge) ?? 0) + 1);
  const left = uses.filter(({ edge }) => counts.get(edge) === 1);
  const startOf = ({ edge, forward }: Rim[number]) => edges[edge]![forward ? 'start' : 'end'];
  const endOf = ({ edge, forward }: Rim[number]) => edges[edge]![forward ? 'end' : 'start'];
  const rims: Rim[] = [];
  while (left.length > 0) {
    const rim = left.splice(0, 1);
    while (endOf(rim.at(-1)!) !== startOf(rim[0]!)) {
      const next = left.findIndex((use) => startOf(use) === endOf(rim.at(-1)!));
      if (next < 0) return null;
      rim.push(...left.splice(next, 1));
    }
    rims.push(rim);
  }
  return rims;
}

/** Points that a path has for each edge. */
export const STEPS = 16;

/** Each edge starts at a multiple of `STEPS`. */
export const pointsAlong = (rim: Rim, edges: RimEdges): Vector[] =>
  rim.flatMap(({ edge, forward }) => {
    const { from, to } = edges[edge]!.curve!;
    return Array.from({ length: STEPS }, (_, step) => {
      const share = forward ? step / STEPS : 1 - step / STEPS;
      return pointOn(edges[edge]!.curve!, from + share * (to - from));
    });
  });

/** Rims as paths on a ball of radius 1 around the origin. */
export const pathsOf = (rims: readonly Rim[], edges: RimEdges, centre: Vector): Vector[][] =>
  rims.map((rim) => pointsAlong(rim, edges).map((point) => unit(subtract(point, centre))));

/** How much of a ball of radius 1 lies to the left of all paths on it. */
export function leftOf(paths: readonly (readonly Vector[])[]): number {
  const [fine, coarse] = [
    polygonsArea(paths),
    polygonsArea(paths.map((path) => path.filter((_, at) => at % 2 === 0))),
  ];
  return fine + (fine - coarse) / 3;
}

function polygonsArea(paths: readonly (readonly Vector[])[]): number {
  const whole = 4 * Math.PI;
  const areas = paths.map((path) => {
    const middle = middleOf(path);
    const triangles = path.map((to, at) => {
      const from = path.at(at - 1)!;
      const across = 1 + dot(middle, from) + dot(from, to) + dot(to, middle);
      return 2 * Math.atan2(dot(middle, cross(from, to)), across);
    });
    const area = triangles.reduce((sum, one) => sum + one);
    return area - whole * Math.floor(area / whole);
  });
  return areas.reduce((sum, area) => sum + area) - (paths.length - 1) * whole;
}

/**
 * A place on the ball that lies far from the path and from its mirror image, where triangles with the path would have no
 * certain area. The mean of a half ball's rim is the centre, or lies beside it by nothing but rounding.
 */
function middleOf(path: readonly Vector[]): Vector {
  const mean = path.reduce(add);
  const normal = path.map((to, at) => cross(path.at(at - 1)!, to)).reduce(add);
  const clearance = (place: Vector) =>
    norm(place) - Math.max(...path.map((at) => Math.abs(dot(place, at))));
  const [first, second] = [mean, normal].map(unit) as [Vector, Vector];
  return clearance(second) > clearance(first) ? second : first;
}
