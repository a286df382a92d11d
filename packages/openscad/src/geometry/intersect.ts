import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3 } from './kernel.ts';

/**
 * What all solids have in common: the first one without what lies outside of the others. The library's own intersection
 * leaves faces without thickness where solids only touch.
 */
export function intersectSolids(kernel: GeometryKernel, solids: readonly Manifold[]): Manifold {
  const { Manifold } = kernel;
  if (solids.some((solid) => solid.isEmpty())) return Manifold.union([]);
  const [first, ...others] = solids as readonly [Manifold, ...Manifold[]];
  const space = createBoxAround(kernel, solids);
  const outsides = others.map((solid) => space.subtract(solid));
  const common = Manifold.difference([first, ...outsides]);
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
