/*
 * Makes squares, circles and polygons as flat outlines. Sizes and points are read and warned about
 * at the call, and the paths are handed to outlineFrom later, when the shape table asks for the
 * geometry. An impossible size still gives a shape, but one without area. What outlineFrom does
 * with several paths depends on the fill rule, which callers may choose.
 */
import type { FillRule } from 'manifold-3d';
import { cosDegrees, sinDegrees } from '../geometry/degrees.ts';
import { fragmentsOf, resolutionOf } from '../geometry/fragments.ts';
import {
  createOutline,
  type Geometry,
  type GeometryKernel,
  type Point2,
} from '../geometry/kernel.ts';
import {
  flagAt,
  isVector,
  pointNumbers,
  vectorAt,
  warnOfImpossible,
} from '../values/read-values.ts';
import { isList, type Value } from '../values/values.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';
import { radiusAt, warnOfLostSize } from './solids.ts';

export const flatModules: Readonly<Record<string, BuiltInModule>> = {
  square: {
    parameters: ['size', 'center'],
    make(request) {
      const { size: given } = request.values;
      // One number counts for both sides, and a size that can't be read gives a square of 1 by 1.
      const size =
        typeof given === 'number' ? [given, given] : (vectorAt(request, 'size', [2, 2]) ?? [1, 1]);
      warnOfImpossible(request, size);
      warnOfLostSize(request, 'square([30, 20])');
      const isCentered = flagAt(request, 'center');
      // The warnings above need the sizes as they were given, so they are replaced only now. With
      // a width of -5 the corners fall onto a line.
      const [width, depth] = size.map(extentOf) as Point2;
      const [x, y] = isCentered ? [-width / 2, -depth / 2] : [0, 0];
      const corners: Point2[] = [
        [x, y],
        [x + width, y],
        [x + width, y + depth],
        [x, y + depth],
      ];
      return request.run.shapes.made(
        { name: 'square', parameters: `${size.join()},${isCentered}`, dimension: 2 },
        (kernel) => outlineFrom(kernel, [corners]),
      );
    },
  },

  circle: {
    parameters: ['r', 'd'],
    unnamed: 1,
    make(request) {
      const given = radiusAt(request, 'r', 'd') ?? 1;
      warnOfImpossible(request, [given]);
      // The parameters use this cleaned radius, so circles of -1 and -2 are both entered with
      // radius 0.
      const radius = extentOf(given);
      const sides = fragmentsOf(radius, resolutionOf(request));
      return request.run.shapes.made(
        { name: 'circle', parameters: `${radius},${sides}`, dimension: 2 },
        (kernel) => outlineFrom(kernel, [circlePoints(radius, sides)]),
      );
    },
  },

  polygon: { parameters: ['points', 'paths', 'convexity'], make: makePolygon },
};

/** Sizes that are no lengths give a shape without area. */
function extentOf(size: number): number {
  // NaN fails both comparisons and becomes 0 as well.
  return size > 0 && size < Infinity ? size : 0;
}

function circlePoints(radius: number, sides: number): Point2[] {
  return Array.from({ length: sides }, (_, side) => {
    // The last point stops one step before the first, as the path closes itself: 4 sides give 0,
    // 90, 180 and 270 degrees.
    const angle = (360 * side) / sides;
    return [radius * cosDegrees(angle), radius * sinDegrees(angle)];
  });
}

/** The shape that paths enclose: by default what lies within an odd number of them, whichever way round they go. */
export function outlineFrom(
  kernel: GeometryKernel,
  paths: Point2[][],
  rule: FillRule = 'EvenOdd',
): Geometry {
  return { dimension: 2, outline: createOutline(kernel, paths, rule) };
}

function makePolygon({ values, warn, run }: ModuleRequest) {
  const { points } = values;
  // Points may have more than two coordinates. The rest is cut off when the outline is made.
  if (!isList(points) || !points.every((point) => isVector(point) && point.length >= 2)) {
    warn('"points" must be a list of points in the plane.');
    return undefined;
  }
  // Paths hold indices into the points, counted from 0, so they are checked against the number of
  // points before anything is looked up with them.
  const paths = pathsOf(values['paths'], points.length).map((path) =>
    pointNumbers({ warn }, 'A path', path, points.length),
  );
  return run.shapes.made(
    { name: 'polygon', parameters: JSON.stringify([points, paths]), dimension: 2 },
    (kernel) =>
      outlineFrom(
        kernel,
        paths.map((path) => path.map((index) => (points[index] as number[]).slice(0, 2) as Point2)),
      ),
  );
}

/** All points in their order, unless there is one path or a list of them. */
function pathsOf(paths: Value, count: number): readonly (readonly number[])[] {
  if (!isList(paths) || paths.length === 0) return [Array.from({ length: count }, (_, i) => i)];
  // A plain list such as [0, 1, 2] is one path, and [[0, 1, 2], [3, 4, 5]] is two. Entries of
  // other kinds are skipped without a warning.
  return isVector(paths) ? [paths] : paths.filter(isVector);
}
