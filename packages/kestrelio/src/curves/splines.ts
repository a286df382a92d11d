import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { _canonicalCurve, _freed } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { Shape } from '../topology/shape.ts';
import { Wire } from '../topology/wire.ts';
import { _typeName } from '../values/text.ts';
import { type PointLike, type Vector, _vec } from '../values/vector.ts';
import { _basisDers, _thomas } from './basis.ts';
import { Line, _pointList } from './lines.ts';
import { _isIterable } from '../values/checks.ts';

export interface SplineOptions {
  /** The directions at the start and at the end, of which either may be null, or one for each point. */
  tangents?: readonly (PointLike | null)[] | null;
  /** Whether it returns to its first point, and passes it smoothly. */
  closed?: boolean;
}
declareOptions<SplineOptions>('Spline', Infinity, ['tangents', 'closed']);

/** The smooth curve through points, which are given one by one or as one list. */
export function Spline(...points: (PointLike | SplineOptions)[]): Edge;
export function Spline(points: Iterable<PointLike>, options?: SplineOptions): Edge;
export function Spline(...values: unknown[]): Edge {
  const [items, options] = _withOptions<PointLike, SplineOptions>(values as PointLike[]);
  _opts('Spline', options);
  const points = _pointList(items);
  if (points.length < 2) throw new RangeError('a spline needs at least two points');
  const { tangents, closed = false } = options;
  if (tangents && tangents.length === points.length && points.length > 2) {
    return _throughTangents(points, tangents, closed);
  }
  if (tangents && tangents.length !== 2) {
    throw new RangeError(
      `Spline: tangents are (start, end) or one per point (${points.length}), got ${tangents.length}`,
    );
  }
  const [start, end] = [tangents?.[0] ?? null, tangents?.[1] ?? null];
  if (points.length === 2 && !start && !end && !closed) return Line(points[0]!, points[1]!);
  return _interpolate(points, start, end, closed);
}

const DISTINCT = 'the points must be distinct';

/** The curve that has a given direction at each point. */
export function _throughTangents(
  points: readonly Vector[],
  tangents: readonly (PointLike | null)[],
  closed: boolean,
): Edge {
  const directions = tangents.map((tangent, at) => {
    if (!tangent) {
      throw new RangeError('Spline: with a tangent for every point, none of them may be null');
    }
    const direction = _vec(tangent);
    if (direction.length > 0) return direction;
    throw new RangeError(`Spline: tangent ${at + 1} has no direction`);
  });
  const isOpen = closed && !points[0]!.isClose(points.at(-1)!);
  const all = isOpen ? [...points, points[0]!] : points;
  const allDirections = isOpen ? [...directions, directions[0]!] : directions;
  const [curve] = kernelCall(
    'Spline',
    () => ext.interpolate_tangents(_flat(all), _flat(allDirections), 3),
    DISTINCT,
  );
  return Edge._fromCurve(curve);
}

export const _flat = (points: readonly Vector[]): number[] => points.flatMap((point) => [...point]);

/**
 * The cubic through points whose curvature changes evenly. Its parameter is the length of the straight ways between
 * them, so it runs at about unit speed, and of the directions only where they point counts.
 */
export function _interpolate(
  points: readonly Vector[],
  startDirection: PointLike | null,
  endDirection: PointLike | null,
  closed: boolean,
): Edge {
  const places = closed && !points[0]!.isClose(points.at(-1)!) ? [...points, points[0]!] : points;
  const lengths = [0];
  for (const [at, place] of places.slice(1).entries()) {
    const way = place.distanceTo(places[at]!);
    if (!(way > 0 && way < Infinity)) {
      throw new RangeError(`Spline: ${DISTINCT} (${at + 1} and ${at + 2} are the same)`);
    }
    lengths.push(lengths[at]! + way);
  }
  const isLoop = closed && !startDirection && !endDirection;
  const loopEnd = closed ? (startDirection ?? endDirection) : null;
  const start = unitOf(startDirection ?? loopEnd, 'start');
  const end = unitOf(endDirection ?? loopEnd, 'end');
  const system = _splineSystem(lengths);
  const poles = isLoop
    ? closedPoles(system, places)
    : system.solve(places, ...endSpeeds(places, lengths, start, end));
  return Edge._fromCurve(
    kernelCall(
      'Spline',
      () => _canonicalCurve(poles as unknown as Triple[], system.knots, 3, null),
      DISTINCT,
    ),
  );
}

type Triple = [number, number, number];
type Row = readonly number[];

function unitOf(direction: PointLike | null, which: string): Vector | null {
  if (!direction) return null;
  const vector = _vec(direction);
  if (vector.length > 0 && vector.length < Infinity) return vector.normalized();
  throw new RangeError(`Spline: the ${which} tangent has no direction`);
}

interface SplineSystem {
  readonly knots: readonly number[];
  /** The control points for the places and the speeds at both ends, which are rows of any width. */
  solve(places: readonly Iterable<number>[], start: Row, end: Row): number[][];
}

