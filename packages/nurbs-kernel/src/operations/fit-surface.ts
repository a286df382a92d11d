import { patchOf } from '../bodies/patch.ts';
import type { BrepId, Point } from '../records.ts';
import type { Kernel } from '../objects.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { splineNearCloud, splineNearGrid, splineThroughGrid } from '../surfaces/through-points.ts';

/** New sheets of one bicubic face, through points or near them. */
export interface FitCalls {
  /** A sheet through the points of a grid, given row by row: at least four rows and columns. */
  create_surface_from_ordered_points(
    points: readonly Point[],
    rows: number,
    columns: number,
  ): BrepId;
  /** A sheet near such points, with fewer control points. */
  create_surface_from_points(points: readonly Point[], rows: number, columns: number): BrepId;
  /**
   * A sheet near scattered points, given as x, y and z one after the other, with that many control points along u and
   * v: 0 for as many as the points can settle. With more smoothing, up to 1, the sheet bends less between them.
   */
  fit_surface(
    coordinates: readonly number[],
    controlsU: number,
    controlsV: number,
    smoothing: number,
  ): readonly [BrepId];
}

export function fitCalls({ oc, bodies }: Kernel): FitCalls {
  const sheetOf = (surface: BsplineSurface) =>
    bodies.add(patchOf(oc, surface, surface.u, surface.v));
  return {
    create_surface_from_ordered_points: (points, rows, columns) =>
      sheetOf(splineThroughGrid(inRows(points, rows, columns))),
    create_surface_from_points: (points, rows, columns) =>
      sheetOf(splineNearGrid(inRows(points, rows, columns))),
    fit_surface(coordinates, controlsU, controlsV, smoothing) {
      const points = Array.from({ length: coordinates.length / 3 }, (_, at): Point => [
        coordinates[3 * at]!,
        coordinates[3 * at + 1]!,
        coordinates[3 * at + 2]!,
      ]);
      return [sheetOf(splineNearCloud(points, controlsU, controlsV, smoothing))];
    },
  };
}

const inRows = (points: readonly Point[], rows: number, columns: number): Point[][] =>
  Array.from({ length: rows }, (_, row) => points.slice(row * columns, (row + 1) * columns));
