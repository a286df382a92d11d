import type { BoxNumbers } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import type { Mesh } from '../meshes/mesh.ts';
import { type RayDirections, _ray, _rayTriangles, _rays } from '../meshes/rays.ts';
import { _tessellate, _triangleFaces, faceMeshes } from '../meshes/tessellation.ts';
import type { Face } from '../topology/face.ts';
import type { Axis } from '../values/axis.ts';
import type { BoundBox } from '../values/box.ts';
import { Hit } from '../topology/hit.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _Body } from '../topology/body.ts';

declare module '../topology/body.ts' {
  interface _Body {
    /**
     * All places where a ray meets the body's faces, the nearest first. An axis is a ray by itself. On an edge
     * a ray meets both faces, so the count doesn't tell inside from outside: `classify` does.
     */
    raycast(origin: PointLike | Axis, direction?: PointLike | Axis | null): Hit[];
    /** The first place that each of many rays meets, or null: much faster than one ray after the other. */
    raycastMany(origins: readonly PointLike[], directions: RayDirections): (Hit | null)[];
  }
}

attachMethods(_Body, {
  raycast(origin, direction = null) {
    const [o, d] = _ray(origin, direction, 'raycast');
    return _raycast([...this.faces()], o, d, this._looseBox());
  },

  raycastMany(origins, directions) {
    const [starts, units] = _rays(origins, directions, 'raycastMany');
    if (starts.length === 0) return [];
    if (k.brep_face_count(this._brep) === 0) return origins.map(() => null);
    const mesh = _rayMesh(this);
    const box = this._looseBox();
    const vectorAt = (numbers: Float64Array, ray: number) =>
      new Vector(numbers[3 * ray]!, numbers[3 * ray + 1]!, numbers[3 * ray + 2]!);
    const far = origins.reduce((most, origin) => Math.max(most, _vec(origin).length), 0);
    const tolerance = 1e-9 * Math.max(box.diagonal, 1e-9, far);
    const found = kernelCall('raycastMany', () =>
      ext.body_first_hits(
        this._brep,
        mesh.vertices,
        mesh.triangles,
        mesh.owners,
        starts,
        units,
        tolerance,
        mesh.tolerance,
      ),
    );
    const faces = this.faces();
    return origins.map((_, ray) => {
      if (found.found[ray] === 0) return null;
      if (found.found[ray] === 1) {
        const face = faces[found.faces[ray]!]!;
        return new Hit(
          vectorAt(found.points, ray),
          found.t[ray]!,
          vectorAt(found.normals, ray),
          face,
        );
      }
      return _raycast([...faces], vectorAt(starts, ray), vectorAt(units, ray), box)[0] ?? null;
    });
  },
});

/** What the kernel's ray tracer works on. */
interface RayMesh {
  readonly vertices: Float64Array;
  readonly triangles: Uint32Array;
  /** For each triangle the index of its face. */
  readonly owners: Int32Array;
  readonly tolerance: number;
}

/** The mesh for rays, made once for all bodies that share a handle. */
export function _rayMesh(body: _Body): RayMesh {
  const { meshes } = body._h;
  const known = meshes.get('rays');
  if (known) return known as RayMesh;
  const tolerance = Math.max(1e-4 * body._looseBox().diagonal, 1e-7);
  using mesh = _tessellate(body, tolerance, 15, true);
  const { vertices, triangles } = mesh;
  const owners = Int32Array.from(_triangleFaces(body, mesh));
  const made: RayMesh = { vertices, triangles, owners, tolerance };
  meshes.set('rays', made);
  return made;
}

/** The meshes of bodies, face by face, for several casts. */
export type FaceMeshes = Map<_Body, readonly Mesh[]>;

/**
 * Where a ray meets the given faces, the nearest first, each hit with the face of the list. `box` holds them all.
 * With `byMesh`, places are looked for on the faces' meshes, and moved onto the faces from there.
 */