/** The equations of a cubic with a knot at each place. */
export function _splineSystem(lengths: readonly number[]): SplineSystem {
  const [first, last] = [lengths[0]!, lengths.at(-1)!];
  const knots = [first, first, first, ...lengths, last, last, last];
  const inner = lengths.slice(1, -1).map((u, at) => _basisDers(knots, 3, at + 4, u, 0)[0]!);
  const leaving = _basisDers(knots, 3, 3, first, 1)[1]!;
  const arriving = _basisDers(knots, 3, lengths.length + 1, last, 1)[1]!;
  const sub = [0, leaving[0]!, ...inner.map((row) => row[0]!), 0, 0];
  const diag = [1, leaving[1]!, ...inner.map((row) => row[1]!), arriving[2]!, 1];
  const sup = [0, 0, ...inner.map((row) => row[2]!), arriving[3]!, 0];
  return {
    knots,
    solve(places, start, end) {
      const rows = places.map((place) => [...place]);
      return _thomas(sub, diag, sup, [rows[0]!, start, ...rows.slice(1, -1), end, rows.at(-1)!]);
    },
  };
}

/** Where no direction is given, the curve leaves like the parabola through the nearest points. */
function endSpeeds(
  places: readonly Vector[],
  lengths: readonly number[],
  start: Vector | null,
  end: Vector | null,
): [start: Row, end: Row] {
  const slope = (at: number) =>
    places[at + 1]!.sub(places[at]!).div(lengths[at + 1]! - lengths[at]!);
  const last = places.length - 2;
  if (last === 0) {
    const twice = slope(0).mul(2);
    return [
      (start ?? twice.sub(end ?? slope(0))).toArray(),
      (end ?? twice.sub(start ?? slope(0))).toArray(),
    ];
  }
  const leaving = (near: number, next: number) => {
    const [nearWay, nextWay] = [near, next].map((at) => lengths[at + 1]! - lengths[at]!);
    const bend = slope(near).sub(slope(next));
    return slope(near).add(bend.mul(nearWay! / (nearWay! + nextWay!)));
  };
  return [(start ?? leaving(0, 1)).toArray(), (end ?? leaving(last, last - 1)).toArray()];
}

/**
 * The control points of a loop. They depend evenly on the speed at the join, which both ends share: it is the one with
 * which the curvature is the same on both sides.
 */
function closedPoles(system: SplineSystem, places: readonly Vector[]): number[][] {
  const { knots } = system;
  // The fourth column tells what a speed of 1 at the join adds.
  const poles = system.solve(
    places.map((place) => [...place, 0]),
    [0, 0, 0, 1],
    [0, 0, 0, 1],
  );
  const bendAt = (span: number, u: number) => {
    const row = _basisDers(knots, 3, span, u, 2)[2]!;
    return [0, 1, 2, 3].map((q) =>
      row.reduce((sum, factor, j) => sum + factor * poles[span - 3 + j]![q]!, 0),
    );
  };
  const start = bendAt(3, knots[3]!);
  const end = bendAt(places.length + 1, knots.at(-1)!);
  const speed = [0, 1, 2].map((q) => (end[q]! - start[q]!) / (start[3]! - end[3]!));
  return poles.map((pole) => speed.map((value, q) => pole[q]! + value * pole[3]!));
}

export interface BezierOptions {
  /** One weight for each control point. The larger it is, the nearer the curve comes. */
  weights?: readonly number[] | null;
}
declareOptions<BezierOptions>('Bezier', Infinity, ['weights']);

/** The Bézier curve over control points, which are given one by one or as one list. */
export function Bezier(...points: (PointLike | BezierOptions)[]): Edge;
export function Bezier(points: Iterable<PointLike>, options?: BezierOptions): Edge;
export function Bezier(...values: unknown[]): Edge {
  const [items, options] = _withOptions<PointLike, BezierOptions>(values as PointLike[]);
  _opts('Bezier', options);
  const points = _pointList(items);
  if (points.length < 2) throw new RangeError('a Bézier curve needs at least two control points');
  const knots = [0, 1].flatMap((knot) => points.map(() => knot));
  const poles = points.map((point) => point.toArray());
  const weights = options.weights ? [...options.weights] : null;
  return Edge._fromCurve(
    kernelCall('Bezier', () => _canonicalCurve(poles, knots, points.length - 1, weights)),
  );
}

type EdgeItems = Edge | Iterable<EdgeItems>;

/** Copies of edges as B-splines of one degree over the same knots, as surfaces through them need. */
export function makeCompatible(...edges: EdgeItems[]): Edge[] {
  const what = 'makeCompatible';
  const items = flattened(edges);
  for (const item of items) {
    if (item instanceof Edge) continue;
    const hint = item instanceof Wire ? ' (pass wire.edges())' : '';
    throw new TypeError(`${what} takes edges, not a ${_typeName(item)}${hint}`);
  }
  if (items.length < 2)
    throw new RangeError(`${what} needs two or more edges, got ${items.length}`);
  const curves: CurveId[] = [];
  try {
    for (const edge of items as Edge[]) curves.push(splineCopy(edge));
    kernelCall(what, () => k.make_curves_compatible(curves));
  } catch (error) {
    for (const curve of curves) ext.delete_curve(curve);
    throw error;
  }
  return curves.map((curve) => Edge._fromCurve(curve));
}

function flattened(value: unknown): unknown[] {
  if (value instanceof Shape || typeof value === 'string') return [value];
  return _isIterable(value) ? Array.from(value).flatMap(flattened) : [value];
}

function splineCopy(edge: Edge): CurveId {
  const copy = edge._copyCurve();
  if (ext.curve_kind(copy) === 'bspline') return copy;
  return _freed([copy], () => {
    const { poles, knots, degree, weights } = ext.curve_data(copy, true);
    return kernelCall('makeCompatible', () => _canonicalCurve(poles, knots, degree, weights));
  });
}
