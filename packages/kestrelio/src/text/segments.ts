import type { Contour, Point, Segment } from './outline.ts';

/*
 * Places on the lines and Bézier curves of outlines, and their areas.
 */

const SAG = 0.5; // font units that a polygon's side may lie off the curve: invisible, and less than any gap
const MAX_SIDES = 32;

/** A point of a contour, with where it lies: how far along which segment. */
export interface Sample {
  readonly point: Point;
  readonly segment: number;
  readonly t: number;
}

/** Points along a contour, close enough to tell which contours cross. */
export const _polygon = (contour: Contour): Point[] =>
  contour.flatMap((segment) => _samples(segment).map(({ point }) => point));

/** The end of a segment belongs to the next one. Curves are given at least so many points. */
export function _samples(segment: Segment, index = 0, least = 1): Sample[] {
  const bends = segment.slice(1, -1).map(([x, y], at) => {
    const [[ax, ay], [bx, by]] = [segment[at]!, segment[at + 2]!];
    return Math.hypot(ax - 2 * x + bx, ay - 2 * y + by);
  });
  const degree = segment.length - 1;
  const bend = bends.reduce((most, size) => Math.max(most, size), 0);
  const wanted = Math.ceil(Math.sqrt((degree * (degree - 1) * bend) / (8 * SAG)));
  const sides = degree === 1 ? 1 : Math.min(Math.max(wanted, least), MAX_SIDES);
  return Array.from({ length: sides }, (_, at) => {
    const t = at / sides;
    return { point: pointOn(segment, t), segment: index, t };
  });
}

/** The point at a parameter, by de Casteljau's construction. */
export function pointOn(segment: Segment, t: number): Point {
  let points = segment;
  while (points.length > 1) {
    points = points.slice(1).map(([bx, by], at): Point => {
      const [ax, ay] = points[at]!;
      return [ax + t * (bx - ax), ay + t * (by - ay)];
    });
  }
  return points[0]!;
}

export const cross = ([ax, ay]: Point, [bx, by]: Point): number => ax * by - ay * bx;

/** What a segment adds to the area of its contour, which is positive counterclockwise. */
export function _segmentArea(segment: Segment): number {
  const [a, b, c, d] = segment as [Point, Point, Point, Point];
  if (segment.length === 2) return cross(a, b) / 2;
  if (segment.length === 3) return (2 * cross(a, b) + 2 * cross(b, c) + cross(a, c)) / 6;
  const nearby = 6 * cross(a, b) + 6 * cross(c, d);
  return (nearby + 3 * cross(a, c) + cross(a, d) + 3 * cross(b, c) + 3 * cross(b, d)) / 20;
}
