import { kernelCall } from '../kernel/calls.ts';
import { _canonicalCurve } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';

/**
 * A piece of the parabola y = x² / (4 focalLength) around `vertex`, in the plane's coordinates, between
 * two values of x from the vertex.
 */
export function ParabolicArc(
  vertex: PointLike,
  focalLength: number,
  start: number,
  end: number,
  plane: Plane = Plane.XY,
): Edge {
  const what = 'ParabolicArc';
  _finite(what, { focalLength, start, end });
  if (focalLength === 0) throw new RangeError(`${what}: the focal length must not be zero`);
  if (start === end) throw new RangeError(`${what}: start and end must differ`);
  const height = (x0: number, x1: number) => (x0 * x1) / (4 * focalLength);
  const points = [
    [start, height(start, start)],
    [(start + end) / 2, height(start, end)], // where the tangents of both ends meet
    [end, height(end, end)],
  ];
  return _conic(aroundPoint(vertex, points), 1, plane, what);
}

/**
 * A piece of the right branch of the hyperbola x² / xRadius² − y² / yRadius² = 1 around `center`, in the
 * plane's coordinates, between two values of y from the centre.
 */
export function HyperbolicArc(
  center: PointLike,
  xRadius: number,
  yRadius: number,
  start: number,
  end: number,
  plane: Plane = Plane.XY,
): Edge {
  const what = 'HyperbolicArc';
  _finite(what, { xRadius, yRadius, start, end });
  if (!_isPositive(xRadius) || !_isPositive(yRadius)) {
    throw new RangeError(`${what}: xRadius and yRadius must be positive`);
  }
  if (start === end) throw new RangeError(`${what}: start and end must differ`);
  const [t0, t1] = [Math.asinh(start / yRadius), Math.asinh(end / yRadius)];
  const middle = (t0 + t1) / 2;
  const weight = Math.cosh((t1 - t0) / 2);
  const at = (t: number, scale = 1) => [
    (xRadius * Math.cosh(t)) / scale,
    (yRadius * Math.sinh(t)) / scale,
  ];
  return _conic(aroundPoint(center, [at(t0), at(middle, weight), at(t1)]), weight, plane, what);
}

/**
 * The conic from `start` to `end` whose tangents there point at `apex`. `rho` tells how far it reaches
 * from the chord's middle towards the apex: 0.5 is a parabola, less an ellipse, more a hyperbola.
 */
export function ConicArc(start: PointLike, apex: PointLike, end: PointLike, rho = 0.5): Edge {
  const what = 'ConicArc';
  _finite(what, { rho });
  if (!(rho > 0 && rho < 1)) {
    throw new RangeError(`${what}: rho is between 0 and 1 (0.5: a parabola), got ${rho}`);
  }
  const points = [_vec(start), _vec(apex), _vec(end)] as const;
  const [toApex, chord] = [points[1].sub(points[0]), points[2].sub(points[0])];
  const isFlat = toApex.cross(chord).length <= 1e-12 * Math.max(1, toApex.length * chord.length);
  if (isFlat || chord.length <= 1e-12) {
    throw new RangeError(`${what}: start, apex and end must not lie on one line`);
  }
  return _conic(points, rho / (1 - rho), Plane.XY, what);
}

function aroundPoint(center: PointLike, points: readonly (readonly number[])[]): Vector[] {
  const origin = _vec(center);
  return points.map((point) => origin.add(point));
}

/** The edge over three control points in the plane's coordinates, of which the middle one has a weight. */
export function _conic(
  points: readonly Vector[],
  weight: number,
  plane: Plane,
  name: string,
): Edge {
  const poles = points.map((point) => plane.fromLocal(point).toArray());
  const knots = [0, 0, 0, 1, 1, 1];
  return Edge._fromCurve(
    kernelCall(name, () => _canonicalCurve(poles, knots, 2, weight === 1 ? null : [1, weight, 1])),
  );
}
