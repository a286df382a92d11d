/*
 * Builds edges from the curve records of a drawing. Lines and splines pass almost straight
 * through, while a conic, given as a centre and two vectors, is first tested for being a circle.
 * Circles are placed directly in the kernel; the rest are rewritten by their true axes and become
 * elliptical arcs.
 */
import type { CurveId, Point } from '@zorlen/nurbs-kernel';
import { EllipticalArc } from '../../curves/arcs.ts';
import { Line } from '../../curves/lines.ts';
import { kernelCall } from '../../kernel/calls.ts';
import { ext, k } from '../../kernel/module.ts';
import { _canonicalCurve, _freed } from '../../topology/curves.ts';
import { Edge } from '../../topology/edge.ts';
import { _degrees } from '../../values/angles.ts';
import { Plane } from '../../values/plane.ts';
import { _vec } from '../../values/vector.ts';
import { type ConicData, type _Curve, isWhole } from './curve-record.ts';

/** The edge of a curve. `what` names the operation in failures. */
export function _edge(curve: _Curve, what: string): Edge {
  switch (curve.kind) {
    case 'line':
      return Line(...curve.data);
    case 'spline': {
      const [degree, knots, poles, weights] = curve.data;
      const make = () => _canonicalCurve(poles, knots, degree, weights);
      return Edge._fromCurve(kernelCall(what, make));
    }
    case 'conic':
      return conicEdge(curve.data, isWhole(curve), what);
  }
}

function conicEdge(data: ConicData, whole: boolean, what: string): Edge {
  const [centre, first, second, t0, t1] = data;
  const [u, v] = [_vec(first), _vec(second)];
  const [uLength, vLength] = [u.length, v.length];
  const isCircle =
    Math.abs(uLength - vLength) <= 1e-12 * Math.max(uLength, vLength) &&
    Math.abs(u.dot(v)) <= 1e-12 * uLength * vLength;
  if (isCircle) return Edge._fromCurve(kernelCall(what, () => circleCurve(data, uLength, whole)));
  // Blocks that are stretched turn circles into ellipses whose axes lie elsewhere.
  let shift = Math.atan2(2 * u.dot(v), u.dot(u) - v.dot(v)) / 2;
  // Combining u and v by `shift` makes them perpendicular without moving the curve: u cos t + v
  // sin t equals major cos(t − shift) + minor sin(t − shift). With u = (1, 0) and v = (1, 1),
  // shift is about 58.3° and the lengths are 1.618 and 0.618.
  let major = u.mul(Math.cos(shift)).add(v.mul(Math.sin(shift)));
  let minor = v.mul(Math.cos(shift)).sub(u.mul(Math.sin(shift)));
  if (major.length < minor.length) {
    // Negating the old major axis leaves major × minor as it was, so the arc still runs the same
    // way round.
    [major, minor] = [minor, major.neg()];
    shift += Math.PI / 2;
  }
  const plane = new Plane(centre, major, major.cross(minor));
  const [start, end] = whole ? [0, 360] : [_degrees(t0 - shift), _degrees(t1 - shift)];
  return EllipticalArc([0, 0], major.length, minor.length, start, end, plane);
}

/** Drawings have circles by the hundred thousand, so they are placed as soon as they are made. */
function circleCurve([centre, u, v, t0, t1]: ConicData, radius: number, whole: boolean): CurveId {
  // The x axis points at the arc's start, so the trim begins at 0: t0 = π/2 and t1 = π give x = v
  // / radius and a range from 0 to π/2.
  const start = whole ? 0 : t0;
  const [cos, sin] = [Math.cos(start) / radius, Math.sin(start) / radius];
  const x: Point = [u[0] * cos + v[0] * sin, u[1] * cos + v[1] * sin, u[2] * cos + v[2] * sin];
  const y: Point = [v[0] * cos - u[0] * sin, v[1] * cos - u[1] * sin, v[2] * cos - u[2] * sin];
  const circle = k.create_circle([0, 0, 0], radius);
  k.transform(circle, k.Axis2Placement(centre, x, y));
  return whole ? circle : _freed([circle], () => ext.trimmed_curve(circle, 0, t1 - t0));
}
