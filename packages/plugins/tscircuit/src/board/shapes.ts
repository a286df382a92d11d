import type { CrossSection, ManifoldToplevel } from 'manifold-3d';
import type { Point } from '../circuit-json.ts';

/** An area of the board, in the library's own memory. Whoever takes one frees it. */
export type Region = CrossSection;

export type Contour = readonly Point[];

export interface Size {
  readonly width: number;
  readonly height: number;
}

export type Shapes = ReturnType<typeof createShapes>;

/** The segments of a full circle; enough for a hole that fills a tenth of the picture. */
export const circleSegments = 32;

/** Millimetres. The library takes nothing smaller. */
const MIN_SIZE = 0.0001;

/** Draws areas. Every function frees the regions that it is given. */
export function createShapes({ CrossSection: Library }: Pick<ManifoldToplevel, 'CrossSection'>) {
  const unit = Library.circle(1, circleSegments);
  const unitCircle = unit.toPolygons()[0]!.map(([x, y]) => ({ x, y }));
  unit.delete();

  const toRegion = (contours: readonly Contour[]) =>
    new Library(
      contours.map((contour) => contour.map(({ x, y }): [number, number] => [x, y])),
      'Positive',
    );
  const empty = () => toRegion([[0, 0, 0].map(() => ({ x: 0, y: 0 }))]);
  const circleContour = ({ x, y }: Point, radius: number): Contour => {
    const size = Math.max(radius, MIN_SIZE);
    return unitCircle.map((point) => ({ x: x + point.x * size, y: y + point.y * size }));
  };

  return {
    empty,
    circle: ({ x, y }: Point, radius: number): Region =>
      replace(Library.circle(Math.max(radius, MIN_SIZE), circleSegments), (one) =>
        one.translate([x, y]),
      ),

    /** A rectangle about its centre, turned by degrees. */
    rect(
      { x, y }: Point,
      { width, height }: Size,
      { rotation = 0, radius = 0 }: { readonly rotation?: number; readonly radius?: number } = {},
    ): Region {
      const corner = Math.max(0, Math.min(radius, width / 2, height / 2));
      const inner = [width - 2 * corner, height - 2 * corner].map((side) =>
        Math.max(side, MIN_SIZE),
      ) as [number, number];
      const plain = Library.square(inner, true);
      const round = corner > 0 ? grow(plain, corner) : plain;
      const turned = rotation === 0 ? round : replace(round, (one) => one.rotate(rotation));
      return replace(turned, (one) => one.translate([x, y]));
    },

    /** Undefined for fewer than three points. */
    polygon(points: Contour): Region | undefined {
      return points.length < 3 ? undefined : toRegion([counterClockwise(points)]);
    },

    /** Adds the outlines of a line of this width with round ends. */
    strokeContours(contours: Contour[], points: Contour, width: number): void {
      if (points.length === 0 || width <= 0) return;
      const circles = points.map((point) => circleContour(point, width / 2));
      if (circles.length === 1) contours.push(circles[0]!);
      for (let index = 1; index < circles.length; index += 1) {
        contours.push(convexHull([...circles[index - 1]!, ...circles[index]!]));
      }
    },

    fill(contours: readonly Contour[]): Region | undefined {
      return contours.length === 0 ? undefined : toRegion(contours);
    },

    union(regions: readonly Region[]): Region {
      if (regions.length === 0) return empty();
      const joined = Library.union([...regions]);
      for (const region of regions) region.delete();
      return joined;
    },
  };
}

/** Gives what is made of the region, and frees it. */
export function replace<Result>(region: Region, make: (region: Region) => Result): Result {
  try {
    return make(region);
  } finally {
    region.delete();
  }
}

/** What is left of the first region without the second. */
export function without(region: Region, other: Region): Region {
  return replace(region, () => replace(other, () => region.subtract(other)));
}

/** Enlarges the region on every side. */
export function grow(region: Region, margin: number): Region {
  return replace(region, (one) => one.offset(margin, 'Round', 2, circleSegments));
}

/** Whoever draws an outline the other way round means the same area. */
function counterClockwise(points: Contour): Contour {
  let area = 0;
  for (const [index, { x, y }] of points.entries()) {
    const next = points[(index + 1) % points.length]!;
    area += x * next.y - next.x * y;
  }
  return area < 0 ? points.toReversed() : points;
}

/** The smallest convex outline around the points, by Andrew's monotone chain. */
export function convexHull(points: Contour): Point[] {
  const sorted = points.toSorted((a, b) => a.x - b.x || a.y - b.y);
  return [...chainOf(sorted).slice(0, -1), ...chainOf(sorted.toReversed()).slice(0, -1)];
}

function chainOf(points: Contour): Point[] {
  const chain: Point[] = [];
  for (const point of points) {
    while (chain.length >= 2 && !turnsLeft(chain.at(-2)!, chain.at(-1)!, point)) chain.pop();
    chain.push(point);
  }
  return chain;
}

function turnsLeft(a: Point, b: Point, c: Point): boolean {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x) > 0;
}
