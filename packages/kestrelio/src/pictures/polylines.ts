import { k } from '../kernel/module.ts';
import type { Edge } from '../topology/edge.ts';

type Point = readonly number[];

/** The straight pieces between the points of polylines, six numbers each. */
export function _segments(polylines: Iterable<readonly Point[]>): Float64Array {
  const found: number[] = [];
  for (const points of polylines) {
    for (let at = 1; at < points.length; at += 1) found.push(...points[at - 1]!, ...points[at]!);
  }
  return Float64Array.from(found);
}

const PIECES = 16; // enough that none of them bends both ways
const MOST_HALVINGS = 8;

/** Points along an edge, whose connections lie within the tolerance of it. */
export function _polylineOf(edge: Edge, tolerance: number): Point[] {
  const [from, to] = edge._range();
  const curve = edge._curve();
  const pointAt = (parameter: number): Point => k.curve_evaluate(curve, parameter);
  if (edge.geomType === 'line') return [pointAt(from), pointAt(to)];
  const between = (start: number, end: number, a: Point, b: Point, halvings: number): Point[] => {
    const middle = (start + end) / 2;
    const point = pointAt(middle);
    const off = Math.hypot(...point.map((value, axis) => value - (a[axis]! + b[axis]!) / 2));
    if (off <= tolerance || halvings === 0) return [b];
    return [
      ...between(start, middle, a, point, halvings - 1),
      ...between(middle, end, point, b, halvings - 1),
    ];
  };
  const ends = Array.from({ length: PIECES + 1 }, (_, at) => from + ((to - from) * at) / PIECES);
  const points = ends.map(pointAt);
  return points.flatMap((point, at) =>
    at === 0 ? [point] : between(ends[at - 1]!, ends[at]!, points[at - 1]!, point, MOST_HALVINGS),
  );
}
