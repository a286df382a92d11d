import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _canonicalCurve } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { solve } from '../values/_linalg.ts';
import { _isPositive } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { type SpanTables, _spans } from './basis.ts';
import { leastSquares } from './least-squares.ts';
import { _flat, _interpolate } from './splines.ts';

export interface FitCurveOptions {
  /** How far the curve may pass from a point. 0.01 unless given. */
  tolerance?: number;
  /** The direction of the curve at each point. */
  tangents?: readonly (PointLike | null)[] | null;
  /** Whether it returns to its first point, and passes it smoothly. */
  closed?: boolean;
}
declareOptions<FitCurveOptions>('fitCurve', 1, ['tolerance', 'tangents', 'closed']);

type Triple = readonly [number, number, number];

const DEGREES = [3, 5]; // the higher one where it needs fewer control points, as round curves do
const MAX_STEPS = 8; // of the parameters, with the same knots

/** A smooth curve near many points, such as measured ones, with as few control points as the tolerance lets it have. */
export function fitCurve(points: Iterable<PointLike>, options?: FitCurveOptions): Edge {
  const what = 'fitCurve';
  _opts(what, options, arguments.length);
  const { tolerance = 0.01, tangents, closed = false } = options ?? {};
  if (!_isPositive(tolerance)) {
    throw new RangeError(`${what}: the tolerance must be positive, got ${tolerance}`);
  }
  const given = Array.from(points, _vec);
  const strange = given.findIndex((point) => !Number.isFinite(point.length));
  if (strange >= 0) throw new RangeError(`${what}: point ${strange + 1} must be finite`);
  if (tangents && tangents.length !== given.length) {
    throw new RangeError(
      `${what}: there is one tangent per point (${given.length}), got ${tangents.length}`,
    );
  }
  // Scanners repeat points. They tell nothing new, and would have no length between them.
  const kept = given.flatMap((point, at) =>
    at > 0 && point.distanceTo(given[at - 1]!) === 0 ? [] : [at],
  );
  if (closed && kept.length > 1 && !given[kept[0]!]!.isClose(given[kept.at(-1)!]!)) kept.push(0);
  const distinct = kept.map((at) => given[at]!);
  if (distinct.length < 2) throw new RangeError(`${what}: needs at least two different points`);
  if (tangents) {
    return _fitTangents(
      distinct,
      kept.map((at) => tangents[at]!),
      tolerance,
    );
  }
  return fitPoints(distinct, tolerance, closed);
}

function fitPoints(points: readonly Vector[], tolerance: number, closed: boolean): Edge {
  let best: Fitted | null = null;
  for (const degree of DEGREES) {
    const most: number = (best?.control.length ?? points.length + 1) - 1;
    best = fitWithin(points, degree, most, tolerance, closed) ?? best;
  }
  if (!best) return _interpolate(points, null, null, closed);
  const { control, knots, degree } = best;
  return Edge._fromCurve(
    kernelCall('fitCurve', () => _canonicalCurve(control, knots, degree, null)),
  );
}

/**
 * Starts with one span, and halves those that pass too far from a point until none does. Null where that takes more
 * control points than `most`.
 */
function fitWithin(
  points: readonly Vector[],
  degree: number,
  most: number,
  tolerance: number,
  closed: boolean,
): Fitted | null {
  const places = points.map((point) => point.toArray());
  const first = chordParameters(points);
  const ends = closed
    ? directionsAtJoin(points, first)
    : [places, places.toReversed()].map((from) => _endDirection(from, degree, tolerance));
  let breaks = [0, points.length - 1];
  while (breaks.length - 1 + degree <= most) {
    const knots = [
      ...Array<number>(degree).fill(0),
      ...breaks.map((at) => first[at]!),
      ...Array<number>(degree).fill(1),
    ];
    const fitted = fitOver(knots, degree, places, first, ends, tolerance, closed);
    if (fitted.far.length === 0) return fitted;
    const split = splitSpans(breaks, fitted.far);
    if (split.length === breaks.length) return null;
    breaks = split;
  }
  return null;
}