export function _raycast(
  faces: readonly Face[],
  origin: Vector,
  direction: Vector,
  box: BoundBox,
  byMesh = false,
  meshes: FaceMeshes = new Map(),
): Hit[] {
  const size = box.diagonal;
  const reach = origin.distanceTo(box.center) + size;
  const tolerance = 1e-9 * Math.max(size, origin.length, 1e-9);
  if (byMesh) {
    const hits = faces.flatMap((face) => {
      const around = k.face_bounding_box(face._f, false);
      if (!_rayMeetsBox(origin, direction, reach, cornersOf(around), tolerance)) return [];
      return _meshHits(face, origin, direction, reach, tolerance, meshes).map(
        (point) => new Hit(point, point.sub(origin).dot(direction), face.normalAt(point), face),
      );
    });
    return hits.toSorted((one, other) => one.distance - other.distance);
  }
  const found = kernelCall('raycast', () =>
    ext.face_ray_hits(
      faces.map((face) => face._f),
      origin.toArray(),
      direction.toArray(),
      reach,
      tolerance,
    ),
  );
  return found.map((hit) => new Hit(_vec(hit.point), hit.t, _vec(hit.normal), faces[hit.face]!));
}

const MAX_STEPS = 30;

/** Where a ray meets a face, found on its mesh and moved onto its surface. */
export function _meshHits(
  face: Face,
  origin: Vector,
  direction: Vector,
  reach: number,
  tolerance: number,
  meshes: FaceMeshes,
): Vector[] {
  const body = face._owner;
  const ofBody = meshes.getOrInsertComputed(body, () => faceMeshes(body));
  const [index] = ext.face_indices(body._brep, [face._f]);
  const { vertices, triangles } = ofBody[index!]!;
  const [distances] = _rayTriangles(
    origin.toArray(),
    direction.toArray(),
    vertices,
    triangles,
    tolerance,
  );
  const surface = face._surface();
  const pointAt = (distance: number) => origin.add(direction.mul(distance));
  const points: Vector[] = [];
  for (const start of distances.toSorted((one, other) => one - other)) {
    if (start > reach) break;
    const last = points.at(-1)?.sub(origin).dot(direction);
    if (last !== undefined && Math.abs(start - last) < 1e-6 * Math.max(reach, 1)) continue;
    let t = start;
    for (let round = 0; round < MAX_STEPS; round += 1) {
      const place = pointAt(t);
      const [nearest, [uv]] = k.surface_closest_point(surface, place.toArray());
      const normal = _vec(k.face_normal_at_uv(face._f, ...uv!));
      const slant = direction.dot(normal);
      if (Math.abs(slant) < 1e-12) break;
      const step = _vec(nearest).sub(place).dot(normal) / slant;
      t += step;
      if (Math.abs(step) <= tolerance) break;
    }
    const point = pointAt(t);
    if (face.distanceTo(point) <= 100 * tolerance) points.push(point);
  }
  return points;
}

type Corners = readonly [low: readonly number[], high: readonly number[]];

const cornersOf = (box: BoxNumbers): Corners => [box.slice(0, 3), box.slice(3)];

/** Whether a ray, as far as `reach`, comes within `tolerance` of a box. */
export function _rayMeetsBox(
  origin: Vector,
  direction: Vector,
  reach: number,
  [low, high]: Corners,
  tolerance: number,
): boolean {
  let [enter, leave] = [0, reach];
  const start = origin.toArray();
  return direction.toArray().every((step, axis) => {
    const from = low[axis]! - tolerance;
    const to = high[axis]! + tolerance;
    if (Math.abs(step) < 1e-300) return start[axis]! >= from && start[axis]! <= to;
    const ends = [(from - start[axis]!) / step, (to - start[axis]!) / step] as const;
    enter = Math.max(enter, Math.min(...ends));
    leave = Math.min(leave, Math.max(...ends));
    return enter <= leave;
  });
}
