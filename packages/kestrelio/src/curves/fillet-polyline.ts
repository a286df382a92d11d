/*
 * Builds a wire of straight sides joined by tangent arcs of one radius. Repeated points are
 * dropped first, then `roundingOf` works out for each corner how much the arc takes from both
 * sides, and last the sides are shortened and laid out in order with their arcs. The roundings
 * come before the edges because a side needs the cuts at both its ends.
 */
import { scope } from '../kernel/handles.ts';
import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import type { Edge } from '../topology/edge.ts';
import { Wire } from '../topology/wire.ts';
import { _isPositive } from '../values/checks.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import type { PointLike, Vector } from '../values/vector.ts';
import { TangentArc } from './arcs.ts';
import { Line, _pointList } from './lines.ts';

export interface FilletPolylineOptions {
  /** The radius of the arcs that round the corners. */
  radius: number;
  /** Whether it returns to its first point, which is then rounded too. */
  close?: boolean;
}
declareOptions<FilletPolylineOptions>('FilletPolyline', Infinity, ['radius', 'close']);

/** Straight edges from point to point, with the corners between them rounded. */
export function FilletPolyline(...points: (PointLike | FilletPolylineOptions)[]): Wire;
export function FilletPolyline(points: Iterable<PointLike>, options: FilletPolylineOptions): Wire;
export function FilletPolyline(...values: unknown[]): Wire {
  const what = 'FilletPolyline';
  const [items, options] = _withOptions<PointLike, Partial<FilletPolylineOptions>>(
    values as PointLike[],
  );
  _opts(what, options);
  const { radius, close: isClosed = false } = options;
  if (!_isPositive(radius)) throw new RangeError(`${what}: radius must be positive`);
  const corners = withoutRepeats(_pointList(items), isClosed);
  if (corners.length < 2) throw new RangeError('a polyline needs at least two points');

  const sides = corners.map((from, at) => ({ from, to: corners[(at + 1) % corners.length]! }));
  if (!isClosed) sides.pop();
  // Entry `at` belongs to the corner at the end of side `at`; the last side of an open path gets a
  // cut of 0.
  const roundings = sides.map((side, at) => {
    const next = sides[at + 1] ?? (isClosed ? sides[0] : undefined);
    return next ? roundingOf(side, next, radius!) : { cut: 0 };
  });
  return scope(() => {
    const edges = sides.flatMap(({ from, to }, at): Edge[] => {
      // For the first side, `at(-1)` reads the last rounding: the corner at the first point when
      // closed, and a cut of 0 when open.
      const before = roundings.at(at - 1)!.cut;
      const { cut, tangent, end } = roundings[at]!;
      const way = to.sub(from);
      // A side of 10 between right angles leaves 6 at radius 2. At radius 5 nothing is left, so
      // the line is omitted and the arcs meet; radius 6 gives -2 and throws.
      const room = way.length - before - cut;
      if (room < -1e-9 * way.length) {
        throw new RangeError(
          `${what}: radius ${_formatG(radius!)} is too large for the side from ${_fmtPoint(from)} to ${_fmtPoint(to)}`,
        );
      }
      const along = way.normalized();
      const [start, stop] = [from.add(along.mul(before)), to.sub(along.mul(cut))];
      return [
        ...(room > 1e-9 * way.length ? [Line(start, stop)] : []),
        ...(tangent && end ? [TangentArc(stop, end, tangent)] : []),
      ];
    });
    return Wire._raw(edges);
  });
}

interface Side {
  readonly from: Vector;
  readonly to: Vector;
}

interface Rounding {
  /** How much of both sides the arc takes. */
  readonly cut: number;
  readonly tangent?: Vector;
  readonly end?: Vector;
}

function roundingOf(side: Side, next: Side, radius: number): Rounding {
  const tangent = side.to.sub(side.from).normalized();
  const onward = next.to.sub(next.from).normalized();
  const turn = (tangent.angleTo(onward) * Math.PI) / 180;
  if (turn < 1e-9) return { cut: 0 };
  // A right angle cuts off exactly the radius. Where the path doubles back, the tangent becomes
  // enormous, and the room check then refuses the side.
  const cut = radius * Math.tan(turn / 2);
  return { cut, tangent, end: next.from.add(onward.mul(cut)) };
}

function withoutRepeats(points: readonly Vector[], isClosed: boolean): Vector[] {
  const distinct = points.filter((point, at) => at === 0 || !point.isClose(points[at - 1]!, 1e-12));
  // The closing side would otherwise have no length, and so no direction to round from.
  if (isClosed && distinct.length > 1 && distinct[0]!.isClose(distinct.at(-1)!)) distinct.pop();
  return distinct;
}
