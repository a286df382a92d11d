/*
 * Adds union, difference, intersection and exclusive or to sketches. The operands are first
 * checked to be sketches of the same plane, then put into batches, and each batch is combined with
 * the result so far. A batch goes through up to three ways: a flat Boolean, the same with rebuilt
 * outlines, and at last a Boolean of thin slabs whose bottom faces give the region. The first two
 * count only if the area of their result is possible. Operands are worked on as copies, and the
 * results lie in the plane of the sketch that was called.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import { type BodySelection, _bodies, _disjointBatches } from '../bodies/operands.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { kernelCall } from '../kernel/calls.ts';
import { BrepHandle, scope } from '../kernel/handles.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { ext, k } from '../kernel/module.ts';
import { _combine } from '../booleans/steps.ts';
import { rebuiltBrep } from '../planar/bridge.ts';
import type { Plane } from '../values/plane.ts';
import { _typeName } from '../values/text.ts';
import { _planarFaces } from './regions.ts';
import { Sketch } from '../bodies/sketch.ts';
import './solids.ts';

declare module '../bodies/sketch.ts' {
  interface Sketch {
    /** This region and others of its plane as one. */
    fuse(...others: BodySelection[]): Sketch;
    /** This region without what others cover. */
    cut(...others: BodySelection[]): Sketch;
    /** What this region has in common with each of the others. */
    intersect(...others: BodySelection[]): Sketch;
    /** What either this region or the other one covers, but not both. */
    xor(other: BodySelection): Sketch;
    /** A Boolean with sketches of the same plane; `name` is the operation's word in messages. */
    _boolean2d(other: unknown, op: number, name: string): Sketch;
    /**
     * One step of `_boolean2d`. The sketches of a batch must lie apart from each other, because
     * they are joined without a Boolean before they meet this one.
     */
    _boolean2dWith(batch: readonly Sketch[], op: number, name: string): Sketch;
    /** Whether the area of a result can be that of the operation. */
    _boolean2dPlausible(tools: readonly Sketch[], result: Sketch, op: number): boolean;
    /** The result by a Boolean of thin slabs, for outlines that flat Booleans fail on. */
    _slabBoolean(other: Sketch, op: number, name: string): Sketch;
  }
}

const { UNION, DIFFERENCE, INTERSECTION } = k.BooleanOp2D;
/**
 * The methods here pass flat operation numbers around, but `_combine` and `_runBoolean` are called
 * with those of solids, so each call translates through this map.
 */
const solidOperations = new Map<number, number>([
  [UNION, k.BooleanOp.UNION],
  [DIFFERENCE, k.BooleanOp.DIFFERENCE],
  [INTERSECTION, k.BooleanOp.INTERSECTION],
]);

