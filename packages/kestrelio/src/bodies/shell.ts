/*
 * Builds sheets, from NURBS data or from a single face. Surface data goes through nurbsSurface,
 * which checks point rows, then degrees and knots along u and v, then weights, so that bad input
 * throws a RangeError before the kernel is called. Each way ends in Shell._wrap, which takes over
 * the new kernel body. Loading the module also attaches toShell to Face.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import { _Body, type BodyAttributes } from '../topology/body.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import type { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import { _isPositive } from '../values/checks.ts';
import type { NurbsSurface } from '../values/records.ts';
import { _reprValue, _typeName } from '../values/text.ts';
import { type PointLike, _vec } from '../values/vector.ts';

/** A sheet: faces that need not enclose a volume. */
export class Shell extends _Body {
  /** A sheet over a kernel body, which it takes over. */
  static _wrap(body: BrepId | BrepHandle, attributes?: BodyAttributes): Shell {
    return new Shell(body, attributes);
  }

  /** The sheet of one NURBS surface, such as `nurbs()` of a face tells it. */
  static fromNurbs(nurbs: NurbsSurface | NurbsSurfaceData): Shell {
    // The `in` operator throws on primitives and null, so these are ruled out first. Weights may
    // be missing and are not asked for.
    const isData =
      typeof nurbs === 'object' &&
      nurbs !== null &&
      ['degrees', 'knots', 'points'].every((field) => field in nurbs);
    if (!isData) {
      throw new TypeError(
        `Shell.fromNurbs: expected a NurbsSurface or { degrees, knots, points, weights }, got ${_typeName(nurbs)}`,
      );
    }
    return nurbsSurface(nurbs.points, nurbs.knots, nurbs.degrees, nurbs.weights ?? null);
  }

  /**
   * The given attributes are spread last and so win over the name and color of this sheet.
   */
  override _like(body: BrepId | BrepHandle, attributes?: BodyAttributes): this {
    const { name, color } = this;
    return Shell._wrap(body, { name, color, ...attributes }) as this;
  }
}

export interface NurbsSurfaceData {
  /** The degrees along u and along v. */
  readonly degrees: readonly [u: number, v: number];
  /** Each knot as often as its multiplicity. */
  readonly knots: readonly [u: readonly number[], v: readonly number[]];
  /** `points[i][j]` is the control point i along u and j along v. */
  readonly points: readonly (readonly PointLike[])[];
  /**
   * Left out or null, the kernel gets null for the weights. Otherwise the rows must match those of
   * `points`, and each weight must be positive.
   */
  readonly weights?: readonly (readonly number[])[] | null;
}

/** The sheet of a NURBS surface, from its control points in rows along v. */
export function nurbsSurface(
  points: NurbsSurfaceData['points'],
  knots: NurbsSurfaceData['knots'],
  degrees: NurbsSurfaceData['degrees'],
  weights: NurbsSurfaceData['weights'] = null,
): Shell {
  // Without points this is 0, and checkKnots then refuses, since no degree from 1 up is below a
  // count of 0.
  const columns = points[0]?.length ?? 0;
  if (!points.every((row) => row.length === columns)) {
    throw new RangeError('nurbsSurface: all rows of points must be equally long');
  }
  for (const [at, name] of (['u', 'v'] as const).entries()) {
    const count = at === 0 ? points.length : columns;
    checkKnots(name, degrees[at]!, knots[at]!, count);
  }
  const isWeighted = weights !== null;
  if (isWeighted && !hasShapeOf(weights, points)) {
    throw new RangeError('nurbsSurface: there must be one positive weight for each point');
  }
  // Points and weights are flattened row by row, so point (i, j) lands at i * columns + j in both
  // lists. The checks above keep the two in step.
  const poles = points.flat().map((point) => _vec(point).toArray());
  const surface = {
    u_degree: degrees[0],
    v_degree: degrees[1],
    u_knots: knots[0],
    v_knots: knots[1],
    poles,
    weights: isWeighted ? weights.flat() : null,
  };
  return Shell._wrap(kernelCall('nurbsSurface', () => ext.create_nurbs_surface(surface)));
}

function checkKnots(name: string, degree: number, knots: readonly number[], count: number): void {
  if (!Number.isInteger(degree) || degree < 1 || degree >= count) {
    throw new RangeError(
      `nurbsSurface: the degree along ${name} must be a whole number from 1 to ${Math.max(count - 1, 1)}, for ${count} points (got ${_reprValue(degree)})`,
    );
  }
  if (knots.length !== count + degree + 1) {
    throw new RangeError(
      `nurbsSurface: ${count} points of degree ${degree} along ${name} need ${count + degree + 1} knots (got ${knots.length})`,
    );
  }
  // The first knot has no predecessor and is compared with itself. Equal neighbours pass, but
  // knots[degree] must lie below knots[count], or the surface would have no extent along this
  // direction.
  const rises = knots.every(
    (knot, at) => Number.isFinite(knot) && !(knot < (knots[at - 1] ?? knot)),
  );
  if (!rises || !(knots[degree]! < knots[count]!)) {
    throw new RangeError(`nurbsSurface: the knots along ${name} must be finite and rise`);
  }
  // In rising knots, two equal ones `degree` places apart mean degree + 1 copies. The slice leaves
  // out the first knot and the last degree + 1 as starting places, so full multiplicity at both
  // ends is allowed. For degree 2, 0 0 0 1 1 1 2 2 2 is refused for its three inner ones.
  const torn = knots.slice(1, -(degree + 1)).find((knot, at) => knot === knots[at + 1 + degree]);
  if (torn !== undefined) {
    throw new RangeError(
      `nurbsSurface: the knot ${_reprValue(torn)} along ${name} comes more than ${degree} times, which tears the surface`,
    );
  }
}

/**
 * The row counts are compared first, so points[at] exists for each row of weights.
 */
const hasShapeOf = (
  weights: readonly (readonly number[])[],
  points: NurbsSurfaceData['points'],
): boolean =>
  weights.length === points.length &&
  weights.every((row, at) => row.length === points[at]!.length && row.every(_isPositive));

declare module '../topology/face.ts' {
  interface Face {
    /** A sheet of this face alone. */
    toShell(): Shell;
  }
}

attachMethods(Face, {
  toShell() {
    void this._owner._brep; // refuses a disposed body
    return Shell._wrap(kernelCall('toShell', () => ext.copy_faces([this._f])));
  },
});
