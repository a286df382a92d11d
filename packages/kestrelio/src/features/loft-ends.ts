/*
 * Turns what a caller asks of a loft's two ends into checked values, and builds the skin with
 * them. The options are validated first, each tangent against the section at its own end, and
 * become an immutable set of ends or null. That set then fixes the degree of the surfaces and
 * passes its directions or faces to the kernel. The kernel reports by how much it missed each end,
 * and a miss beyond the tolerance becomes an error instead of a body.
 */
import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { ext } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { Shell } from '../bodies/shell.ts';
import { Face } from '../topology/face.ts';
import { ShapeList } from '../topology/shape-list.ts';
import type { Wire } from '../topology/wire.ts';
import { spread } from '../values/_linalg.ts';
import type { Axis } from '../values/axis.ts';
import { _formatG } from '../values/text.ts';
import { type PointLike, Vector, _direction, _vec } from '../values/vector.ts';
import { _sectionCurve } from './loft-sections.ts';

/** A direction, or a face that the loft continues. */
export type LoftTangent = PointLike | Axis | Face | ShapeList<Face>;

// Radians by which a skin may miss what its ends ask for.
export const _FACE_ANGLE = 5e-3; // a face is followed by splines
/**
 * About 0.006 degrees, against about 0.3 for a face.
 */
const TANGENT_ANGLE = 1e-4;

/** How a loft leaves its first section and reaches its last one. */
export class _LoftEnds {
  /**
   * With nothing asked of the ends, the degree depends on the number of sections alone.
   */
  static readonly NONE = new _LoftEnds(null, null, false);

  readonly start: Vector | Face | null;
  readonly end: Vector | Face | null;
  /** Whether the loft runs on from the last section to the first. */
  readonly closed: boolean;

  constructor(start: Vector | Face | null, end: Vector | Face | null, closed: boolean) {
    this.start = start;
    this.end = end;
    this.closed = closed;
  }

  /** The degree of the surfaces across `n` sections: high enough for all that they meet. */
  degree(n: number, ruled: boolean, smooth: boolean): number {
    if (ruled) return 1;
    // Each section, each tangent and the closing count as one condition, and a polynomial of
    // degree d meets d + 1 of them. Two sections alone give degree 1; with both tangents there are
    // 4 conditions, so degree 3 if smooth and 2 if not.
    const conditions = n + Number(this.closed) + Number(!!this.start) + Number(!!this.end);
    return Math.min(conditions - 1, smooth ? 3 : 2);
  }

  skin(
    curves: readonly CurveId[],
    counts: readonly number[],
    degree: number,
    cap: boolean,
    hint: string,
  ): Part | Shell {
    // The kernel takes a direction and a face separately for each end. An empty array means no
    // direction and null no face, so at most one of the two is set.
    const directionOf = (end: Vector | Face | null) => (end instanceof Vector ? end.toArray() : []);
    const faceOf = (end: Vector | Face | null) => (end instanceof Face ? end._f : null);
    const { start, end, closed } = this;
    const [brep, startMiss, endMiss] = kernelCall(
      'loft',
      () =>
        ext.skin(
          curves,
          counts,
          degree,
          directionOf(start),
          directionOf(end),
          closed,
          cap,
          faceOf(start),
          faceOf(end),
        ),
      hint,
    );
    const body = cap ? Part._wrap(brep) : Shell._wrap(brep);
    // The misses are in radians and can be judged only once the skin exists.
    requireMet(start, startMiss, 'leave the first section along startTangent');
    requireMet(end, endMiss, 'reach the last section along endTangent');
    return body;
  }
}

function requireMet(end: Vector | Face | null, miss: number, what: string): void {
  // A NaN miss fails this comparison too and is reported as an error. A miss of 0.01 passes
  // neither limit and reads as 0.573 degrees.
  if (miss <= (end instanceof Face ? _FACE_ANGLE : TANGENT_ANGLE)) return;
  const degrees = _formatG((miss * 180) / Math.PI, 3);
  throw new ModelingError(
    `loft: the kernel cannot ${what} (it runs ${degrees} degrees off it there); turn the tangent more across the section, or add a section`,
  );
}

/** What the options ask of the ends, or null where they ask nothing. */
export function _loftEnds(
  sections: readonly unknown[],
  startTangent: LoftTangent | null,
  endTangent: LoftTangent | null,
  closed: boolean,
  ruled: boolean,
): _LoftEnds | null {
  const hasTangent = startTangent !== null || endTangent !== null;
  if (!hasTangent && !closed) return null;
  if (closed && hasTangent) {
    throw new RangeError(
      'loft: a closed loft has no ends; startTangent and endTangent need closed false',
    );
  }
  if (closed && sections.length < 3) {
    throw new RangeError('loft: a closed loft needs three sections or more');
  }
  // An open loft gets this far only with a tangent, because the first return took the others. A
  // ruled closed loft is let through.
  if (ruled && !closed) {
    throw new RangeError(
      'loft: a ruled loft runs straight to its ends; startTangent and endTangent need ruled false',
    );
  }
  // For a closed loft both tangents are null here, so its sections are not looked at.
  return new _LoftEnds(
    readTangent(startTangent, 'startTangent', sections[0]),
    readTangent(endTangent, 'endTangent', sections.at(-1)),
    closed,
  );
}

function readTangent(
  given: LoftTangent | null,
  name: string,
  section: unknown,
): Vector | Face | null {
  if (given === null) return null;
  // Only a list of exactly one face is unwrapped; any other list is read as a direction further
  // down.
  const isOneFace = given instanceof ShapeList && given.length === 1 && given[0] instanceof Face;
  const tangent = isOneFace ? given[0]! : given;
  const curve = _sectionCurve(section);
  if (tangent instanceof Face) {
    // The section is tested at 17 places, both ends included, and the farthest one decides.
    const points = Array.from({ length: 17 }, (_, at) => curve.pointAt(at / 16));
    const offset = Math.max(...points.map((point) => tangent.distanceTo(point)));
    // The tolerance grows with the larger of section and face but never drops below 1e-6: a
    // diagonal of 200 allows 2e-4.
    const size = Math.max(1, curve.bbox().diagonal, tangent.bbox().diagonal);
    if (offset <= 1e-6 * size) return tangent;
    throw new RangeError(
      `loft: ${name} is a face the loft continues, so the section must lie on it (where the face ends); it lies ${_formatG(offset, 3)} off the face`,
    );
  }
  const direction = _direction(tangent as PointLike | Axis, `loft: ${name}`);
  const normal = _sectionNormal(curve);
  // The dot product with the normal vanishes for a direction within the section's plane. Straight
  // and non-flat sections have no normal, so they skip this test.
  if (normal && Math.abs(direction.dot(normal)) <= 1e-9) {
    throw new RangeError(`loft: ${name} lies in the plane of the section; it must run across it`);
  }
  return direction;
}

/** The normal of a flat section, or null for one that is straight or not flat. */
export function _sectionNormal(curve: Wire): Vector | null {
  const points = Array.from({ length: 33 }, (_, at) => curve.pointAt(at / 32).toArray());
  const { values, directions } = spread(points);
  // Relative to the largest spread, with a floor of 1e-9 for small sections; a largest value of 50
  // gives 5e-8.
  const least = 1e-9 * Math.max(1, values[0]!);
  // Flat means that the points spread in a second direction but not in a third. Without the second
  // they lie on a line, which fits many planes, so no single normal exists.
  return values[1]! > least && values[2]! <= least ? _vec(directions[2]) : null;
}
