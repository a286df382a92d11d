import type { CurveId, Point } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import {
  type Matrix,
  isRigid,
  mapDirection,
  mapPoint,
  uniformScaleOf,
} from '../values/matrices.ts';

/*
 * Standalone curves of the kernel. Whoever makes one frees it, or hands it to an edge.
 */

/** Calls `use` with curves and frees them afterwards, also when it fails. */
export function _freed<Result>(
  curves: readonly CurveId[],
  use: (curves: readonly CurveId[]) => Result,
): Result {
  try {
    return use(curves);
  } finally {
    for (const curve of curves) ext.delete_curve(curve);
  }
}

/** Moves a curve, which is the caller's no more. Returns the same curve or a new one in its place. */
export function _transformCurve(curve: CurveId, m: Matrix): CurveId {
  if (isRigid(m)) {
    kernelCall('transform', () => {
      const x = mapDirection(m, [1, 0, 0]);
      const y = mapDirection(m, [0, 1, 0]);
      k.transform(curve, k.Axis2Placement(mapPoint(m, [0, 0, 0]), x, y));
    });
    return curve;
  }
  return _freed([curve], () => _exactImage(curve, m) ?? mappedNurbs(curve, m));
}

/** A line or a circle under a matrix that keeps angles, as a new line or circle; else null. */
export function _exactImage(curve: CurveId, m: Matrix): CurveId | null {
  const scale = uniformScaleOf(m);
  const data = ext.curve_data(curve);
  if (scale === null || (data.kind !== 'line' && data.kind !== 'circle')) return null;
  const [from, to] = k.curve_parameter_range(curve);
  return kernelCall('transform', () => {
    if (data.kind === 'line') {
      const [start, end] = [from, to].map((at) => mapPoint(m, k.curve_evaluate(curve, at)));
      return k.create_line_segment(start!, end!);
    }
    // The new circle starts where the old curve does, so that its range begins at 0.
    const { origin, x_dir, y_dir } = data.placement;
    const turned = (angle: number) =>
      mapDirection(
        m,
        x_dir.map((x, at) => (x * Math.cos(angle) + y_dir[at]! * Math.sin(angle)) / scale),
      );
    const image = k.create_circle([0, 0, 0], data.radius * scale);
    const frame = k.Axis2Placement(mapPoint(m, origin), turned(from), turned(from + Math.PI / 2));
    k.transform(image, frame);
    if (to - from >= 2 * Math.PI - 1e-12) return image;
    return _freed([image], () => ext.trimmed_curve(image, 0, to - from));
  });
}

function mappedNurbs(curve: CurveId, m: Matrix): CurveId {
  const { poles, knots, degree, weights } = ext.curve_data(curve, true);
  return kernelCall('transform', () =>
    _canonicalCurve(
      poles.map((pole) => mapPoint(m, pole)),
      knots,
      degree,
      weights,
    ),
  );
}

/** A new curve from a NURBS description, with each knot as often as its multiplicity. */
export function _canonicalCurve(
  poles: readonly Point[],
  knots: readonly number[],
  degree: number,
  weights: readonly number[] | null,
): CurveId {
  const distinct: number[] = [];
  const multiplicities: number[] = [];
  for (const knot of knots) {
    const last = distinct.at(-1);
    if (last !== undefined && Math.abs(knot - last) <= 1e-14 * Math.max(1, Math.abs(knot))) {
      multiplicities[multiplicities.length - 1]! += 1;
    } else {
      distinct.push(knot);
      multiplicities.push(1);
    }
  }
  return k.create_canonical_curve(poles, distinct, multiplicities, weights, Math.trunc(degree));
}
