import type { BsplineCurve, Curve } from '../curves/data.ts';
import { fitCurve } from '../curves/fit.ts';
import { arcNet } from '../curves/nurbs-form.ts';
import type { Vector } from '../vectors.ts';

/** An edge of a skin that lies along a section. */
export interface SectionEdge {
  readonly curve: Curve;
  /** Where it lies on the faces of its column, whose parameter along the section runs from 0 to 1. */
  onSurface(v: number): Curve;
}

/**
 * The edge keeps the section's own kind of curve, so that a circle stays one. `form` is the spline that the column's
 * surface has there.
 */
export function sectionEdge(section: Curve, form: BsplineCurve): SectionEdge {
  const { from, to } = section;
  if (section.kind === 'line' || (section.kind === 'bspline' && !section.weights)) {
    return { curve: section, onSurface: (v) => evenly(from, to, [0, v, 0], [1, v, 0]) };
  }
  const places =
    section.kind === 'circle' || section.kind === 'ellipse' ? arcPlaces(from, to) : null;
  if (!places) return { curve: form, onSurface: (v) => evenly(0, 1, [0, v, 0], [1, v, 0]) };
  return {
    curve: section,
    onSurface: (v) => ({ ...places, poles: places.poles.map(([u]): Vector => [u, v, 0]) }),
  };
}

/** A straight run over the surface while the parameter of the edge runs through its range. */
export const evenly = (from: number, to: number, start: Vector, end: Vector): BsplineCurve => ({
  kind: 'bspline',
  degree: 1,
  knots: [from, from, to, to],
  poles: [start, end],
  weights: null,
  periodic: false,
  from,
  to,
});

/** The parameter that an arc's spline has at each angle: the two agree at the spline's knots alone. */
function arcPlaces(from: number, to: number): BsplineCurve | null {
  const breaks = [...new Set(arcNet(from, to).knots)];
  const step = (to - from) / (breaks.length - 1);
  const placeAt = (angle: number): Vector => {
    const piece = Math.min(breaks.length - 2, Math.max(0, Math.floor((angle - from) / step)));
    const middle = from + (piece + 0.5) * step;
    const share = Math.tan((angle - middle) / 2) / Math.tan(step / 4);
    return [(piece + 0.5 + share / 2) / (breaks.length - 1), 0, 0];
  };
  return fitCurve(placeAt, breaks, 1e-11, 4);
}
