/*
 * Attaches curve trimming, flipping, growing and cutting by parts to sheets, and growing to single
 * faces, when the module is loaded. Curve trims and extensions go through the helpers in
 * trimming.ts, while cut and intersect share _trimmed, which applies one part after another to a
 * copy of the sheet. What the kernel returns is wrapped as a new sheet. A kernel call can succeed
 * without having done what was asked, so trim compares areas and face counts before and after, and
 * cut and intersect send their result through checkPieces; a mismatch becomes a ModelingError.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import { type BodySelection, _bodies } from '../bodies/operands.ts';
import { _held } from '../topology/body.ts';
import '../bodies/distances.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { _combine } from '../booleans/steps.ts';
import { Part } from '../bodies/part.ts';
import type { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import type { Edges } from '../topology/wire.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { type PointLike, _vec } from '../values/vector.ts';
import { Shell } from '../bodies/shell.ts';
import { type FaceContinuity, _curvesOf, _extendedFace, _trimWithCurves } from './trimming.ts';

export interface ExtendOptions {
  /** The edges past which it grows; without any, every side that can. */
  sides?: Edge | Iterable<Edge> | null;
  continuity?: FaceContinuity;
}
declareOptions<ExtendOptions>('Shell.extend', 1, ['sides', 'continuity']);
declareOptions<ExtendOptions>('Face.extend', 1, ['sides', 'continuity']);

/**
 * These declarations give the types, and the attachMethods calls below give the code, so a
 * signature has to change in both places.
 */
declare module '../bodies/shell.ts' {
  interface Shell {
    /**
     * The sheet cut along curves on it, which run from border to border or close loops: the side that a point lies on, or
     * both as faces of their own for "split".
     */
    trim(curves: Edges, keep: PointLike | 'split'): Shell;
    /** The sheet with its normals turned. */
    flipped(): Shell;
    /** A sheet of one face grown past its sides. */
    extend(distance: number, options?: ExtendOptions | null): Shell;
    /** What lies outside of parts. */
    cut(...parts: BodySelection[]): Shell;
    /** What lies inside of each of the parts. */
    intersect(...parts: BodySelection[]): Shell;
    /**
     * Takes `unknown` because selections may be nested lists, which _bodies resolves before their
     * kind is checked.
     */
    _trimmed(others: unknown, op: number, name: string): Shell;
  }
}
declare module '../topology/face.ts' {
  interface Face {
    /** The face alone, grown past its sides. */
    extend(distance: number, options?: ExtendOptions | null): Face;
  }
}

// The kernel builds a whole body, so the grown face is wrapped in a sheet first and then taken out
// of it again.
attachMethods(Face, {
  extend(distance, options) {
    _opts('Face.extend', options, arguments.length);
    const { sides = null, continuity = 'natural' } = options ?? {};
    return Shell._wrap(_extendedFace(this, distance, sides, continuity, 'extend'))
      .faces()
      .one();
  },
});

const { DIFFERENCE, INTERSECTION } = k.BooleanOp;

