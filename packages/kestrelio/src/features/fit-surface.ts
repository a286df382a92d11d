import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Shell } from '../bodies/shell.ts';
import { _isIterable } from '../values/checks.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';

export interface SurfaceOptions {
  /** Whether the sheet passes through every point of a grid, or only comes near them. */
  interpolate?: boolean;
  /**
   * How many control points a cloud's sheet has along both directions or each, from 4 to 64: by default as many as the
   * points can settle.
   */
  controls?: number | readonly [alongU: number, alongV: number] | null;
  /** How smooth a cloud's sheet is: from 0, as near to the points as can be, to 1. */
  smoothing?: number;
  /** Whether to tell how far the points lie from the sheet. */
  report?: boolean;
}
declareOptions<SurfaceOptions>('surface', 1, ['interpolate', 'controls', 'smoothing', 'report']);

/** How far points lie from the sheet that was fitted to them. */
export class FitReport {
  readonly maxDistance: number;
  /** The root of the mean square. */
  readonly rmsDistance: number;
  /** One distance for each point, in the order that they were given in. */
  readonly distances: readonly number[];

  constructor(distances: readonly number[]) {
    this.distances = distances;
    this.maxDistance = distances.reduce((most, distance) => Math.max(most, distance), 0);
    const squares = distances.reduce((sum, distance) => sum + distance * distance, 0);
    this.rmsDistance = Math.sqrt(squares / distances.length);
  }
}

/** Rows of points, all equally long. */
export type PointGrid = Iterable<Iterable<PointLike>>;

/** A smooth sheet of one face through a grid of points, at least 4 × 4, or near a cloud of at least 4. */
export function surface(
  points: PointGrid | Iterable<PointLike>,
  options: SurfaceOptions & { readonly report: true },
): [sheet: Shell, report: FitReport];
export function surface(
  points: PointGrid | Iterable<PointLike>,
  options?: SurfaceOptions | null,
): Shell;
export function surface(
  points: PointGrid | Iterable<PointLike>,
  options?: SurfaceOptions | null,
): Shell | [Shell, FitReport] {
  _opts('surface', options, arguments.length);
  if (!_isIterable(points))
    throw new TypeError('surface takes a grid of points, or a list of them');
  return scope(() => {
    const items = [...points];
    const isCloud = items.length > 0 && items.every(isPoint);
    const [sheet, given] = isCloud
      ? nearCloud(items as PointLike[], options ?? {})
      : throughGrid(items, options ?? {});
    if (!options?.report) return sheet;
    const [face] = k.brep_faces(sheet._brep);
    return [sheet, new FitReport(given.map((point) => k.face_closest_point(face!, point)[2]))];
  });
}

type Triple = [number, number, number];

const isPoint = (item: unknown): boolean =>
  item instanceof Vector ||
  ((Array.isArray(item) || ArrayBuffer.isView(item)) &&
    typeof (item as readonly unknown[])[0] === 'number');

function coordinatesOf(points: Iterable<PointLike>): Triple[] {
  return Array.from(points, (point) => {
    const isFinite = !isPoint(point) || [...(point as Iterable<number>)].every(Number.isFinite);
    if (!isFinite) throw new RangeError('surface: the points must be finite numbers');
    return _vec(point).toArray();
  });
}

function throughGrid(
  items: readonly unknown[],
  { interpolate = true, controls = null }: SurfaceOptions,
): [Shell, Triple[]] {
  if (controls !== null) {
    throw new RangeError('surface: controls are for clouds of points; a grid sets its own');
  }
  const rows = items.map((row) => (_isIterable(row) ? [...row] : []));
  const columns = rows[0]?.length ?? 0;
  const isGrid = rows.length > 0 && rows.every((row) => row.length === columns);
  if (!isGrid || rows.length < 4 || columns < 4) {
    const shape = isGrid ? `${rows.length}x${columns}` : 'not a grid';
    throw new RangeError(
      `surface needs a grid of at least 4 x 4 points (bicubic), got ${shape}; for a four-sided patch use ruled() between two lines`,
    );
  }
  const points = rows.flatMap((row) => coordinatesOf(row as PointLike[]));
  const make = interpolate ? k.create_surface_from_ordered_points : k.create_surface_from_points;
  const body = kernelCall('surface', () => make(points, rows.length, columns));
  return [Shell._wrap(body), points];
}

const FEWEST_CONTROLS = 4; // of a bicubic surface
const MOST_CONTROLS = 64;

function nearCloud(
  cloud: readonly PointLike[],
  { controls = null, smoothing = 0.01 }: SurfaceOptions,
): [Shell, Triple[]] {
  if (cloud.length < 4) {
    throw new RangeError(`surface needs at least 4 points to fit, got ${cloud.length}`);
  }
  const points = coordinatesOf(cloud);
  const counts = controls === null ? [0, 0] : [controls].flat().slice(0, 2);
  if (counts.length === 1) counts.push(counts[0]!);
  const isFitting = counts.every((count) => count >= FEWEST_CONTROLS && count <= MOST_CONTROLS);
  if (controls !== null && !isFitting) {
    throw new RangeError(
      `surface: controls must be 4 to 64 per direction, got ${JSON.stringify(controls)}`,
    );
  }
  if (!(smoothing >= 0 && smoothing <= 1)) {
    throw new RangeError(`surface: smoothing must be 0 to 1, got ${smoothing}`);
  }
  const [alongU, alongV] = counts.map(Math.trunc) as [number, number];
  const hint = 'the points may lie on a line, or be too few for the control points';
  const [body] = kernelCall(
    'surface',
    () => ext.fit_surface(points.flat(), alongU, alongV, smoothing),
    hint,
  );
  return [Shell._wrap(body), points];
}
