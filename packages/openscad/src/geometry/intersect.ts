import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3 } from './kernel.ts';
import { joinedTriangles } from './meshes.ts';
import { findOpposites } from '@zorlen/gltf';

/**
 * What all solids have in common. Where some of them only touch, the library leaves faces without thickness: then it is
 * the first one without what lies outside of the others, which takes twice as long.
 */
export function intersectSolids(kernel: GeometryKernel, solids: readonly Manifold[]): Manifold {
  const common = kernel.Manifold.intersection([...solids]);
  if (!isFolded(common)) return common;
  common.delete();
  return cutOffOutsides(kernel, solids);
}

const BACK_TO_BACK = -1 + 1e-6; // the cosine between the directions that two faces look in

/** Whether faces lie on each other's back, which they only do where there is nothing between them. */
function isFolded(solid: Manifold): boolean {
  if (solid.isEmpty()) return false;
  const mesh = solid.getMesh();
  const { vertProperties: points, numProp } = mesh;
  const triangles = joinedTriangles(mesh);
  const opposite = findOpposites(triangles);
  if (opposite === undefined) return true;
  const normals = normalsOf(points, numProp, triangles);
  for (let corner = 0; corner < triangles.length; corner += 1) {
    const one = corner - (corner % 3);
    const other = opposite[corner]! - (opposite[corner]! % 3);
    const cosine =
      normals[one]! * normals[other]! +
      normals[one + 1]! * normals[other + 1]! +
      normals[one + 2]! * normals[other + 2]!;
    if (cosine < BACK_TO_BACK) return true;
  }
  return false;
}

/** The direction that each triangle looks in. Solids may have a million of them. */
function normalsOf(points: Float32Array, size: number, triangles: Uint32Array): Float64Array {
  const normals = new Float64Array(triangles.length);
  for (let first = 0; first < triangles.length; first += 3) {
    const a = triangles[first]! * size;
    const b = triangles[first + 1]! * size;
    const c = triangles[first + 2]! * size;
    const ux = points[b]! - points[a]!;
    const uy = points[b + 1]! - points[a + 1]!;
    const uz = points[b + 2]! - points[a + 2]!;
    const vx = points[c]! - points[a]!;
    const vy = points[c + 1]! - points[a + 1]!;
    const vz = points[c + 2]! - points[a + 2]!;
    const [x, y, z] = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    normals[first] = x / length;
    normals[first + 1] = y / length;
    normals[first + 2] = z / length;
  }
  return normals;
}

function cutOffOutsides(kernel: GeometryKernel, solids: readonly Manifold[]): Manifold {
  const [first, ...others] = solids as readonly [Manifold, ...Manifold[]];
  const space = createBoxAround(kernel, solids);
  const outsides = others.map((solid) => space.subtract(solid));
  const common = kernel.Manifold.difference([first, ...outsides]);
  for (const solid of [space, ...outsides]) solid.delete();
  return common;
}

/** So much larger that none of its faces comes near a solid. */
function createBoxAround({ Manifold }: GeometryKernel, solids: readonly Manifold[]): Manifold {
  const boxes = solids.map((solid) => solid.boundingBox());
  const axes = [0, 1, 2] as const;
  const min = axes.map((axis) => Math.min(...boxes.map((box) => box.min[axis])));
  const sizes = axes.map((axis) => Math.max(...boxes.map((box) => box.max[axis])) - min[axis]!);
  const margin = Math.max(...sizes);
  const box = Manifold.cube(sizes.map((size) => size + 2 * margin) as Point3);
  const around = box.translate(min.map((least) => least - margin) as Point3);
  box.delete();
  return around;
}
