/*
 * Reads the boundaries of IGES faces as runs in space. `_boundary` and `_onSurface` collect pieces
 * through `segments`, split them with `_smoothPieces` and pair each with a direction flag. Where a
 * boundary is given only in u and v, its pieces are lifted onto the B-spline surface by the
 * kernel, as lines along u or v or as splines. The small helpers and `_at` respect the flag, so
 * their callers needn't look at it.
 */
import type { CurveData, Point, SurfaceData } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { NotImplementedError } from '../../kernel/errors.ts';
import { ext } from '../../kernel/module.ts';
import type { Matrix } from '../../values/matrices.ts';
import { _vec } from '../../values/vector.ts';
import { type Piece, _pointAtAngle, _sweep, bsplinePoint, segments } from './curves.ts';
import type { Value } from './file.ts';
import type { _Interp } from './interpreter.ts';
import { _smoothPieces } from './kinks.ts';
import type { SplineSurface } from './surfaces.ts';

/** A piece of a face's boundary, and whether the boundary runs along it. */
export interface Run {
  readonly piece: Piece;
  readonly forward: boolean;
}

export const _startOf = ({ piece, forward }: Run): Point => (forward ? piece.p0 : piece.p1);
export const _endOf = ({ piece, forward }: Run): Point => (forward ? piece.p1 : piece.p0);
/**
 * Flips the flag and keeps the piece, so no curve has to be reversed, and turning twice restores
 * the direction.
 */
export const _turned = ({ piece, forward }: Run): Run => ({ piece, forward: !forward });

const alongThem = (pieces: readonly Piece[]): Run[] =>
  pieces.flatMap(_smoothPieces).map((piece) => ({ piece, forward: true }));

/** The boundary that a bounded surface has. */
export function _boundary(interp: _Interp, pointer: Value | undefined, within: Matrix): Run[] {
  const entity = interp.get(pointer, 141);
  const m = interp.placed(entity, within);
  const runs: Run[] = [];
  let at = 4;
  for (let [left] = interp.ints(entity, 3, 1) as [number]; left > 0; left -= 1) {
    const [told, sense, images] = interp.ints(entity, at, 3) as [number, number, number];
    const along = alongThem(segments(interp, told, m));
    // Sense 2 runs the curve backwards, which takes both steps: the order of the pieces is
    // reversed and each piece is turned. With one of them alone the ends would not meet.
    runs.push(...(sense === 2 ? along.toReversed().map(_turned) : along));
    // Steps over the pointer, the sense and the count, and over the images, which are not read: a
    // record at 4 with 2 images is followed by one at 9.
    at += 3 + Math.max(images, 0);
  }
  return runs;
}

/** The boundary that a trimmed surface has: in space, or where the file leaves that out, in u and v. */
export function _onSurface(
  interp: _Interp,
  pointer: Value | undefined,
  within: Matrix,
  surface: SurfaceData,
): Run[] {
  const entity = interp.get(pointer);
  if (entity.type !== 142) return alongThem(segments(interp, pointer, within));
  const [flat, inSpace] = [entity.params[2], entity.params[3]];
  if (inSpace) return alongThem(segments(interp, inSpace, interp.placed(entity, within)));
  if (!flat) {
    throw new RangeError(`IGES: the curve on a surface at DE ${entity.de} has no curve`);
  }
  if (surface.kind !== 'bspline') {
    throw new NotImplementedError(
      `a boundary given in the parameters of a ${surface.kind} only (no model-space curve)`,
    );
  }
  // The identity instead of `within`, because u and v are parameters of the surface and must not
  // be moved or scaled like lengths.
  const unscaled = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  return segments(interp, flat, unscaled)
    .flatMap(_smoothPieces)
    .map((piece) => raised(surface, piece));
}

/** The piece in space that one in u and v stands for. */
function raised(surface: SplineSurface, { curve, p0, p1, t0, t1 }: Piece): Run {
  if (curve.kind === 'line') return _lineOnSurface(surface, p0, p1);
  if (curve.kind !== 'bspline') {
    throw new NotImplementedError(`a ${curve.kind} in the parameters of a surface`);
  }
  return { piece: onSurface(surface, curve, t0!, t1!), forward: true };
}

/** The piece of a surface between two places in u and v. Along u or v it is exact. */
export function _lineOnSurface(surface: SplineSurface, p0: Point, p1: Point): Run {
  // The comparison is exact: from (0.2, 0.5) to (0.8, 0.5) gives axis 0. A slanted line, or two
  // equal places, finds no axis and goes on as a spline of degree 1.
  const axis = [0, 1].find((along) => p0[1 - along] === p1[1 - along] && p0[along] !== p1[along]);
  if (axis === undefined) {
    const poles = [p0, p1];
    const flat = { kind: 'bspline', degree: 1, poles, knots: [0, 0, 1, 1], weights: null } as const;
    return { piece: onSurface(surface, flat, 0, 1), forward: true };
  }
  // The line is told upwards, so that it has the surface's own parameter.
  const direction: Point = axis === 0 ? [1, 0, 0] : [0, 1, 0];
  // From 0.8 to 0.2 the range is 0.2 to 0.8 and `forward` is false, so the run still starts at
  // `p0`.
  const [from, to] = [p0[axis]!, p1[axis]!];
  const upwards = { kind: 'line', origin: p0, direction } as const;
  return {
    piece: onSurface(surface, upwards, Math.min(from, to), Math.max(from, to)),
    forward: from < to,
  };
}

function onSurface(surface: SurfaceData, flat: CurveData, t0: number, t1: number): Piece {
  const curve = kernelCall('import IGES', () =>
    ext.curve_on_surface(surface, flat, { angle: 1, length: 1 }),
  );
  if (curve.kind !== 'bspline') {
    throw new NotImplementedError(`a ${curve.kind} on a B-spline surface`);
  }
  // The ends are computed from the new curve, so they lie on it.
  return { curve, p0: bsplinePoint(curve, t0), p1: bsplinePoint(curve, t1), t0, t1 };
}

/** The place that far along, between 0 and 1. */
export function _at(run: Run, share: number): Point {
  const { curve, p0, p1, t0, t1 } = run.piece;
  // A backward run measures from its own start: a share of 0.25 is 0.75 along the piece. The share
  // is one of angle on round curves and of parameter on splines, not of length.
  const along = run.forward ? share : 1 - share;
  if (curve.kind === 'circle' || curve.kind === 'ellipse') {
    const [from, by] = _sweep(curve, p0, p1);
    return _pointAtAngle(curve, from + along * by);
  }
  if (curve.kind === 'bspline') {
    const from = t0 ?? curve.knots[curve.degree]!;
    const to = t1 ?? curve.knots[curve.poles.length]!;
    return bsplinePoint(curve, from + along * (to - from));
  }
  return _vec(p0).add(_vec(p1).sub(p0).mul(along)).toArray();
}
