import type { CrossSection, Manifold } from 'manifold-3d';
import { exactCornersOf, type GeometryKernel, type Point2, type Point3 } from './kernel.ts';
import { cornersOf } from './open-meshes.ts';

/**
 * Everything that the first shape covers when it is moved to each point of the next one, and so on. Of solids, those
 * without volume are left out.
 */
export function sumSolids(kernel: GeometryKernel, given: readonly Manifold[]): Manifold {
  const solids = given.filter((solid) => !solid.isEmpty());
  if (solids.length < 2) return kernel.Manifold.union(solids); // never the given one itself, which has its owner
  return solids.slice(1).reduce((sum, other) => {
    const next =
      isConvexSolid(sum) && isConvexSolid(other)
        ? sumConvexSolids(kernel, sum, other)
        : sum.minkowskiSum(other);
    if (sum !== solids[0]) sum.delete();
    return next;
  }, solids[0]!);
}

const ALIKE = 1e-6; // the share by which a convex solid may differ from its hull

function isConvexSolid(solid: Manifold): boolean {
  const hull = solid.hull();
  const isConvex = hull.volume() - solid.volume() <= ALIKE * hull.volume();
  hull.delete();
  return isConvex;
}

function sumConvexSolids({ Manifold }: GeometryKernel, one: Manifold, other: Manifold): Manifold {
  const offsets = cornersOf(exactCornersOf(other));
  return Manifold.hull(
    cornersOf(exactCornersOf(one)).flatMap(([x, y, z]) =>
      offsets.map(([u, v, w]): Point3 => [x + u, y + v, z + w]),
    ),
  );
}

/** Each pair of convex pieces has a convex sum: together they are the whole. */
export function sumOutlines(
  kernel: GeometryKernel,
  outlines: readonly CrossSection[],
): CrossSection {
  const { CrossSection } = kernel;
  if (outlines.length < 2) return CrossSection.union([...outlines]);
  return outlines.slice(1).reduce((sum, other) => {
    const offsets = convexPiecesOf(kernel, other);
    const pieces = convexPiecesOf(kernel, sum).flatMap((piece) =>
      offsets.map((offset) => sumConvexPieces(kernel, piece, offset)),
    );
    const next = CrossSection.union(pieces);
    for (const piece of pieces) piece.delete();
    if (sum !== outlines[0]) sum.delete();
    return next;
  }, outlines[0]!);
}

function convexPiecesOf(kernel: GeometryKernel, outline: CrossSection): Point2[][] {
  const polygons = outline.toPolygons();
  const hull = outline.hull();
  const isConvex = hull.area() - outline.area() <= ALIKE * hull.area();
  hull.delete();
  if (isConvex) return polygons;
  const points = polygons.flat();
  return kernel.triangulate(polygons).map((corners) => corners.map((corner) => points[corner]!));
}

function sumConvexPieces(
  { CrossSection }: GeometryKernel,
  one: readonly Point2[],
  other: readonly Point2[],
): CrossSection {
  const points = one.flatMap(([x, y]) => other.map(([u, v]): Point2 => [x + u, y + v]));
  return CrossSection.hull([points]);
}
