import { pyround } from '../planar/complex.ts';
import type { Edge } from '../topology/edge.ts';
import { Vector } from '../values/vector.ts';

/** The common axis of circles, such as the rims of a hole. */
export interface CircleAxis {
  /** The point of the axis nearest to the origin. */
  readonly foot: Vector;
  readonly direction: Vector;
  /** Where along the axis the circles' centres begin and end. */
  t0: number;
  t1: number;
  /** The largest one. */
  radius: number;
}

/** The axes of all circles and long arcs among the edges. Those within a millionth of `size` are one. */
export function _axesOf(edges: Iterable<Edge>, size: number): CircleAxis[] {
  const step = size * 1e-6;
  const found = new Map<string, CircleAxis>();
  for (const edge of edges) {
    const circle = _circleOf(edge);
    if (!circle) continue;
    const [center, axis, radius] = circle;
    const direction = pointedUp(axis.normalized());
    const t = center.dot(direction);
    const foot = center.sub(direction.mul(t));
    const key = [
      ...Array.from(direction, (part) => pyround(part * 1e6) + 0),
      ...Array.from(foot, (part) => pyround(part / step) + 0),
    ].join();
    const known = found.get(key);
    if (!known) {
      found.set(key, { foot, direction, t0: t, t1: t, radius });
      continue;
    }
    known.t0 = Math.min(known.t0, t);
    known.t1 = Math.max(known.t1, t);
    known.radius = Math.max(known.radius, radius);
  }
  return [...found.values()];
}

/** Of the two directions of an axis, the one whose greatest part is positive. */
function pointedUp(direction: Vector): Vector {
  const parts = direction.toArray();
  const greatest = Math.max(...parts.map(Math.abs));
  return parts.find((part) => Math.abs(part) === greatest)! < 0 ? direction.neg() : direction;
}

type Circle = readonly [center: Vector, axis: Vector, radius: number];

/** The circle that an edge follows for half a turn or more, also as a spline of another program. */
export function _circleOf(edge: Edge): Circle | null {
  try {
    const kind = edge.geomType;
    if (kind === 'bspline') return circleThrough(edge);
    if (kind !== 'circle') return null;
    const { radius } = edge;
    const isLong = edge.length >= Math.PI * radius * 0.999999;
    return isLong ? [edge.arcCenter, edge.normal, radius] : null;
  } catch {
    return null; // such as an edge without length
  }
}

function circleThrough(edge: Edge): Circle | null {
  const points = Array.from({ length: 9 }, (_, at) => edge.pointAt(at / 8));
  const [start, one, other] = [points[0]!, points[3]!, points[6]!];
  const [ab, ac] = [one.sub(start), other.sub(start)];
  const normal = ab.cross(ac);
  const size = normal.dot(normal);
  if (size < 1e-24) return null;
  const toCenter = normal
    .cross(ab)
    .mul(ac.dot(ac))
    .add(ac.cross(normal).mul(ab.dot(ab)))
    .div(2 * size);
  const center = start.add(toCenter);
  const radius = toCenter.length;
  const axis = normal.normalized();
  const isRound = points.every((point) => {
    const offset = point.sub(center);
    return (
      Math.abs(offset.length - radius) <= 1e-4 * radius &&
      Math.abs(offset.dot(axis)) <= 1e-4 * radius
    );
  });
  return isRound && edge.length >= Math.PI * radius * 0.9999 ? [center, axis, radius] : null;
}
