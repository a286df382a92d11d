import type { CurveId } from '@zorlen/nurbs-kernel';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { Face } from '../topology/face.ts';
import { _mergedLines } from '../topology/merged-lines.ts';
import { type Edges, Wire } from '../topology/wire.ts';
import type { Plane } from '../values/plane.ts';
import { Sketch } from '../bodies/sketch.ts';

/*
 * Regions that closed wires bound.
 */

declare module '../topology/face.ts' {
  interface Face {
    /** The region of a flat face. */
    toSketch(): Sketch;
  }
}
declare module '../topology/wire.ts' {
  interface Wire {
    /** The region that a flat closed wire bounds. */
    toSketch(): Sketch;
  }
}

attachMethods(Face, {
  toSketch() {
    return _fromWires([...this.wires()], this.plane);
  },
});

attachMethods(Wire, {
  toSketch() {
    return _fromWires([this]);
  },
});

/**
 * The flat region that closed wires bound. Each argument is one of them, also as edges: outlines and the
 * holes in them, in any order. It faces up, and an upright one towards +X and +Y.
 */
export function makeFace(...outlines: Edges[]): Sketch {
  if (outlines.length === 0) throw new RangeError('makeFace: nothing given; pass closed wires');
  return scope(() =>
    _fromWires(outlines.map((edges) => (edges instanceof Wire ? edges : new Wire(edges)))),
  );
}

export function _fromWires(wires: readonly Wire[], plane: Plane | null = null): Sketch {
  if (!wires.every((wire) => wire.isClosed)) {
    throw new RangeError('a sketch region needs closed wires; use wire.close()');
  }
  return scope(() => {
    const drawnOn = plane ?? facingUp(wires[0]!.plane());
    const curves = wires.flatMap((wire) => _mergedLines(wire)._copyCurves());
    const hint = 'the wire must be planar and must not cross itself';
    return Sketch._wrap(_planarFaces(curves, drawnOn, 'make face', hint), { plane: drawnOn });
  });
}

/** The faces that closed outlines bound. The curves are used up, also when it fails. */
export function _planarFaces(
  curves: readonly CurveId[],
  { zDir }: Plane,
  name: string,
  hint?: string,
): number {
  try {
    return kernelCall(name, () => k.create_planar_faces(curves, zDir.toArray()), hint);
  } catch (error) {
    for (const curve of curves) ext.delete_curve(curve);
    throw error;
  }
}

function facingUp(plane: Plane): Plane {
  const { x, y, z } = plane.zDir;
  return z < -1e-9 || (Math.abs(z) <= 1e-9 && x + y < 0) ? plane.flipped() : plane;
}

/** Refuses a sketch without faces. */
export function _requireRegion(sketch: Sketch, what: string): void {
  if (k.brep_face_count(sketch._brep) === 0)
    throw new ModelingError(`${what}: the sketch is empty`);
}
