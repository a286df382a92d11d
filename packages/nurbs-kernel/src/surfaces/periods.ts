/*
 * Tells the period of each parameter from the kind of surface: a full turn around an axis, the
 * curve's own period where a curve is swept, the knots for splines, and the basis for offsets. The
 * range in use plays no part, so half a cylinder still has a period of 2π along u.
 */
import type { Curve } from '../curves/data.ts';
import type { Surface } from './data.ts';

const TURN = 2 * Math.PI;

/** After how much of u and of v the surface comes back to where it was; null where it doesn't. */
export function periodsOf(surface: Surface): readonly [u: number | null, v: number | null] {
  switch (surface.kind) {
    case 'plane':
      return [null, null];
    case 'cylinder':
    case 'cone':
    case 'sphere':
      return [TURN, null];
    case 'torus':
      return [TURN, TURN];
    case 'extrusion':
      return [periodOf(surface.curve), null];
    case 'revolution':
      return [TURN, periodOf(surface.curve)];
    case 'bspline': {
      const { knotsU, knotsV, degreeU, degreeV, periodicU, periodicV } = surface;
      return [
        periodicU ? rangeOf(knotsU, degreeU) : null,
        periodicV ? rangeOf(knotsV, degreeV) : null,
      ];
    }
    case 'offset':
      return periodsOf(surface.basis);
  }
}

function periodOf(curve: Curve): number | null {
  if (curve.kind === 'circle' || curve.kind === 'ellipse') return TURN;
  return curve.kind === 'bspline' && curve.periodic ? rangeOf(curve.knots, curve.degree) : null;
}

/**
 * With degree 2 and knots 0 to 7 in steps of 1, this is 5 - 2 = 3.
 */
const rangeOf = (knots: readonly number[], degree: number) =>
  knots.at(-degree - 1)! - knots[degree]!;
