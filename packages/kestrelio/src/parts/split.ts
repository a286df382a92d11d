/*
 * Splits a part in two, along an endless plane or along a sheet of finite size. A plane is handled
 * by intersecting the part with a large box on the wanted side. A sheet slices the part directly,
 * once for each side, and the result counts only if both pieces are sound and their volumes add up
 * to the whole. If that fails and the sheet has a single face, the face is extended along its
 * surface and the slicing is tried once more.
 */
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Shell } from '../bodies/shell.ts';
import { _extendedFace } from '../sheets/trimming.ts';
import { Sketch } from '../bodies/sketch.ts';
import { Face } from '../topology/face.ts';
import { _asPlane } from '../topology/as-plane.ts';
import { ShapeList } from '../topology/shape-list.ts';
import type { Shape } from '../topology/shape.ts';
import type { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import '../booleans/booleans.ts';
import { _slicedBrep } from '../booleans/steps.ts';
import { Part } from '../bodies/part.ts';
import { Box } from './primitives.ts';

/** The side that a plane's normal or a sheet's normals point to is above. */
export type Side = 'above' | 'below';

declare module '../bodies/part.ts' {
  interface Part {
    /** What lies above a plane or a sheet, below it, or both: the piece above first. */
    split(tool: Plane | Location | Shape, keep?: Side): Part;
    split(tool: Plane | Location | Shape, keep: 'both'): [above: Part, below: Part];
    _splitBySheet(sheet: Shell, keep: Side | 'both'): Part | [Part, Part];
    /** What lies in front of a sheet and what lies behind it, or null where it doesn't cut the part in two. */
    _sliced(sheet: Shell): [front: Part, back: Part] | null;
  }
}

attachMethods(Part, {
  split(tool: Plane | Location | Shape, keep: Side | 'both' = 'above') {
    return scope(() => {
      const target = tool instanceof ShapeList ? (tool as ShapeList).one() : tool;
      // Only curved faces go to the sheet code. A planar face falls through to _asPlane and cuts
      // beyond its own edges.
      if (target instanceof Face && !target.isPlanar) {
        return this._splitBySheet(target.toShell(), keep);
      }
      // A Sketch would also pass as a Shell here, but it is meant to act as its plane.
      if (target instanceof Shell && !(target instanceof Sketch)) {
        return this._splitBySheet(target, keep);
      }
      const plane = _asPlane(target);
      requireSide(keep);
      this._requireValid('split');
      // With 'both', an empty half on either side throws, whereas a single side is judged alone.
      return keep === 'both'
        ? [halfOf(this, plane, 'above'), halfOf(this, plane, 'below')]
        : halfOf(this, plane, keep);
    }) as Part & [Part, Part];
  },

  _splitBySheet(sheet, keep) {
    requireSide(keep);
    if (k.brep_face_count(sheet._brep) === 0) throw new RangeError('split: the sheet is empty');
    this._requireValid('split');
    // Both pieces are made even when one is wanted, since only the pair shows whether the sheet
    // cuts through.
    const pieces = this._sliced(sheet) ?? slicedByExtension(this, sheet);
    if (!pieces) {
      throw new ModelingError(
        'split: the surface does not cut through the part (its edges end inside the part, or it misses it); make the sheet reach past the part on every side',
      );
    }
    return keep === 'both' ? pieces : pieces[keep === 'above' ? 0 : 1];
  },

  // The order is fixed: the piece in front comes first, and _splitBySheet picks by that place.
  _sliced(sheet) {
    return _orElse(null, () => {
      const pieces = [false, true].map((behind) => slice(this, sheet, behind));
      if (pieces.some((piece) => piece._solidProblem() !== null)) return null;
      const [whole, ...halves] = [this, ...pieces].map((part) => part._props());
      // The tolerance is relative and widens with the gaps reported for the part or its pieces,
      // but is at least 1e-6. For a volume of 1000 that allows 0.001 of loss.
      const slack = Math.max(1e-6, ...[whole!, ...halves].map(({ gaps }) => 10 * gaps));
      const volumes = halves.map(({ volume }) => volume);
      const lost = whole!.volume - volumes[0]! - volumes[1]!;
      const least = slack * whole!.volume;
      // Each piece must exceed the tolerance, which rules out a sheet that misses the part or only
      // touches it. The sum must match too, since a sheet ending inside could give pieces that
      // overlap or lack material.
      const isRight = Math.min(...volumes) > least && Math.abs(lost) <= least;
      return isRight ? (pieces as [Part, Part]) : null;
    });
  },
});

function requireSide(keep: unknown): void {
  if (keep === 'above' || keep === 'below' || keep === 'both') return;
  throw new RangeError('keep must be "above", "below" or "both"');
}

/** What a part has in common with a box that stands on one side of the plane and is larger than the part. */
function halfOf(part: Part, plane: Plane, side: Side): Part {
  const { center, diagonal } = part.bbox();
  // The distance to the plane's origin is never less than that to the plane, so the box covers the
  // part even when it lies far off. A cube of 10 with the plane at z = 2 gives 4 × (17.32 + 2) +
  // 1, about 78.
  const size = 4 * (diagonal + center.distanceTo(plane.origin)) + 1;
  // Moving the origin below the part's centre keeps the box centred on the part, wherever the
  // plane's own origin is.
  const base = new Plane(plane.project(center), plane.xDir, plane.zDir);
  const halfSpace = Box(size, size, size)
    .translate([0, 0, size / 2])
    .on(side === 'above' ? base : base.flipped());
  const half = part._boolean(halfSpace, k.BooleanOp.INTERSECTION, 'split');
  if (k.brep_face_count(half._brep) > 0) return half;
  throw new ModelingError(`split: nothing of the part lies ${side} the plane`);
}

function slice(part: Part, sheet: Shell, behind: boolean): Part {
  const piece = part._like(_slicedBrep(part, sheet, behind, 'split'));
  // A piece has faces from both the part and the sheet, so it counts as imported if either does.
  piece._h.imported = part._h.imported || sheet._h.imported;
  return piece;
}

/** A sheet of one face may end inside the part, and its surface go on. */
function slicedByExtension(part: Part, sheet: Shell): [Part, Part] | null {
  const [face, ...others] = sheet.faces();
  // Extending one face of several would run it across its neighbours, so such sheets are not tried
  // again.
  if (!face || others.length > 0) return null;
  // Twice both diagonals takes the surface past the part from wherever the sheet sits on it: about
  // 43 for a sheet of 3 in a cube of 10.
  const reach = 2 * (part.bbox().diagonal + sheet.bbox().diagonal);
  const grown = _orElse(null, () =>
    Shell._wrap(
      face.geomType === 'bspline'
        ? kernelCall(
            'split',
            () => ext.extended_sheet(face._f, reach),
            "the sheet's surface cannot be extended",
          )
        : _extendedFace(face, reach, null, 'natural', 'split'),
    ),
  );
  // The extended sheet has to pass the same volume tests. It goes to _sliced, which never extends,
  // so there is no further attempt.
  return grown && part._sliced(grown);
}