interface Fitted {
  readonly control: readonly Triple[];
  readonly knots: readonly number[];
  readonly degree: number;
  /** The points that it passes too far away. */
  readonly far: readonly number[];
}

function fitOver(
  knots: readonly number[],
  degree: number,
  points: readonly Triple[],
  first: readonly number[],
  ends: readonly (Triple | null)[],
  tolerance: number,
  closed: boolean,
): Fitted {
  const count = knots.length - degree - 1;
  let parameters = first;
  let best: Fitted | undefined;
  for (let step = 0; ; step += 1) {
    const tables = _spans(knots, degree, parameters);
    const control = leastSquares(points, tables, count, ends);
    const { far, worst } = farPoints(points, tables, control, tolerance);
    const isBetter = !best || far.length < best.far.length;
    if (isBetter) best = { control, knots, degree, far };
    // More steps help only what is nearly there.
    if (far.length === 0 || step >= MAX_STEPS || !isBetter || worst > 20 * tolerance) return best!;
    parameters = _nearest(points, parameters, first, control, knots, degree, count, closed);
  }
}

function farPoints(
  points: readonly Triple[],
  tables: SpanTables,
  control: readonly Triple[],
  tolerance: number,
): { far: number[]; worst: number } {
  const far: number[] = [];
  let worst = 0;
  for (const [at, [x, y, z]] of points.entries()) {
    const [cx, cy, cz] = pointAt(tables.values[at]!, tables.spans[at]!, control);
    const off = Math.sqrt((cx - x) ** 2 + (cy - y) ** 2 + (cz - z) ** 2);
    worst = Math.max(worst, off);
    if (!(off <= tolerance)) far.push(at);
  }
  return { far, worst };
}

/** The sum of a row of basis values times their control points, which begin anew after the last one. */
function pointAt(row: readonly number[], span: number, control: readonly Triple[]): Triple {
  const firstPoint = span - row.length + 1;
  let [x, y, z] = [0, 0, 0];
  for (let j = 0; j < row.length; j += 1) {
    const point = control[(firstPoint + j) % control.length]!;
    x += row[j]! * point[0];
    y += row[j]! * point[1];
    z += row[j]! * point[2];
  }
  return [x, y, z];
}

/** Halves the spans that hold one of the points, unless nothing lies between their ends. */
function splitSpans(breaks: readonly number[], far: readonly number[]): number[] {
  const split = [0];
  let next = 0;
  for (const [at, end] of breaks.slice(1).entries()) {
    const start = breaks[at]!;
    while (next < far.length && far[next]! < start) next += 1;
    const isFar = next < far.length && far[next]! <= end;
    if (isFar && end - start > 1) split.push((start + end) >> 1);
    split.push(end);
  }
  return split;
}

/** The share of the straight ways between the points that lies before each. */
function chordParameters(points: readonly Vector[]): number[] {
  const lengths = [0];
  for (const [at, point] of points.slice(1).entries()) {
    lengths.push(lengths[at]! + point.distanceTo(points[at]!));
  }
  return lengths.map((length) => length / lengths.at(-1)!);
}

/** Both ends of a loop leave along the circle through the points beside the join. */
function directionsAtJoin(points: readonly Vector[], parameters: readonly number[]): Triple[] {
  const [before, join, after] = [points.at(-2)!, points[0]!, points[1]!];
  const [back, on] = [1 - parameters.at(-2)!, parameters[1]!];
  const slopes = [join.sub(before).div(back), after.sub(join).div(on)] as const;
  const direction = slopes[0].mul(on).add(slopes[1].mul(back));
  const along = direction.length > 0 ? direction.normalized() : slopes[1].normalized();
  return [along.toArray(), along.neg().toArray()];
}

/**
 * The unit direction in which a smooth curve through the points leaves the first of them: that of a polynomial over the
 * nearest points. Null where they don't lie on one.
 */
