/*
 * Makes solids and parallel sheets out of a sheet by offsetting it in the kernel. Both paths run
 * the kernel call through _isolated and check what comes back before handing it out: thickened
 * asks the new part for problems as a solid, and offset measures the new sheet against the old one
 * with _sheetOffsetProblem. Offsetting first tries to join loose faces, so that neighbours can be
 * extended or cut back to a common edge. Name, colour and the imported mark are carried over to
 * the result.
 */
import { _bodyBytes, _carried } from '../guard/bundle.ts';
import { _isolated } from '../guard/guard.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { BrepHandle, scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import '../booleans/booleans.ts';
import { Part } from '../bodies/part.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import { _convexities } from '../topology/convexity.ts';
import { _finite } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';
import { _sheetOffsetProblem } from './offset-check.ts';
import { Shell } from '../bodies/shell.ts';

export interface ThickenOptions {
  /** Whether half of the thickness lies on each side. */
  both?: boolean;
}
declareOptions<ThickenOptions>('Shell.thicken', 1, ['both']);

declare module '../bodies/shell.ts' {
  interface Shell {
    /** The sheet made a solid, as thick as told along its normals, or against them for a negative thickness. */
    thicken(thickness: number, options?: ThickenOptions | null): Part;
    /** A copy moved along its normals. Its faces are extended or cut back until they meet again in sharp edges. */
    offset(distance: number): Shell;
    /** The sheet with those faces joined that touch along edges of their own. */
    _joined(): Shell;
  }
}

/**
 * Used for kernel failures and for results that fail the checks afterwards, so the advice has to
 * fit both.
 */
const THICKEN_HINT =
  'the kernel cannot offset this sheet (closed grid surfaces and surfaces with a pole fail; build closed shapes with revolve, loft or extrude, or thicken less than the smallest concave radius)';
const OFFSET_HINT =
  'the kernel cannot offset this sheet by that much (beyond the radius of a concave curvature, or where faces vanish); use a smaller distance';

attachMethods(Shell, {
  thicken(thickness, options) {
    _opts('Shell.thicken', options, arguments.length);
    _finite('thicken', { thickness });
    if (thickness === 0) throw new RangeError('thicken: the thickness must not be zero');
    return scope(() => {
      if (!options?.both) return thickened(this, thickness);
      // A thickness of 2 becomes one solid of 1 along the normals and one of 1 against them. They
      // share the sheet as a common face, and fusing makes them one part.
      return thickened(this, thickness / 2).fuse(thickened(this, -thickness / 2));
    });
  },

  offset(distance) {
    if (!Number.isFinite(distance)) {
      throw new RangeError('offset: the distance must be a finite number');
    }
    // Nothing is to be moved, so a copy is returned without joining faces or calling the offset.
    if (distance === 0) return this._like(this._copyBrep());
    return scope(() => {
      const sheet = this._joined();
      // The second callback describes the same call as data: the operation, the body's bytes and
      // the distance. A change to the kernel call has to be made there too.
      const body = _isolated(
        'offset',
        () => kernelCall('offset', () => ext.offset_brep(sheet._brep, distance), OFFSET_HINT),
        () => ({
          op: 'offset_brep',
          bodies: [_bodyBytes(sheet._brep)],
          tags: [_carried(sheet._brep)],
          distance,
        }),
        OFFSET_HINT,
      );
      const { name, color } = this;
      const result = Shell._wrap(body, { name, color });
      // The wrapper is given just the name and colour, so this mark on the handle is copied
      // separately.
      result._h.imported = this._h.imported;
      // Measured against the sheet as given, not the joined one, so a fault brought in by sewing
      // would show up as well.
      const problem = _sheetOffsetProblem(this, result, distance);
      if (problem === null) return result;
      throw new ModelingError(
        `offset: the kernel could not offset the sheet by ${_formatG(distance)} (it built ${problem}); ${OFFSET_HINT}`,
      );
    });
  },

  _joined() {
    // A function, so that the edges are not searched when the sheet has fewer than two faces.
    // Without a border edge there is nothing left to sew.
    const isOpen = () => this.edges().some((edge) => edge.faces().length === 1);
    if (k.brep_face_count(this._brep) < 2 || !isOpen()) return this;
    // Relative to the size of the sheet: a diagonal of 10 gives 1e-6. Below a diagonal of 0.01 the
    // floor of 1e-9 takes over.
    const tolerance = Math.max(1e-7 * this.bbox().diagonal, 1e-9);
    // Sewing changes the body it is given, so it gets a copy, and the original can still be
    // returned if the outcome is of no use.
    const sewn = new BrepHandle(this._copyBrep());
    const [, , edges] = kernelCall('offset', () => k.stitch_into_shell(sewn.brep, tolerance));
    const joined = this._like(sewn);
    // Sewing may turn faces over, and they are to move along their own normals.
    const isTurned = () => {
      // Pairs faces by their position in the two lists, which relies on sewing to keep their
      // order.
      const before = this.faces();
      return joined.faces().some((face, at) => {
        const point = face.interiorPoint();
        return face.normalAt(point).dot(before[at]!.normalAt(point)) < 0;
      });
    };
    // With no edge joined the copy brings nothing, and with a face turned it would move the wrong
    // way, so the sheet itself is used in both cases.
    return edges === 0 || isTurned() ? this : joined;
  },
});

/**
 * Tries with `sharp` first. After a ModelingError it tries once more without, provided that the
 * edges between faces are all smooth; other errors pass straight through.
 */
function thickened(sheet: Shell, thickness: number): Part {
  const attempt = (sharp: boolean): Part => {
    const body = _isolated(
      'thicken',
      () =>
        kernelCall('thicken', () => ext.thicken_sheet(sheet._brep, thickness, sharp), THICKEN_HINT),
      () => ({
        op: 'thicken_sheet',
        bodies: [_bodyBytes(sheet._brep)],
        tags: [_carried(sheet._brep)],
        distance: thickness,
        sharp,
      }),
      THICKEN_HINT,
    );
    const { name, color } = sheet;
    const part = Part._wrap(body, { name, color });
    part._h.imported = sheet._h.imported;
    _requireSolid(part, 'thicken', THICKEN_HINT);
    const problem = part._solidProblem(null, true);
    if (problem === null) return part;
    throw new ModelingError(
      `thicken: the kernel returned a body that is ${problem}; ${THICKEN_HINT}`,
    );
  };
  try {
    return attempt(true);
  } catch (first) {
    if (!(first instanceof ModelingError)) throw first;
    const inner = sheet.edges().filter((edge) => edge.faces().length > 1);
    // At a real corner between faces the two settings could build different shapes, so the failure
    // is reported instead of a silent change of form.
    if (_convexities([...inner]).some((kind) => kind !== 'smooth')) throw first;
    try {
      return attempt(false);
    } catch (second) {
      // If both attempts fail in modelling, the first error is the one that tells about the shape
      // asked for. An error of another kind is passed on, so that it is not hidden.
      throw second instanceof ModelingError ? first : second;
    }
  }
}
