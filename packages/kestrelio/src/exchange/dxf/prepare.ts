import type { Point } from '@zorlen/nurbs-kernel';
import { _vec } from '../../values/vector.ts';
import { type Chain, type Ends, _chains } from '../../topology/chains.ts';
import { type _Curve, endOf, isWhole, startOf } from './curve-record.ts';
import { _layered, _read } from './reader.ts';
import { _snap } from './snap.ts';
import { _text } from './text.ts';
import { _dedupe, _middle, distance } from './twins.ts';

export interface ReadDxfOptions {
  /** What the drawing is drawn in, in place of what it says itself. */
  unit?: string | null;
  /** The layers to read: all, unless given. */
  layers?: string | Iterable<string> | null;
  /** How far the ends of curves may lie apart where they meet, in millimetres. */
  tolerance?: number | null;
}

export const READ_DXF_OPTIONS = ['unit', 'layers', 'tolerance'] as const;

export type Prepared = readonly [
  curves: readonly _Curve[],
  chains: readonly Chain[],
  nodes: readonly Point[],
  ends: Ends,
  tolerance: number,
];

/** The curves of a drawing, each once, joined into chains. */
export function _prepared(data: unknown, options: ReadDxfOptions, what: string): Prepared {
  const drawing = _read(_text(data, what), options.unit, what);
  const drawn = _layered(drawing, options.layers, what);
  const tolerance = Number(options.tolerance ?? defaultTolerance(drawn));
  if (!(tolerance > 0)) throw new RangeError(`${what}: tolerance must be positive`);
  const outlines = closedPolylines(drawn, tolerance);
  const outlineOf = ({ polyline }: _Curve) =>
    polyline !== undefined && outlines.has(polyline) ? polyline : undefined;
  let curves = _dedupe(
    drawn.filter((curve) => !isSpeck(curve, tolerance)),
    tolerance,
    outlineOf,
  );
  while (true) {
    const [chains, nodes, ends] = _chains(curves.map(spanOf), tolerance, curves.map(outlineOf));
    const vanishing = vanishingIn(curves, nodes, ends, tolerance);
    if (vanishing.size === 0) return [_snap(curves, ends), chains, nodes, ends, tolerance];
    curves = curves.filter((_, at) => !vanishing.has(at));
  }
}

/** The polylines that end where they start, other than lines to and fro. */
function closedPolylines(drawn: readonly _Curve[], tolerance: number): ReadonlySet<number> {
  const closed = new Set<number>();
  for (const [polyline, curves] of Map.groupBy(drawn, (curve) => curve.polyline)) {
    if (polyline === undefined) continue;
    const isOutline = curves.length > 2 || curves.some(({ kind }) => kind === 'conic');
    const gap = distance(startOf(curves[0]!), endOf(curves.at(-1)!));
    if (isOutline && gap <= tolerance) closed.add(polyline);
  }
  return closed;
}

/** Curves that nothing is left of when both their ends come to one place. */
function vanishingIn(
  curves: readonly _Curve[],
  nodes: readonly Point[],
  ends: Ends,
  tolerance: number,
): Set<number> {
  const vanishing = new Set<number>();
  for (const [node, here] of ends) {
    const met = new Set<number>();
    for (const [at] of here) {
      const isLoop = met.has(at) && distance(_middle(curves[at]!), nodes[node]!) > 2 * tolerance;
      if (met.has(at) && !isLoop) vanishing.add(at);
      met.add(at);
    }
  }
  return vanishing;
}

const spanOf = (curve: _Curve) =>
  isWhole(curve) ? null : ([startOf(curve), endOf(curve)] as const);

/** Whether the ends of what a curve runs between would meet without it. */
function isSpeck(curve: _Curve, tolerance: number): boolean {
  switch (curve.kind) {
    case 'line':
      return distance(...curve.data) <= tolerance;
    case 'conic': {
      const [, first, second, t0, t1] = curve.data;
      const [u, v] = [_vec(first), _vec(second)];
      const size = Math.max(u.length, v.length);
      const isFlat = u.cross(v).length <= 1e-12 * size * size; // by a block without width or height
      return isFlat || size * (t1 - t0) <= tolerance;
    }
    case 'spline': {
      const [first, ...others] = curve.data[2];
      return others.every((pole) => distance(first!, pole) <= tolerance / 2);
    }
  }
}

/**
 * A ten-thousandth of the drawing's size, as drawings that were traced by hand need it, but small beside its curves. A few
 * specks among them don't count.
 */
function defaultTolerance(curves: readonly _Curve[]): number {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  const chords: number[] = [];
  for (const curve of curves) {
    const ends = [startOf(curve), endOf(curve)] as const;
    for (const point of ends) {
      for (const axis of [0, 1, 2]) {
        low[axis] = Math.min(low[axis]!, point[axis]!);
        high[axis] = Math.max(high[axis]!, point[axis]!);
      }
    }
    if (!isWhole(curve)) chords.push(distance(...ends));
  }
  const size = Math.max(1, Math.hypot(...high.map((value, axis) => value - low[axis]!)));
  const lengths = chords.filter((chord) => chord > 1e-6 * size).toSorted((a, b) => a - b);
  const short = lengths[Math.floor(lengths.length / 20)] ?? Infinity;
  return Math.max(Math.min(1e-4 * size, short / 4), 1e-9 * size);
}