export function _endDirection(
  points: readonly Triple[],
  degree: number,
  tolerance: number,
): Triple | null {
  const count = Math.min(points.length, 2 * degree + 2);
  if (count < 4) return null;
  const lengths = [0];
  for (let at = 1; at < count; at += 1) {
    const [a, b] = [points[at - 1]!, points[at]!];
    lengths.push(lengths[at - 1]! + Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]));
  }
  const total = lengths.at(-1)!;
  if (total === 0) return null;
  const powers = lengths.map((length) => {
    const x = (2 * length) / total - 1;
    return Array.from({ length: Math.min(5, count - 2) + 1 }, (_, power) => x ** power);
  });
  const sum = (of: (at: number) => number) => lengths.reduce((all, _, at) => all + of(at), 0);
  const axes = [0, 1, 2] as const;
  // Counted from the first point: far from the origin, the sums would lose the digits that matter.
  const offsets = points
    .slice(0, count)
    .map((point) => axes.map((axis) => point[axis] - points[0]![axis]));
  const factors = solve(
    powers[0]!.map((_, i) =>
      powers[0]!.map((__, j) => sum((at) => powers[at]![i]! * powers[at]![j]!)),
    ),
    powers[0]!.map((_, i) =>
      axes.map((axis) => sum((at) => powers[at]![i]! * offsets[at]![axis]!)),
    ),
  );
  const isRough = offsets.some((offset, at) => {
    const off = axes.map(
      (axis) =>
        factors.reduce((all, row, i) => all + row[axis]! * powers[at]![i]!, 0) - offset[axis]!,
    );
    return !(Math.hypot(...off) <= tolerance / 100);
  });
  if (isRough) return null;
  const slope = new Vector(
    axes.map((axis) => factors.reduce((all, row, j) => all - j * row[axis]! * (-1) ** j, 0)),
  );
  return slope.length > 0 ? slope.normalized().toArray() : null;
}

/**
 * The parameters moved one of Newton's steps towards the curve's nearest points. Each stays on its own side of the
 * middle between its first value and its neighbour's, so that their order holds.
 */
export function _nearest(
  points: readonly Triple[],
  parameters: readonly number[],
  first: readonly number[],
  control: readonly Triple[],
  knots: readonly number[],
  degree: number,
  count: number,
  closed: boolean,
): number[] {
  const { spans, values, derivatives } = _spans(knots, degree, parameters);
  const wrapped = control.length === count ? control : control.slice(0, count);
  const last = points.length - 1;
  const before = closed ? first[last]! - 1 : 0;
  return points.map(([x, y, z], at) => {
    if (at === 0) return 0;
    if (at === last && !closed) return 1;
    const [cx, cy, cz] = pointAt(values[at]!, spans[at]!, wrapped);
    const [dx, dy, dz] = pointAt(derivatives[at]!, spans[at]!, wrapped);
    const along = (x - cx) * dx + (y - cy) * dy + (z - cz) * dz;
    const moved = parameters[at]! + along / Math.max(dx * dx + dy * dy + dz * dz, 1e-300);
    const low = (first[at]! + (first[at - 1] ?? before)) / 2;
    const high = (first[at]! + (first[at + 1] ?? 1)) / 2;
    return Math.min(Math.max(moved, low), high);
  });
}

/** The fit with a direction at every point. */
export function _fitTangents(
  points: readonly Vector[],
  tangents: readonly (PointLike | null)[],
  tolerance: number,
): Edge {
  const directions = tangents.map((tangent, at) => {
    if (!tangent) {
      throw new RangeError(`fitCurve: with a direction at every point, tangent ${at + 1} is null`);
    }
    const direction = _vec(tangent);
    if (direction.length > 0) return direction.normalized();
    throw new RangeError(`fitCurve: tangent ${at + 1} has no direction`);
  });
  const [curve, deviation] = kernelCall('fitCurve', () =>
    ext.approximate_tangents(_flat(points), _flat(directions), tolerance),
  );
  const edge = Edge._fromCurve(curve);
  if (deviation <= tolerance) return edge;
  throw new ModelingError(
    `fitCurve: the closest fit found passes ${_formatG(deviation, 3)} from a point, more than the tolerance ${_formatG(tolerance)}; use a larger tolerance`,
  );
}