attachMethods(Shell, {
  trim(curves, keep) {
    const isSplit = keep === 'split';
    if (typeof keep === 'string' && !isSplit) {
      throw new RangeError(
        `trim: keep is a point on the side to keep, or "split"; got '${String(keep)}'`,
      );
    }
    // A null side tells _trimWithCurves to keep both sides; a point tells it which one to keep.
    const side = isSplit ? null : _vec(keep);
    const edges = _curvesOf(curves, 'trim');
    return scope(() => {
      const result = this._like(_trimWithCurves(this, edges, side, 'trim'));
      const [before, after] = [this.area, result.area];
      // A ten-thousandth of the sheet's area, so a 10 by 10 sheet has a slack of 0.01. The floor
      // of 1e-12 keeps the tolerance above zero for a sheet with next to no area.
      const tolerance = 1e-4 * Math.max(before, 1e-12);
      const across = 'each must run across a face from border to border, or close a loop on it';
      if (isSplit) {
        // A split has to add faces and lose no area. More faces alone would let a lost piece pass,
        // and equal area alone would let an uncut sheet pass.
        const isDivided = k.brep_face_count(result._brep) > k.brep_face_count(this._brep);
        if (isDivided && Math.abs(after - before) <= tolerance) return result;
        throw new ModelingError(`trim: the curves do not split the sheet: ${across}`);
      }
      // Tested before the area, since an empty result has also shrunk and would otherwise be
      // returned as a good trim.
      if (k.brep_face_count(result._brep) === 0) {
        throw new ModelingError(
          'trim: nothing is left; the point lies on no side the curves cut off',
        );
      }
      // Keeping the part of a 10 by 10 sheet beyond x = 2 leaves 30 of 100, well below 99.99. An
      // area that has hardly changed means that the curves separated nothing.
      if (after < before - tolerance) return result;
      throw new ModelingError(`trim: the curves do not cut the sheet in two: ${across}`);
    });
  },

  flipped() {
    // A border edge has one face, so a sheet without such an edge is closed. A sheet with no edges
    // at all is refused too, as every() holds for an empty list.
    if (this.edges().every((edge) => edge.faces().length > 1)) {
      throw new RangeError(
        'flipped: the sheet encloses a volume; its faces point out of it whichever way their surfaces run',
      );
    }
    return this._like(kernelCall('flipped', () => ext.flip_faces(this._brep)));
  },

  extend(distance, options) {
    _opts('Shell.extend', options, arguments.length);
    // An empty sheet is refused here as well, with a message that counts 0 faces.
    const [face, ...others] = this.faces();
    if (!face || others.length > 0) {
      throw new RangeError(
        `extend: the sheet has ${this.faces().length} faces; extend one of them with sheet.faces()[i].extend(...)`,
      );
    }
    const { sides = null, continuity = 'natural' } = options ?? {};
    return this._like(_extendedFace(face, distance, sides, continuity, 'extend'));
  },

  cut(...parts) {
    return this._trimmed(parts, DIFFERENCE, 'cut');
  },

  intersect(...parts) {
    return this._trimmed(parts, INTERSECTION, 'intersect');
  },

  _trimmed(others, op, name) {
    return scope(() => {
      const tools = _bodies(others, name);
      if (tools.length === 0) throw new RangeError(`${name} needs a part`);
      // All tools are checked before the sheet is copied, so a wrong one among several fails
      // before any cutting starts.
      for (const tool of tools) {
        if (!(tool instanceof Part)) {
          throw new TypeError(
            `a sheet is trimmed by parts (sheet - part, sheet & part), not by a ${_typeName(tool)}`,
          );
        }
        tool._requireValid(name);
      }
      const hint = 'the sheet may only touch the part, or lie in one of its faces';
      // The tools act in turn on the same handle. Differences add up to what is outside all of the
      // parts, and intersections to what is inside each of them.
      const held = _held(this._copyBrep(), (handle) => {
        for (const tool of tools) {
          // Nothing can be cut from or shared with an empty body, so the remaining tools are
          // skipped.
          if (k.brep_face_count(handle.brep) === 0) break;
          // Boxes that do not meet settle the result without a boolean: a difference leaves the
          // sheet as it is, and an intersection is empty.
          if (_disjoint(looseBoxOf(handle.brep), tool._looseBox())) {
            if (op === INTERSECTION) {
              // The handle gives up its old body before that is deleted, then takes an empty one,
              // which ends the loop at the next tool.
              ext.delete_brep(handle.release());
              handle.brep = ext.combine([]);
            }
          } else {
            kernelCall(name, () => _combine(handle, tool, op), hint);
          }
        }
      });
      const result = this._like(held);
      checkPieces(this, result, name);
      return result;
    });
  },
});

/**
 * Works on a bare kernel body, because the sheet is not wrapped again until the loop is done. The
 * six numbers are the low corner followed by the high one.
 */
function looseBoxOf(body: BrepId): BoundBox {
  const box = k.brep_bounding_box(body, false);
  return new BoundBox(box.slice(0, 3), box.slice(3));
}

function checkPieces(sheet: Shell, result: Shell, name: string): void {
  if (k.brep_is_manifold_solid(result._brep)) {
    throw new ModelingError(`${name}: the kernel returned a solid, not a piece of the sheet`);
  }
  const faces = result.faces();
  // An empty result is a proper answer, as when a part covers the whole sheet or an intersection
  // misses it.
  if (faces.length === 0) return;
  const tolerance = 1e-5 * Math.max(1, sheet._extent());
  // Probes one interior point of each face, which is enough to notice a face taken from the wall
  // of a part instead of the sheet.
  if (faces.some((face) => sheet.distanceTo(face.interiorPoint()) > tolerance)) {
    throw new ModelingError(`${name}: the kernel returned a face that is not on the sheet`);
  }
  // Pieces cannot add up to more than the sheet. For an area of 100 the limit is 100.0001 plus the
  // tolerance, which absorbs rounding in the two measurements.
  if (result.area > sheet.area * 1.000001 + tolerance) {
    throw new ModelingError(
      `${name}: the kernel returned more of the sheet (${_formatG(result.area)}) than there is (${_formatG(sheet.area)})`,
    );
  }
}
