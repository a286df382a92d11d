import { distance, PER_MM, type Contour, type Point, type Region } from './region.ts';

/**
 * How wide, in millimetres, the region is where it is narrowest, as whatever stands on it could tip over: a table is as
 * wide as its feet stand apart.
 */
export function footWidthOf(region: Region): number {
  const hull = hullOf(region.flat());
  const widths = hull.map((from, index) => {
    const to = hull[(index + 1) % hull.length]!;
    const heights = hull.map((point) => leftOf(from, to, point) / distance(from, to));
    return Math.max(...heights);
  });
  return Math.min(...widths) / PER_MM;
}

/** Counter-clockwise, without points on straight sides. */
function hullOf(points: readonly Point[]): Contour {
  const sorted = points.toSorted((one, other) => one.x - other.x || one.y - other.y);
  return [sorted, sorted.toReversed()].flatMap((way) => {
    const half: Contour = [];
    for (const point of way) {
      while (half.length > 1 && leftOf(half.at(-2)!, half.at(-1)!, point) <= 0) half.pop();
      half.push(point);
    }
    return half.slice(0, -1);
  });
}

/** How far the point lies to the left of a line, times the line's length. */
function leftOf(from: Point, to: Point, { x, y }: Point): number {
  return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
}
