import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _freed, _transformCurve } from '../topology/curves.ts';
import { Edge } from '../topology/edge.ts';
import { Pos } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _finite, _isPositive } from '../values/checks.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { Line } from './lines.ts';

const ORIGIN = [0, 0, 0] as const;

/**
 * The arc of a circle around `center`, in the plane's coordinates, from an angle over `arcSize` degrees:
 * counterclockwise, or clockwise for a negative size. 360 is the whole circle.
 */
export function CenterArc(
  center: PointLike,
  radius: number,
  startAngle: number,
  arcSize: number,
  plane: Plane = Plane.XY,
): Edge {
  if (!_isPositive(radius)) throw new RangeError('radius must be positive');
  if (!Number.isFinite(arcSize) || arcSize === 0) {
    throw new RangeError('CenterArc: arcSize must not be zero (360 is a full circle)');
  }
  _finite('CenterArc', { startAngle });
  return Edge._fromCurve(_arcCurve(center, radius, startAngle, arcSize, plane));
}

/** The kernel's curve of `CenterArc`, which belongs to the caller. */
export function _arcCurve(
  center: PointLike,
  radius: number,
  startAngle: number,
  arcSize: number,
  plane: Plane,
): CurveId {
  const span = Math.min(Math.abs(arcSize), 360);
  const arc = kernelCall('CenterArc', () => {
    const whole = k.create_circle(ORIGIN, radius);
    const first = reduced(arcSize < 0 ? startAngle + arcSize : startAngle);
    if (first !== 0) k.rotate(whole, ORIGIN, [0, 0, 1], first);
    const curve = span < 360 - 1e-9 ? stretchOf(whole, span / 360) : whole;
    if (arcSize < 0) k.reverse_curve(curve);
    return curve;
  });
  return placed(arc, center, plane);
}

/** The first part of a circle, which it frees. On a circle, the parameter goes with the angle. */
function stretchOf(circle: CurveId, share: number): CurveId {
  const [low, high] = k.curve_parameter_range(circle);
  return _freed([circle], () => ext.trimmed_curve(circle, low, low + (high - low) * share));
}

function placed(curve: CurveId, center: PointLike, plane: Plane): CurveId {
  return _transformCurve(curve, plane.location.mul(Pos(center))._m);
}

/** The angle within [0, 360). */
const reduced = (angle: number) => ((angle % 360) + 360) % 360;

/** The arc from `start` through another point to `end`. */
export function ThreePointArc(start: PointLike, through: PointLike, end: PointLike): Edge {
  const from = _vec(start);
  const u = _vec(through).sub(from);
  const v = _vec(end).sub(from);
  const across = u.cross(v);
  if (across.length < 1e-12 * Math.max(1, u.length * v.length)) {
    throw new RangeError('the three points are collinear');
  }
  const normal = across.normalized();
  const toCenter = normal
    .cross(u)
    .mul(v.dot(v))
    .add(v.cross(normal).mul(u.dot(u)))
    .div(2 * across.dot(normal));
  const plane = new Plane(from.add(toCenter), toCenter.neg(), normal);
  const { x, y } = plane.toLocal(end);
  const sweep = reduced((Math.atan2(y, x) * 180) / Math.PI);
  return CenterArc(ORIGIN, toCenter.length, 0, sweep < 1e-9 ? 360 : sweep, plane);
}

/**
 * The shorter arc of a radius between two points. It bows out to the left on the way from start to end,
 * and to the right for a negative radius.
 */
export function RadiusArc(
  start: PointLike,
  end: PointLike,
  radius: number,
  plane: Plane = Plane.XY,
): Edge {
  const [from, to] = [_vec(start), _vec(end)];
  const chord = to.sub(from);
  const half = chord.length / 2;
  const r = Math.abs(radius);
  if (!(r >= half - 1e-12)) {
    throw new RangeError(`radius ${r} is too small for points ${chord.length} apart`);
  }
  const sagitta = r - Math.sqrt(Math.max(r * r - half * half, 0));
  return SagittaArc(from, to, radius > 0 ? sagitta : -sagitta, plane);
}

/** The arc between two points that rises by `sagitta` to the left of the way from start to end. */
export function SagittaArc(
  start: PointLike,
  end: PointLike,
  sagitta: number,
  plane: Plane = Plane.XY,
): Edge {
  const [from, to] = [_vec(start), _vec(end)];
  const left = plane.zDir.cross(to.sub(from)).normalized();
  return ThreePointArc(from, from.add(to).mul(0.5).add(left.mul(sagitta)), to);
}

/** The arc from `start` to `end` that leaves along a tangent: a line where that leads straight there. */
export function TangentArc(start: PointLike, end: PointLike, tangent: PointLike): Edge {
  const [from, to] = [_vec(start), _vec(end)];
  const along = _vec(tangent).normalized();
  const chord = to.sub(from);
  const normal = along.cross(chord);
  if (normal.length < 1e-12) return Line(from, to);
  const inward = normal.normalized().cross(along);
  const radius = chord.dot(chord) / (2 * chord.dot(inward));
  const center = from.add(inward.mul(radius));
  const outward = from.add(to).mul(0.5).sub(center);
  // Of a half circle, the chord's middle is the centre.
  const reach = (outward.length < 1e-12 ? along : outward.normalized()).mul(radius);
  const [near, far] = [center.add(reach), center.sub(reach)];
  const isShorter = near.sub(from).dot(along) > 0 || far.sub(from).dot(along) <= 0;
  return ThreePointArc(from, isShorter ? near : far, to);
}

/**
 * An ellipse around `center`, in the plane's coordinates, or its arc counterclockwise between two
 * angles. The angle a belongs to the point (xRadius cos a, yRadius sin a).
 */
export function EllipticalArc(
  center: PointLike,
  xRadius: number,
  yRadius: number,
  startAngle = 0,
  endAngle = 360,
  plane: Plane = Plane.XY,
): Edge {
  _finite('EllipticalArc', { startAngle, endAngle });
  const span = reduced(endAngle - startAngle);
  const arc = kernelCall('EllipticalArc', () => {
    const whole = k.create_ellipse(ORIGIN, xRadius, yRadius);
    if (span < 1e-12 || span >= 360 - 1e-12) return whole;
    const first = reduced(startAngle);
    const start = first + span > 360 ? first - 360 : first;
    return _freed([whole], () => ext.ellipse_arc(whole, start, start + span));
  });
  return Edge._fromCurve(placed(arc, center, plane));
}

/** The line from `start` over a length in the direction of an angle in the plane. */
export function PolarLine(
  start: PointLike,
  length: number,
  angle: number,
  plane: Plane = Plane.XY,
): Edge {
  const from = _vec(start);
  const radians = (angle * Math.PI) / 180;
  const direction = new Vector(Math.cos(radians), Math.sin(radians), 0);
  return Line(from, from.add(plane.location.rotateVector(direction).mul(length)));
}