attachMethods(Sketch, {
  fuse(...others) {
    return this._boolean2d(others, UNION, 'fuse');
  },

  cut(...others) {
    return this._boolean2d(others, DIFFERENCE, 'cut');
  },

  intersect(...others) {
    return this._boolean2d(others, INTERSECTION, 'intersect');
  },

  xor(other) {
    return scope(() => {
      const tools = sketchesAmong(this, other, 'xor');
      // A list is taken one by one, so a place ends up covered if an odd number of all the regions
      // cover it.
      return tools.reduce<Sketch>((sketch, tool) => {
        // Both differences need the sketch as it was before this tool. They have no area in
        // common, so their union is the exclusive or.
        const [own, foreign] = [sketch.cut(tool), tool.cut(sketch)];
        return own.fuse(foreign);
      }, this);
    });
  },

  _boolean2d(other, op, name) {
    return scope(() => {
      const tools = sketchesAmong(this, other, name);
      // Tools of one batch act as their union. That is right for fuse and cut, but an intersection
      // would then keep what any tool covers: discs at x = -5 and x = 5 would both leave their
      // part, though no place may lie in both. So each tool gets a batch of its own.
      const batches = op === INTERSECTION ? tools.map((tool) => [tool]) : _disjointBatches(tools);
      return batches.reduce<Sketch>(
        (sketch, batch) => sketch._boolean2dWith(batch, op, name),
        this,
      );
    });
  },

  _boolean2dWith(batch, op, name) {
    // With nothing to start from, a union is just the tools, turned to face this sketch's way. A
    // difference or an intersection stays empty.
    if (isEmpty(this)) {
      return op === UNION ? this._like(combined(batch.map((tool) => facing(this, tool)))._h) : this;
    }
    if (batch.some(isEmpty)) return this._like(kernelCall(name, () => ext.copy_faces([])));
    // Functions, so that the outlines are rebuilt only if the first attempt fails or gives an
    // impossible area.
    const attempts = [
      () => combineFaces(this, batch, op, name),
      // Outlines that were moved time and again are fresh after this.
      () => combineFaces(rebuilt(this), batch.map(rebuilt), op, name),
    ];
    for (const attempt of attempts) {
      try {
        const result = attempt();
        if (this._boolean2dPlausible(batch, result, op)) return result;
      } catch (error) {
        // A plain kernel error only means that the next way is tried. A crash, or an error of
        // another kind, must get out, or it would be hidden behind a later attempt.
        if (_isCrash(error) || !(error instanceof KernelError)) throw _crashOf(error);
      }
    }
    return batch.reduce<Sketch>((sketch, tool) => sketch._slabBoolean(tool, op, name), this);
  },

  // Catches a Boolean that reports success but lost or doubled a region. It can't prove a result
  // right, since it compares only areas.
  _boolean2dPlausible(tools, result, op) {
    const edges = [this, ...tools].reduce((sum, { _brep }) => sum + k.brep_edge_count(_brep), 0);
    if (edges > 64) return true; // the areas would take longer than the Boolean
    const a = this.area;
    const b = tools.reduce((sum, tool) => sum + tool.area, 0);
    const tolerance = 1e-6 * Math.max(1, a, b);
    // The bounds hold however the regions overlap. With areas of 200 and 113, a union has 200 to
    // 313, a difference 87 to 200 and an intersection 0 to 113. `b` may be a sum because the tools
    // of a batch lie apart.
    const [least, most] =
      op === UNION ? [Math.max(a, b), a + b] : op === DIFFERENCE ? [a - b, a] : [0, Math.min(a, b)];
    return result.area >= least - tolerance && result.area <= most + tolerance;
  },

  _slabBoolean(other, op, name) {
    return scope(() => {
      const { zDir } = this.plane;
      // A twentieth of the common size, so that the slab is neither a sliver nor a tower beside
      // its outline: a diagonal of 20 gives a thickness of 1.
      const thickness = Math.max(1e-3, 0.05 * this._looseBox().union(other._looseBox()).diagonal);
      // Both go along this plane's normal, even if the tool faces the other way. Otherwise the
      // slabs would lie on opposite sides of the plane and share no volume.
      const [slab, tool] = [this, other].map((sketch) =>
        sketch.extrude(thickness, { direction: zDir }),
      );
      const solid = slab!._like(slab!._runBoolean([tool!], solidOperations.get(op)!, name));
      const margin = 1e-9 * Math.max(1, thickness);
      // The region is read off the faces that lie in the sketch's plane and look away from the
      // slab. The top faces look the other way, and the walls stand at a right angle to the plane.
      const bottom = solid.faces().filter((face) => {
        if (face.geomType !== 'plane' || !(face.normalAt().dot(zDir) < 0)) return false;
        return Math.abs(this.plane.distanceTo(face.interiorPoint())) <= margin;
      });
      if (bottom.length === 0) throw new ModelingError(`${name}: the result is empty`);
      // Bottom faces look against the plane's normal, so they can't be used as they are. Copies of
      // their curves are made into new faces of this plane.
      const curves = bottom.flatMap((face) => face.wires().flatMap((wire) => wire._copyCurves()));
      return this._like(_planarFaces(curves, this.plane, name));
    });
  },
});

