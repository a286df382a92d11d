import { ext } from '../kernel/module.ts';
import type { Edge } from '../topology/edge.ts';
import { type Vector, _vec } from '../values/vector.ts';

/** Centre, radius and axis: the edge runs counterclockwise about it. */
export type CircleOfEdge = readonly [center: Vector, radius: number, axis: Vector];

/** The circle that an edge follows exactly, where it is a rational B-spline of degree 2, or null. */
export function _circleOf(edge: Edge): CircleOfEdge | null {
  const curve = edge._curve();
  if (ext.curve_kind(curve) !== 'bspline') return null;
  const { degree, knots, poles, weights } = ext.curve_data(curve, true);
  if (degree !== 2 || !weights) return null;
  const inner = knots.filter((knot) => knot > knots[0]! && knot < knots.at(-1)!);
  if (
    inner.length > 0 &&
    Math.abs(inner[1]! - inner[0]!) > 1e-14 * Math.max(1, Math.abs(inner[0]!))
  )
    return null;
  if (inner.length === 1) return null;
  const samples = samplesOf(edge, knots);
  const [q0, q1, q2] = poles.slice(0, 3).map(_vec) as [Vector, Vector, Vector];
  const [a, b] = [q1.sub(q0), q2.sub(q1)];
  const across = a.cross(b);
  if (samples.length < 5 || across.length <= 1e-12 * a.length * b.length) return null;
  const axis = across.normalized();
  // The centre lies square to the outline of the poles, both at its start and two poles on.
  const inward = axis.cross(a);
  const center = q0.add(inward.mul(q2.sub(q0).dot(b) / inward.dot(b)));
  const radius = (center.distanceTo(q0) + center.distanceTo(q2)) / 2;
  const offsets = samples.map((sample) => sample.sub(center));
  const isOn = offsets.every(
    (offset) =>
      Math.abs(offset.length - radius) <= 1e-9 * radius &&
      Math.abs(offset.dot(axis)) <= 1e-9 * radius,
  );
  if (!isOn) return null;
  const turning = offsets
    .slice(1)
    .reduce((sum, offset, at) => sum + offsets[at]!.cross(offset).dot(axis), 0);
  return [center, radius, turning < 0 ? axis.neg() : axis];
}

/** Seven points in each span between knots, in the edge's direction. */
function samplesOf(edge: Edge, knots: readonly number[]): Vector[] {
  const [from, to] = edge._range();
  const breaks = [...new Set(knots)];
  const samples = breaks.slice(1).flatMap((end, at) => {
    const [low, high] = [Math.max(breaks[at]!, from), Math.min(end, to)];
    if (!(high > low)) return [];
    return Array.from({ length: 7 }, (_, i) =>
      _vec(ext.curve_evaluate(edge._curve(), low + ((high - low) * i) / 6)),
    );
  });
  return edge._rev ? samples.toReversed() : samples;
}
