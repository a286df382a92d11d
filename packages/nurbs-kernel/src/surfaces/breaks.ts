import { breaksBetween, breaksOfKnots } from '../curves/breaks.ts';
import type { Range, Surface } from './data.ts';

/** The ends of a range of u or v, and between them the knots, where the surface may bend suddenly. */
export function surfaceBreaks(surface: Surface, axis: 'u' | 'v', [from, to]: Range): number[] {
  switch (surface.kind) {
    case 'bspline':
      return axis === 'u'
        ? breaksOfKnots(surface.knotsU, surface.degreeU, surface.periodicU, from, to)
        : breaksOfKnots(surface.knotsV, surface.degreeV, surface.periodicV, from, to);
    case 'extrusion':
      return axis === 'u' ? breaksBetween(surface.curve, from, to) : [from, to];
    case 'revolution':
      return axis === 'v' ? breaksBetween(surface.curve, from, to) : [from, to];
    case 'offset':
      return surfaceBreaks(surface.basis, axis, [from, to]);
    default:
      return [from, to];
  }
}
