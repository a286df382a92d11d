import type { Curve } from '../curves/data.ts';
import type { CoEdgePlan } from '../bodies/text/write-shape.ts';
import type { Cone, Cylinder } from '../surfaces/data.ts';
import { cross, distance, dot, norm, subtract, type Vector } from '../vectors.ts';
import { evenly } from './skin-edges.ts';

/** The wall between two arcs around one axis, with the places of its sides on it. */
export interface RoundWall {
  readonly surface: Cylinder | Cone;
  /** Whether its own normal points the other way than that of the ruled surface between the arcs. */
  readonly isTurned: boolean;
  /** Along the lower arc, across at the arcs' end, along the upper arc, and across at their start. */
  readonly sides: readonly NonNullable<CoEdgePlan['uv']>[];
}

/** Straight lines between two arcs are a cylinder or a cone where the arcs have one axis and lie above each other. */
export function roundWall(low: Curve, high: Curve): RoundWall | null {
  if (low.kind !== 'circle' || high.kind !== 'circle') return null;
  const { centre: origin, x, y, radius, from, to } = low;
  const z = cross(x, y);
  const way = subtract(high.centre, origin);
  const rise = dot(way, z);
  const size = Math.max(radius, high.radius);
  const isAbove =
    Math.abs(rise) > 1e-6 * size &&
    norm(subtract(way, [z[0] * rise, z[1] * rise, z[2] * rise])) <= 1e-10 * size &&
    distance(x, high.x) + distance(y, high.y) <= 1e-10 &&
    Math.abs(from - high.from) + Math.abs(to - high.to) <= 1e-10;
  if (!isAbove) return null;
  const frame = { origin, x, y, z };
  const ranges = { u: [0, 2 * Math.PI], v: [-Infinity, Infinity] } as const;
  const halfAngle = Math.atan((high.radius - radius) / rise);
  const isCylinder = Math.abs(high.radius - radius) <= 1e-10 * size;
  const end = isCylinder ? rise : rise / Math.cos(halfAngle);
  const across = (u: number): ReturnType<typeof evenly> =>
    evenly(0, Math.abs(end), [u, 0, 0], [u, end, 0]);
  const along = (v: number) => {
    const [start, last]: [Vector, Vector] = [
      [from, v, 0],
      [to, v, 0],
    ];
    return evenly(from, to, start, last);
  };
  return {
    surface: isCylinder
      ? { kind: 'cylinder', frame, radius, ...ranges }
      : { kind: 'cone', frame, radius, halfAngle, ...ranges },
    isTurned: rise < 0,
    sides: [along(0), across(to), along(end), across(from)],
  };
}
