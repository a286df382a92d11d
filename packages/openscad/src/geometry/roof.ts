import type { CrossSection, Manifold } from 'manifold-3d';
import type { GeometryKernel, Point2, Point3 } from './kernel.ts';

/**
 * What rises by 45 degrees from all sides of an outline: at each point as high as the nearest side is far. So it is a
 * high block without what lies too high above one of the sides.
 */
export function createRoof(
  { Manifold }: GeometryKernel,
  outline: CrossSection,
  sidesOf: (radius: number) => number,
): Manifold {
  if (outline.isEmpty()) return Manifold.union([]);
  const { min, max } = outline.bounds();
  const height = Math.min(max[0] - min[0], max[1] - min[1]); // twice of what it can be at most
  const sides = sidesOf(height / 2);
  const block = Manifold.extrude(outline, height);
  const cuts: Manifold[] = [];
  for (const path of outline.toPolygons()) {
    for (let index = 0; index < path.length; index += 1) {
      const corners = [-1, 0, 1, 2].map((step) => path.at((index + step) % path.length)!);
      cuts.push(Manifold.hull(pointsAbove(corners, height * 1.1, sides)));
    }
  }
  const roof = Manifold.difference([block, ...cuts]);
  for (const solid of [block, ...cuts]) solid.delete();
  return roof;
}

/** The corners of what lies higher above the side between the middle two corners than that is far. */
function pointsAbove(corners: readonly Point2[], height: number, sides: number): Point3[] {
  const [before, start, end, after] = corners as [Point2, Point2, Point2, Point2];
  const direction = Math.atan2(end[1] - start[1], end[0] - start[0]);
  const around = (center: Point2, from: number, isRound: boolean): Point3[] => {
    const steps = isRound ? Math.max(2, Math.ceil(sides / 2)) : 1;
    return Array.from({ length: steps + 1 }, (_, step): Point3 => {
      const angle = from + (Math.PI * step) / steps;
      return [center[0] + height * Math.cos(angle), center[1] + height * Math.sin(angle), height];
    });
  };
  return [
    [...start, 0],
    [...end, 0],
    // Only from corners that point inwards a point may be as near as from the sides beside them.
    ...around(start, direction + Math.PI / 2, turnsRight(before, start, end)),
    ...around(end, direction - Math.PI / 2, turnsRight(start, end, after)),
  ];
}

function turnsRight([ax, ay]: Point2, [bx, by]: Point2, [cx, cy]: Point2): boolean {
  return (bx - ax) * (cy - by) - (by - ay) * (cx - bx) < 0;
}
