import type { Manifold, ManifoldToplevel } from 'manifold-3d';
import { enumerations } from '../records.ts';
import { noResult } from '../runtime/failures.ts';
import type { Vector } from '../vectors.ts';
import { withCounts, type PolygonMesh } from './data.ts';
import { manifoldOf } from './manifold.ts';
import { boxAround, middleOf } from './overlap.ts';
import { bitsOf, numberPlaces } from './weld.ts';

const { UNION, DIFFERENCE } = enumerations.PolyBooleanOp;

/** What two closed meshes of triangles have together, in common, or one without the other. */
export function meshBoolean(
  library: ManifoldToplevel,
  a: PolygonMesh,
  b: PolygonMesh,
  operation: number,
): PolygonMesh {
  using stack = new DisposableStack();
  const owned = (manifold: Manifold) => stack.adopt(manifold, (made) => made.delete());
  const origin = originFor(a);
  const [first, second] = [a, b].map((mesh) => {
    const rough = manifoldOf(library, mesh, origin);
    if (!rough) throw noResult('a mesh is open, or has triangles that face opposite ways');
    owned(rough);
    return isRoundedAlready(mesh, origin) ? rough : owned(withExactPoints(rough, mesh, origin));
  });
  const result = owned(
    operation === UNION
      ? first!.add(second!)
      : operation === DIFFERENCE
        ? first!.subtract(second!)
        : first!.intersect(second!),
  );
  const { triVerts } = result.getMesh();
  return {
    points: exactPointsOf(result, origin),
    polygons: withCounts(triVerts),
    normals: null,
    faces: new Int32Array(triVerts.length / 3).fill(-1),
  };
}

/** What lies around the world's origin stays there: points from files then have single precision as they are. */
function originFor(mesh: PolygonMesh): Vector {
  const [low, high] = boxAround(mesh);
  return low.some((at, axis) => at > 0 || high[axis]! < 0) ? middleOf(mesh) : [0, 0, 0];
}

function isRoundedAlready({ points }: PolygonMesh, origin: Vector): boolean {
  for (let at = 0; at < points.length; at += 1) {
    const place = points[at]! - origin[at % 3]!;
    if (Math.fround(place) !== place) return false;
  }
  return true;
}

/**
 * The library takes points in single precision, and puts them into an order of its own. It moves them by a function that
 * works on doubles, though: their rough places tell which is which.
 */
function withExactPoints(rough: Manifold, { points }: PolygonMesh, origin: Vector): Manifold {
  const places = placesOf(rough);
  const both = new Float32Array(points.length + places.length);
  for (let at = 0; at < points.length; at += 1) both[at] = points[at]! - origin[at % 3]!;
  both.set(places, points.length);
  const { numbers, firsts } = numberPlaces(bitsOf(both));
  let next = 0;
  return rough.warp((place) => {
    const point = firsts[numbers[points.length / 3 + next]!]!;
    next += 1;
    if (3 * point >= points.length) return;
    for (let axis = 0; axis < 3; axis += 1) place[axis] = points[3 * point + axis]! - origin[axis]!;
  });
}

/** The exact points, in the order of the library's own mesh. */
function exactPointsOf(manifold: Manifold, origin: Vector): Float64Array {
  const points = placesOf(manifold);
  for (let at = 0; at < points.length; at += 1) points[at]! += origin[at % 3]!;
  return points;
}

/** Not by `warpBatch`, which takes addresses beyond 2 GB for negative numbers. */
function placesOf(manifold: Manifold): Float64Array {
  const places = new Float64Array(manifold.numVert() * 3);
  let at = 0;
  const same = manifold.warp((place) => {
    places.set(place, at);
    at += 3;
  });
  same.delete();
  return places;
}
