import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { Axis } from '../values/axis.ts';
import { Hit } from '../topology/hit.ts';
import { type PointLike, Vector, _direction, _vec } from '../values/vector.ts';
import { Mesh, _flatNormals } from './mesh.ts';

/** One direction for all rays, or one for each. */
export type RayDirections = PointLike | Axis | readonly (PointLike | Axis)[];

declare module './mesh.ts' {
  interface Mesh {
    /** All places where a ray meets the mesh, the nearest first. An axis is a ray by itself. */
    raycast(origin: PointLike | Axis, direction?: PointLike | Axis | null): Hit[];
    /** The first place that each of many rays meets, or null: much faster than one ray after the other. */
    raycastMany(origins: readonly PointLike[], directions: RayDirections): (Hit | null)[];
  }
}

attachMethods(Mesh, {
  raycast(origin, direction = null) {
    const [o, d] = _ray(origin, direction, 'raycast');
    if (this.length === 0) return [];
    const size = this.bbox().diagonal;
    const tolerance = 1e-9 * Math.max(size, o.length, 1e-300);
    const [distances, triangles] = _rayTriangles(
      o.toArray(),
      d.toArray(),
      this.vertices,
      this.triangles,
      tolerance,
    );
    const nearestFirst = distances
      .map((distance, at) => ({ distance, triangle: triangles[at]! }))
      .toSorted((one, other) => one.distance - other.distance || one.triangle - other.triangle);
    const hits: Hit[] = [];
    let last = -Infinity;
    for (const { distance, triangle } of nearestFirst) {
      // A ray through a side or a corner meets all triangles that share it.
      if (distance - last <= 1e-9 * Math.max(size, 1)) continue;
      last = distance;
      const along = Math.max(distance, 0);
      const [normal] = toVectors(
        _flatNormals(this.vertices, this.triangles.subarray(3 * triangle, 3 * triangle + 3)),
      );
      hits.push(new Hit(o.add(d.mul(along)), along, normal!, null, triangle));
    }
    return hits;
  },

  raycastMany(origins, directions) {
    const [starts, units] = _rays(origins, directions, 'raycastMany');
    const rays = toVectors(starts);
    if (rays.length === 0 || this.length === 0) return rays.map(() => null);
    const size = this.bbox().diagonal;
    // Each ray starts a little earlier, so that what lies just behind its origin counts.
    const backsteps = rays.map((origin) => 1e-9 * Math.max(size, origin.length, 1e-300));
    const early = starts.map((at, axis) => at - units[axis]! * backsteps[Math.floor(axis / 3)]!);
    const found = kernelCall('raycastMany', () =>
      ext.mesh_first_hits(this.vertices, this.triangles, early, units),
    );
    const along = toVectors(units);
    const normals = toVectors(found.normals);
    return rays.map((origin, ray) => {
      const triangle = found.triangles[ray]!;
      if (triangle < 0) return null;
      const distance = Math.max(found.t[ray]! - backsteps[ray]!, 0);
      return new Hit(
        origin.add(along[ray]!.mul(distance)),
        distance,
        normals[ray]!,
        null,
        triangle,
      );
    });
  },
});

function toVectors(numbers: Float64Array): Vector[] {
  return Array.from(
    { length: numbers.length / 3 },
    (_, at) => new Vector(numbers[3 * at]!, numbers[3 * at + 1]!, numbers[3 * at + 2]!),
  );
}

/** The start and the unit direction of a ray. */
export function _ray(
  origin: PointLike | Axis,
  direction: PointLike | Axis | null,
  what: string,
): [origin: Vector, direction: Vector] {
  if (direction !== null && !(origin instanceof Axis)) {
    return [_vec(origin), _direction(direction, what)];
  }
  if (origin instanceof Axis && direction === null) return [origin.origin, origin.direction];
  throw new TypeError(`${what} takes an origin and a direction, or an axis`);
}

/** Many rays as two lists of x, y and z: their starts and their unit directions. */
export function _rays(
  origins: readonly PointLike[],
  directions: RayDirections,
  what: string,
): [origins: Float64Array, directions: Float64Array] {
  if (!Array.isArray(origins)) throw new TypeError(`${what}: give the origins as points`);
  const starts = Float64Array.from(origins.flatMap((origin: PointLike) => _vec(origin).toArray()));
  if (!starts.every(Number.isFinite)) {
    throw new RangeError(`${what}: the origins must be finite`);
  }
  const count = origins.length;
  if (isOneDirection(directions)) {
    const unit = _direction(directions, what).toArray();
    return [starts, Float64Array.from({ length: 3 * count }, (_, at) => unit[at % 3]!)];
  }
  if (directions.length !== count) {
    throw new RangeError(
      `${what}: give one direction for all origins, or one for each (${directions.length} for ${count})`,
    );
  }
  const units = directions.flatMap((direction) => _direction(direction, what).toArray());
  return [starts, Float64Array.from(units)];
}

const isOneDirection = (directions: RayDirections): directions is PointLike | Axis =>
  !Array.isArray(directions) || typeof directions[0] === 'number';

/** The triangles that a ray crosses, in their order, and how far along it. */
export function _rayTriangles(
  [ox, oy, oz]: readonly [number, number, number],
  [dx, dy, dz]: readonly [number, number, number],
  vertices: ArrayLike<number>,
  triangles: ArrayLike<number>,
  tolerance: number,
): [distances: number[], triangles: number[]] {
  const distances: number[] = [];
  const crossed: number[] = [];
  for (let at = 0; at + 2 < triangles.length; at += 3) {
    const a = 3 * triangles[at]!;
    const b = 3 * triangles[at + 1]!;
    const c = 3 * triangles[at + 2]!;
    const ux = vertices[b]! - vertices[a]!;
    const uy = vertices[b + 1]! - vertices[a + 1]!;
    const uz = vertices[b + 2]! - vertices[a + 2]!;
    const vx = vertices[c]! - vertices[a]!;
    const vy = vertices[c + 1]! - vertices[a + 1]!;
    const vz = vertices[c + 2]! - vertices[a + 2]!;
    const px = dy * vz - dz * vy;
    const py = dz * vx - dx * vz;
    const pz = dx * vy - dy * vx;
    const determinant = ux * px + uy * py + uz * pz;
    const size = Math.sqrt((ux * ux + uy * uy + uz * uz) * (vx * vx + vy * vy + vz * vz));
    // A ray in the triangle's plane crosses nothing, and no ray crosses a triangle without area.
    if (!(Math.abs(determinant) > 1e-12 * (size || 1))) continue;
    const sx = ox - vertices[a]!;
    const sy = oy - vertices[a + 1]!;
    const sz = oz - vertices[a + 2]!;
    const shareU = (sx * px + sy * py + sz * pz) / determinant;
    const qx = sy * uz - sz * uy;
    const qy = sz * ux - sx * uz;
    const qz = sx * uy - sy * ux;
    const shareV = (qx * dx + qy * dy + qz * dz) / determinant;
    const distance = (vx * qx + vy * qy + vz * qz) / determinant;
    if (shareU < -1e-9 || shareV < -1e-9 || shareU + shareV > 1 + 1e-9 || distance < -tolerance) {
      continue;
    }
    distances.push(distance);
    crossed.push(at / 3);
  }
  return [distances, crossed];
}
