import type { Geom2d_TrimmedCurve } from '@zorlen/opencascade';
import type { Blueprint, Curve2D, Drawing, Shape2D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/** A drawing's outlines, which the library declares as private. */
export function outlinesOf(drawing: Drawing): Shape2D {
  return (drawing as unknown as { readonly innerShape: Shape2D }).innerShape;
}

/** The library's own copies have their curves in common, and these keep what they were asked for. */
export function copyDrawing(library: ReplicadLibrary, drawing: Drawing): Drawing {
  const outlines = outlinesOf(drawing);
  return new library.Drawing(outlines && copyOutlines(library, outlines));
}

function copyOutlines<Outlines extends NonNullable<Shape2D>>(
  library: ReplicadLibrary,
  outlines: Outlines,
): Outlines {
  const Class = outlines.constructor as new (parts: readonly unknown[]) => Outlines;
  return outlines instanceof library.Blueprint
    ? new Class(outlines.curves.map(copyCurve))
    : new Class(outlines.blueprints.map((outline) => copyOutlines(library, outline)));
}

/** OpenCascade's own copy of an arc may begin a whole turn later, and what is made of it differs in its last digits. */
function copyCurve(curve: Curve2D): Curve2D {
  const copy = curve.clone();
  const { firstParameter, lastParameter } = curve;
  if (copy.firstParameter !== firstParameter) {
    (copy.wrapped as Geom2d_TrimmedCurve).SetTrim(firstParameter, lastParameter, true, false);
  }
  return copy;
}

interface HeldOutlines {
  outlines: Shape2D;
}

/**
 * Keeps a drawing as it was drawn. The library goes on working with what it hands out, so that uniting the boxes of two
 * drawings would change the first one, and so would a pen that draws on.
 */
export function protectDrawings(library: ReplicadLibrary): void {
  const { BlueprintSketcher, BoundingBox2d, Drawing, DrawingPen } = library;
  const { boundingBox, blueprint } = Object.getOwnPropertyDescriptors(Drawing.prototype);
  Object.defineProperties(Drawing.prototype, {
    // As a member of the class, it can tell when a model reaches for the outlines themselves.
    innerShape: {
      configurable: true,
      get(this: HeldOutlines) {
        return this.outlines;
      },
      set(this: HeldOutlines, drawn: Shape2D) {
        this.outlines = drawn;
      },
    },
    boundingBox: {
      configurable: true,
      get(this: Drawing) {
        const box = new BoundingBox2d();
        box.add(boundingBox.get!.call(this));
        return box;
      },
    },
    blueprint: {
      configurable: true,
      get(this: Drawing) {
        return copyOutlines(library, blueprint.get!.call(this));
      },
    },
  });

  for (const { prototype } of [DrawingPen, BlueprintSketcher]) {
    const done = prototype.done as (this: object) => Drawing | Blueprint;
    Object.assign(prototype, {
      done(this: { pendingCurves: readonly Curve2D[] }) {
        const drawn = done.call(this);
        this.pendingCurves = [...this.pendingCurves];
        return drawn;
      },
    });
  }
}
