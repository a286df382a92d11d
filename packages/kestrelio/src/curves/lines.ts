/*
 * Builds straight edges, and wires made of them. A polyline reads its points into vectors, adds
 * the first one again if it has to close, and makes a line for each pair of neighbours that
 * differ. The splines read their points with the same helper.
 */
import { kernelCall } from '../kernel/calls.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { type PointLike, type Vector, _vec } from '../values/vector.ts';

export interface PolylineOptions {
  /** Whether it returns to its first point. */
  close?: boolean;
}
declareOptions<PolylineOptions>('Polyline', Infinity, ['close']);

const SAME_POINT = 1e-12;

/** The straight edge between two points. */
export function Line(start: PointLike, end: PointLike): Edge {
  const [from, to] = [_vec(start), _vec(end)];
  if (from.isClose(to, SAME_POINT)) throw new RangeError('Line: start and end are the same point');
  return Edge._fromCurve(
    kernelCall('Line', () => k.create_line_segment(from.toArray(), to.toArray())),
  );
}

/** Straight edges from point to point, given one by one or as one list. */
export function Polyline(...points: (PointLike | PolylineOptions)[]): Wire;
export function Polyline(points: Iterable<PointLike>, options?: PolylineOptions): Wire;
export function Polyline(...values: unknown[]): Wire {
  const [items, options] = _withOptions<PointLike, PolylineOptions>(values as PointLike[]);
  _opts('Polyline', options);
  const corners = _pointList(items);
  if (corners.length < 2) throw new RangeError('a polyline needs at least two points');
  const [first] = corners as [Vector];
  // A last point that already lies on the first needs no closing side.
  if (options.close && !first.isClose(corners.at(-1)!)) corners.push(first);
  return scope(() => {
    const sides = corners.slice(1).flatMap((corner, index) => {
      // The slice drops the first corner, so index points at the corner before this one.
      const previous = corners[index]!;
      // Repeated points make no side, since Line would throw for them; both use the same limit.
      return previous.isClose(corner, SAME_POINT) ? [] : [Line(previous, corner)];
    });
    return Wire._raw(sides);
  });
}

/** Reads points that are given one by one, or as one list. */
export function _pointList(items: readonly (PointLike | Iterable<PointLike>)[]): Vector[] {
  const [only] = items;
  // A sole array that begins with a number is one point: [1, 2] is a point, [[1, 2], [3, 4]] a
  // list of two.
  const isList = items.length === 1 && Array.isArray(only) && typeof only[0] !== 'number';
  return Array.from((isList ? only : items) as Iterable<PointLike>, _vec);
}
