import type { Point } from '@zorlen/nurbs-kernel';
import { type Chain, type Ends, _chains } from '../../topology/chains.ts';
import { type _Curve, endOf, isWhole, startOf } from './curve-record.ts';
import { _layered, _read } from './reader.ts';
import { _snap } from './snap.ts';
import { _text } from './text.ts';
import { _dedupe, distance } from './twins.ts';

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
  const curves = _dedupe(drawn, tolerance);
  const [chains, nodes, ends] = _chains(curves.map(spanOf), tolerance);
  return [_snap(curves, ends), chains, nodes, ends, tolerance];
}

const spanOf = (curve: _Curve) =>
  isWhole(curve) ? null : ([startOf(curve), endOf(curve)] as const);

/**
 * Of a ten-thousandth of the drawing's size, as drawings that were traced by hand need it, but small enough to leave the
 * shortest curves alone.
 */
function defaultTolerance(curves: readonly _Curve[]): number {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  let shortest = Infinity;
  for (const curve of curves) {
    const ends = [startOf(curve), endOf(curve)];
    for (const point of ends) {
      for (const axis of [0, 1, 2]) {
        low[axis] = Math.min(low[axis]!, point[axis]!);
        high[axis] = Math.max(high[axis]!, point[axis]!);
      }
    }
    const chord = distance(ends[0]!, ends[1]!);
    if (!isWhole(curve) && chord > 0) shortest = Math.min(shortest, chord);
  }
  const size = Math.max(1, Math.hypot(...high.map((value, axis) => value - low[axis]!)));
  return Math.max(Math.min(1e-4 * size, shortest / 4), 1e-9 * size);
}
