import { Clipper, EndType, FillRule, JoinType, type Path64, type Paths64 } from 'clipper2-ts';

/** Whole micrometres: the polygon library is exact on whole numbers, and printers place no finer. */
export const PER_MM = 1000;

/** Outlines run counter-clockwise, holes clockwise. */
export type Region = Paths64;
export type Contour = Path64;
export type Point = Path64[number];

/** Square micrometres, without the holes. */
export function areaOf(region: Region): number {
  return Clipper.areaPaths(region);
}

export function distance(one: Point, other: Point): number {
  return Math.hypot(other.x - one.x, other.y - one.y);
}

export function middleOf(one: Point, other: Point): Point {
  return { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 };
}

/** Sharp corners stay sharp up to twice the offset. */
const MITER_LIMIT = 2;

export function grow(region: Region, millimetres: number): Region {
  if (region.length === 0) return region;
  const delta = millimetres * PER_MM;
  return Clipper.inflatePaths(region, delta, JoinType.Miter, EndType.Polygon, MITER_LIMIT);
}

/** Bodies that overlap become one, whichever way their surfaces face. */
export function unite(contours: readonly Contour[]): Region {
  return contours.length === 0 ? [] : Clipper.union(withoutSpikes(contours), FillRule.NonZero);
}

export function intersect(region: Region, other: Region): Region {
  if (region.length === 0 || other.length === 0) return [];
  return Clipper.intersect(withoutSpikes(region), withoutSpikes(other), FillRule.NonZero);
}

export function subtract(region: Region, other: Region): Region {
  if (region.length === 0 || other.length === 0) return region;
  return Clipper.difference(withoutSpikes(region), withoutSpikes(other), FillRule.NonZero);
}

/**
 * Leaves out what lies between the ends of a straight line. The polygon library never comes back from a contour that
 * goes on along a horizontal line and then turns round on it, as at the tip of a wedge.
 */
function withoutSpikes(contours: readonly Contour[]): Region {
  return contours
    .map((contour) => Clipper.trimCollinear(contour))
    .filter((contour) => contour.length > 0); // it can't read empty ones either
}
