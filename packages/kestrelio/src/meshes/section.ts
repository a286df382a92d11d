import { attachMethods } from '../values/attach-methods.ts';
import { scope } from '../kernel/handles.ts';
import { Polyline } from '../curves/lines.ts';
import { _levels } from '../values/levels.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import type { Wire } from '../topology/wire.ts';
import { type Axis, Z } from '../values/axis.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, _direction, _vec } from '../values/vector.ts';
import { Mesh } from './mesh.ts';

declare module './mesh.ts' {
  interface Mesh {
    /** The outlines in which a plane cuts the mesh: counterclockwise around what is inside of it. */
    section(plane: Plane): ShapeList<Wire>;
    /** The outlines in the middle of each layer of a thickness, from the lowest on. */
    slices(step: number, axis?: Axis | PointLike): ShapeList<Wire>[];
  }
}

attachMethods(Mesh, {
  section(plane) {
    return _list(_sectionWires(this.vertices, this.triangles, plane));
  },

  slices(step, axis = Z) {
    const direction = _direction(axis, 'slices');
    if (!(step > 0)) throw new RangeError('slices: the step must be positive');
    if (this.length === 0) return [];
    const { x, y, z } = direction;
    let [low, high] = [Infinity, -Infinity];
    for (let at = 0; at < this.vertices.length; at += 3) {
      const height =
        this.vertices[at]! * x + this.vertices[at + 1]! * y + this.vertices[at + 2]! * z;
      low = Math.min(low, height);
      high = Math.max(high, height);
    }
    return _levels(low, high, step).flatMap((level) => {
      const wires = this.section(new Plane(direction.mul(level), null, direction));
      return wires.length > 0 ? [wires] : [];
    });
  },
});

type Triple = readonly [number, number, number];

/** Where the plane goes through a point, that counts as above it: so each triangle is cut in two sides or none. */
export function _sectionWires(
  vertices: Float64Array,
  triangles: Uint32Array,
  plane: Plane,
): Wire[] {
  const heights = new Float64Array(vertices.length / 3);
  const { origin, zDir } = plane;
  for (let point = 0; point < heights.length; point += 1) {
    heights[point] =
      (vertices[3 * point]! - origin.x) * zDir.x +
      (vertices[3 * point + 1]! - origin.y) * zDir.y +
      (vertices[3 * point + 2]! - origin.z) * zDir.z;
  }
  const crossingOf = (a: number, b: number): Triple => {
    const share = heights[a]! / (heights[a]! - heights[b]!);
    const at = (axis: number) => {
      const from = vertices[3 * a + axis]!;
      return from + share * (vertices[3 * b + axis]! - from);
    };
    return [at(0), at(1), at(2)];
  };
  const steps: [from: Triple, to: Triple][] = [];
  for (let at = 0; at < triangles.length; at += 3) {
    let [from, to]: (Triple | undefined)[] = [];
    for (const corner of [0, 1, 2]) {
      const a = triangles[at + corner]!;
      const b = triangles[at + ((corner + 1) % 3)]!;
      if (heights[a]! >= 0 === heights[b]! >= 0) continue;
      // Each side is crossed from its lower point on, so that both triangles of a side cross it in the very same place.
      if (heights[a]! >= 0) from = crossingOf(b, a);
      else to = crossingOf(a, b);
    }
    if (from && to) steps.push([from, to]);
  }
  return scope(() => chained(steps, plane));
}

/** The steps one after the other: open chains where the mesh is open, else loops. */
function chained(steps: readonly (readonly [from: Triple, to: Triple])[], plane: Plane): Wire[] {
  const onward = new Map<string, Triple[]>();
  const arrivals = new Map<string, number>();
  let size = 0;
  for (const [from, to] of steps) {
    onward.getOrInsertComputed(from.join(), () => []).push(to);
    arrivals.set(to.join(), (arrivals.get(to.join()) ?? 0) + 1);
    size = Math.max(size, ...to.map(Math.abs));
  }
  const isStart = (point: Triple) =>
    onward.get(point.join())!.length > (arrivals.get(point.join()) ?? 0);
  const starts = steps.map(([from]) => from);
  const tolerance = 1e-9 * Math.max(1, size);
  return [...starts.filter(isStart), ...starts].flatMap((start) => {
    const points = [start];
    for (let last = start; ; last = points.at(-1)!) {
      const next = onward.get(last.join())?.pop();
      if (!next) break;
      points.push(next);
    }
    const isClosed = points.length > 2 && points.at(-1)!.join() === start.join();
    const corners = _straightened(points, isClosed, tolerance);
    const isFlat = isClosed
      ? corners.length < 3 || Math.abs(_loopArea(corners, plane)) <= tolerance ** 2
      : corners.length < 2;
    return isFlat ? [] : [Polyline(corners, { close: isClosed })];
  });
}

/** The points of a polyline without those where it repeats itself or runs straight on. */
export function _straightened(
  points: readonly Triple[],
  closed: boolean,
  tolerance: number,
): Triple[] {
  const kept: Triple[] = [];
  for (const point of points) {
    if (kept.length === 0 || apart(point, kept.at(-1)!) > tolerance) kept.push(point);
  }
  if (closed && kept.length > 1 && apart(kept[0]!, kept.at(-1)!) <= tolerance) kept.pop();
  if (kept.length < 3) return kept;
  return kept.filter((point, at) => {
    if (!closed && (at === 0 || at === kept.length - 1)) return true;
    const u = _vec(point).sub(kept.at(at - 1)!);
    const w = _vec(kept[(at + 1) % kept.length]!).sub(point);
    return u.cross(w).length > 1e-9 * u.length * w.length || u.dot(w) <= 0;
  });
}

const apart = (a: Triple, b: Triple): number => Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);

/** The area within a loop in the plane, positive where the loop runs counterclockwise in the plane. */
export function _loopArea(points: readonly Triple[], plane: Plane): number {
  const flat = points.map((point) => plane.toLocal(point));
  const doubled = flat.reduce((sum, { x, y }, at) => {
    const next = flat[(at + 1) % flat.length]!;
    return sum + x * next.y - next.x * y;
  }, 0);
  return doubled / 2;
}
