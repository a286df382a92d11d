/*
 * Offsets a curve sideways and returns it as plain curve data. Lines, and circles whose axis is
 * parallel to the reference, keep their kind and are computed here. Other circles and ellipses
 * first become rational B-splines, and splines are offset by the kernel. Kernel curves exist just
 * for the length of a call: whoever makes one deletes it in a `finally`, after its data has been
 * read.
 */
import type { BSplineCurveData, CurveData, CurveId, Point } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { NotImplementedError } from '../../kernel/errors.ts';
import { ext } from '../../kernel/module.ts';
import { _canonicalCurve } from '../../topology/curves.ts';
import { BoundBox } from '../../values/box.ts';
import { _vec } from '../../values/vector.ts';

/**
 * A curve of a file with each point moved along tangent × reference. `entity` is how the file calls it, for messages;
 * `operation` names the import in failures of the kernel.
 */
export function _offsetCurve(
  basis: CurveData,
  distance: number,
  reference: Point,
  entity: number | string,
  operation = 'read STEP offset curve',
): CurveData {
  const label = typeof entity === 'number' ? `#${entity}` : entity;
  const side = _vec(reference).normalized();
  if (basis.kind === 'line') {
    const across = _vec(basis.direction).normalized().cross(side);
    // The negated test also catches NaN, which `across.length <= 1e-12` would let through.
    if (!(across.length > 1e-12)) {
      throw new RangeError(`${label}: the offset curve's reference direction runs along its line`);
    }
    // Normalized again, because a reference at 30° to the line gives a cross product of length 0.5
    // and would move the line half the distance.
    const origin = _vec(basis.origin).add(across.normalized().mul(distance)).toArray();
    return { ...basis, origin };
  }
  if (basis.kind === 'circle') {
    const along = _vec(basis.z).normalized().dot(side);
    // Tangent × axis points outwards, so a radius of 5 and a distance of 2 give 7 with the
    // reference along `z`, and 3 against it.
    const radius = basis.radius + (along > 0 ? distance : -distance);
    // A tilted reference, or a radius that would shrink to zero or below, goes on to the spline
    // path.
    if (Math.abs(Math.abs(along) - 1) <= 1e-12 && radius > 0) return { ...basis, radius };
  }
  const spline = basis.kind === 'circle' || basis.kind === 'ellipse' ? _conicNurbs(basis) : basis;
  if (spline.kind !== 'bspline') {
    throw new NotImplementedError(`an offset of a ${spline.kind} (${label})`);
  }
  const size = BoundBox.ofPoints(spline.poles).diagonal + Math.abs(distance);
  // Relative to the size: a diagonal of 99 with a distance of 1 gives 1e-7.
  const tolerance = 1e-9 * Math.max(size, 1e-9);
  return _kernelNurbs(() => {
    const whole = _canonicalCurve(spline.poles, spline.knots, spline.degree, spline.weights);
    try {
      // The new curve is deleted by `_kernelNurbs`; `whole` is deleted here, also on failure.
      return ext.offset_curve_3d(whole, distance, side.toArray(), tolerance);
    } finally {
      ext.delete_curve(whole);
    }
  }, operation);
}

/** A whole circle or ellipse, from `x` around `z`. */
export function _conicNurbs(
  conic: Extract<CurveData, { readonly kind: 'circle' | 'ellipse' }>,
): BSplineCurveData {
  const [r1, r2] = conic.kind === 'circle' ? [conic.radius, conic.radius] : [conic.r1, conic.r2];
  const x = _vec(conic.x);
  const y = _vec(conic.z).cross(x);
  // Poles of four quarter arcs. Those on the axes lie on the curve and weigh 1; the corners, where
  // the tangents meet, weigh cos 45°, which makes the arcs exact.
  const corners = [
    [1, 0],
    [1, 1],
    [0, 1],
    [-1, 1],
    [-1, 0],
    [-1, -1],
    [0, -1],
    [1, -1],
    [1, 0],
  ] as const;
  return {
    kind: 'bspline',
    degree: 2,
    poles: corners.map(([a, b]) =>
      _vec(conic.origin)
        .add(x.mul(r1 * a))
        .add(y.mul(r2 * b))
        .toArray(),
    ),
    knots: [0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4],
    weights: corners.map((_, at) => (at % 2 === 0 ? 1 : Math.SQRT1_2)),
  };
}

/** A curve that the kernel makes, as files tell it. */
export function _kernelNurbs(make: () => CurveId, operation: string): BSplineCurveData {
  const curve = kernelCall(operation, make);
  try {
    const { degree, poles, knots, weights } = ext.curve_data(curve, true);
    return { kind: 'bspline', degree, poles, knots, weights };
  } finally {
    ext.delete_curve(curve);
  }
}