const isEmpty = (sketch: Sketch) => k.brep_face_count(sketch._brep) === 0;

/**
 * Returns the operands as sketches, or throws before any geometry is touched. Planes that face
 * opposite ways pass, since `facing` turns the tool later.
 */
function sketchesAmong(sketch: Sketch, other: unknown, name: string): Sketch[] {
  const bodies = bodiesAmong(other, name);
  return bodies.map((tool) => {
    if (!(tool instanceof Sketch)) {
      throw new TypeError(`cannot ${name} a ${_typeName(tool)} with a Sketch`);
    }
    // The tolerance grows with the common extent of both, because a tiny tilt of the plane moves
    // far points more. Below a size of 1 it stays at 1e-6.
    const size = Math.max(1, sketch._looseBox().union(tool._looseBox()).diagonal);
    if (!sketch.plane.isCoplanar(tool.plane, 1e-6 * size)) {
      throw new RangeError(
        `cannot ${name} sketches in different planes; place both on the same plane first`,
      );
    }
    return tool;
  });
}

function bodiesAmong(other: unknown, name: string) {
  try {
    return _bodies(other, name);
  } catch (error) {
    // Only a wrong type gets the longer message; other errors pass unchanged.
    if (!(error instanceof TypeError)) throw error;
    // The public methods gather their arguments in a list, so `cut(5)` arrives as [5]. Taking the
    // single entry out lets the message speak of a number and not of a list.
    const stranger = Array.isArray(other) && other.length === 1 ? (other[0] as unknown) : other;
    throw new TypeError(
      `cannot ${name} a ${_typeName(stranger)} with a Sketch: both sides must be sketches (or a list of sketches). Make a region from curves with makeFace(...) or new Profile(...).close()`,
      { cause: error },
    );
  }
}

function combineFaces(sketch: Sketch, tools: readonly Sketch[], op: number, name: string): Sketch {
  const hint = 'the outlines may touch only in a degenerate way; move one of the sketches a little';
  // The Boolean replaces what the handle holds, so it gets a copy and the sketch stays as it was,
  // also for the next attempt. `release` takes the result out before `using` would dispose of it;
  // after an error the copy is disposed of.
  using handle = new BrepHandle(sketch._copyBrep());
  const tool = combined(tools.map((one) => facing(sketch, one)));
  kernelCall(name, () => _combine(handle, tool, solidOperations.get(op)!), hint);
  return sketch._like(handle.release());
}

/** Sketches that lie apart from each other as one. */
function combined(sketches: readonly Sketch[]): Sketch {
  // At least one sketch is needed: the result takes the plane of the first.
  const [first] = sketches;
  return first!._like(_unionDisjoint(sketches, first!.plane, 'sketch')._h);
}

/** One sketch of all that are given. They lie in `plane` and apart from each other, so that no Boolean is needed. */
export function _unionDisjoint(sketches: readonly Sketch[], plane: Plane, name: string): Sketch {
  // A single sketch comes back itself, not as a copy.
  if (sketches.length === 1) return sketches[0]!;
  const breps = sketches.map(({ _brep }) => _brep);
  return Sketch._wrap(
    kernelCall(name, () => ext.combine(breps)),
    { plane },
  );
}

/** The tool with its faces on the same side as the sketch's. */
function facing(sketch: Sketch, tool: Sketch): Sketch {
  const { plane } = sketch;
  // The planes are known to be parallel here, so the sign alone tells whether the faces look the
  // same way.
  if (tool.plane.zDir.dot(plane.zDir) > 0) return tool;
  const curves = tool.faces().flatMap((face) => face.wires().flatMap((wire) => wire._copyCurves()));
  return Sketch._wrap(_planarFaces(curves, plane, 'sketch'), { plane });
}

/**
 * Falls back to the sketch itself where there is nothing to rebuild it from.
 */
function rebuilt(sketch: Sketch): Sketch {
  const brep: BrepId | null = rebuiltBrep(sketch);
  return brep === null ? sketch : sketch._like(brep);
}
