import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Blueprint, Curve2D, Drawing } from 'replicad';
import { outlinesOf } from './drawing-state.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

/** Shorter than what the library takes for a gap. */
const trace = 1e-10;

/**
 * Rounds corners also where that leaves nothing of a side, as for a slot's ends. The library then keeps all of the side,
 * and draws a bulge.
 */
export function roundWholeSides({ Curve2D, Drawing, getOC }: ReplicadLibrary): void {
  const { splitAt } = Curve2D.prototype;
  let isAtCorners = false;

  /** At corners, a line is split also at its ends, where one of the pieces is only a trace of it. */
  function splitWithTraces(this: Curve2D, places: number[], precision?: number): Curve2D[] {
    const pieces = splitAt.call(this, places, precision);
    if (!isAtCorners || pieces.length !== 1 || this.geomType !== 'LINE') return pieces;
    const { firstParameter: first, lastParameter: last } = this;
    const { Geom2d_TrimmedCurve } = getOC() as OpenCascadeInstance;
    const pieceOf = (from: number, to: number) =>
      new Curve2D(new Geom2d_TrimmedCurve(this.innerCurve, from, to, true, true) as never);
    const isAtStart = Math.abs(places[0]! - first) < Math.abs(places[0]! - last);
    return isAtStart ? [pieceOf(first, first + trace), this] : [this, pieceOf(last - trace, last)];
  }

  Object.assign(Curve2D.prototype, { splitAt: splitWithTraces });

  const withoutTraces = (change: Drawing['fillet']) =>
    function (this: Drawing, ...rounding: Parameters<Drawing['fillet']>) {
      isAtCorners = true;
      try {
        const changed = change.apply(this, rounding);
        for (const blueprint of blueprintsIn(outlinesOf(changed))) {
          blueprint.curves = blueprint.curves.filter((curve) => !isTrace(curve));
        }
        return changed;
      } finally {
        isAtCorners = false;
      }
    };
  const { chamfer, fillet } = Drawing.prototype;
  Object.assign(Drawing.prototype, {
    chamfer: withoutTraces(chamfer),
    fillet: withoutTraces(fillet),
  });
}

const isTrace = (curve: Curve2D) =>
  curve.geomType === 'LINE' && curve.lastParameter - curve.firstParameter < 2 * trace;

function blueprintsIn(shape: unknown): Blueprint[] {
  if (!shape) return [];
  const { blueprints } = shape as { readonly blueprints?: readonly unknown[] };
  return blueprints ? blueprints.flatMap(blueprintsIn) : [shape as Blueprint];
}
