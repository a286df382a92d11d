import type { BsplineCurve, Circle, Curve, Ellipse } from '../curves/data.ts';
import { fitCurve } from '../curves/fit.ts';
import type { Vector } from '../vectors.ts';
import { parameterAt } from './smooth-form.ts';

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
  // Splines without weights run as their sections do, also those of whole arcs (`evenFormOf`).
  if (section.kind === 'line' || !(section.kind === 'bspline' ? section : form).weights) {
    return { curve: section, onSurface: (v) => evenly(from, to, [0, v, 0], [1, v, 0]) };
  }
  const isArc = section.kind === 'circle' || section.kind === 'ellipse';
  const places = isArc ? placesOfArc(section, form) : null;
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

/** The parameter that the spline of an arc has at each angle. */
function placesOfArc(arc: Circle | Ellipse, form: BsplineCurve): BsplineCurve | null {
  const { from, to } = arc;
  const placeAt = (angle: number): Vector => {
    const guess = (angle - from) / (to - from);
    return [parameterAt(form, arc, angle, guess), 0, 0];
  };
  return fitCurve(placeAt, [from, to], 1e-11, 4);
}
