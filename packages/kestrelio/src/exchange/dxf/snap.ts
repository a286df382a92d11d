import type { Point } from '@zorlen/nurbs-kernel';
import type { CurveEnd, Ends } from '../../topology/chains.ts';
import { type ConicData, type _Curve, endOf, isWhole, startOf } from './curve-record.ts';

const TURN = 2 * Math.PI;

/**
 * The curves with their ends where they meet. An arc keeps its circle, so lines and splines come to its end; without
 * one, the ends meet halfway.
 */
export function _snap(curves: readonly _Curve[], ends: Ends): _Curve[] {
  const targets = curves.map((): [Point?, Point?] => []);
  for (const here of ends.values()) {
    const point = meetingPoint(curves, here);
    for (const [curve, side] of here) targets[curve]![side] = point;
  }
  return curves.map((curve, at): _Curve => {
    const [start, end] = targets[at]!;
    if (!start || !end || isWhole(curve)) return curve;
    const { layer } = curve;
    switch (curve.kind) {
      case 'line':
        return { kind: 'line', data: [start, end], layer };
      case 'conic':
        return { kind: 'conic', data: trimmedConic(curve.data, start, end), layer };
      case 'spline': {
        const [degree, knots, poles, weights] = curve.data;
        const moved = [start, ...poles.slice(1, -1), end];
        return { kind: 'spline', data: [degree, knots, moved, weights], layer };
      }
    }
  });
}

function meetingPoint(curves: readonly _Curve[], here: readonly CurveEnd[]): Point {
  const points = here.map(([curve, side]) => (side === 0 ? startOf : endOf)(curves[curve]!));
  const arc = here.findIndex(([curve]) => curves[curve]!.kind === 'conic');
  if (arc >= 0) return points[arc]!;
  const mean = (axis: number) => points.reduce((sum, point) => sum + point[axis]!, 0) / here.length;
  return [mean(0), mean(1), mean(2)];
}

/** The same conic from near one point to near another. */
function trimmedConic(data: ConicData, start: Point, end: Point): ConicData {
  const [centre, u, v, t0, t1] = data;
  const from = parameterNear(data, start, t0);
  const to = parameterNear(data, end, t1);
  return to > from ? [centre, u, v, from, to] : data;
}

/** Where the conic comes past a point, counted in the same turn as `near`. */
function parameterNear([centre, u, v]: ConicData, point: Point, near: number): number {
  const offset = point.map((part, axis) => part - centre[axis]!);
  const dot = (a: readonly number[], b: readonly number[]) =>
    a[0]! * b[0]! + a[1]! * b[1]! + a[2]! * b[2]!;
  const [uu, uv, vv] = [dot(u, u), dot(u, v), dot(v, v)];
  const [pu, pv] = [dot(offset, u), dot(offset, v)];
  const across = uu * vv - uv * uv;
  const angle = Math.atan2((pv * uu - pu * uv) / across, (pu * vv - pv * uv) / across);
  if (!Number.isFinite(angle)) return near; // flattened to a line by its block
  const turned = angle + TURN * Math.round((near - angle) / TURN);
  return Math.abs(turned - near) < 1e-15 * Math.max(1, Math.abs(near)) ? near : turned;
}
