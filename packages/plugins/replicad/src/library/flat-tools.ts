/*
 * Replaces cut, fuse and intersect on the prototype of 3D shapes by versions that look at their
 * arguments first. The checks for holders and further shapes run before the one for flat shapes,
 * and what passes goes on to the replaced method unchanged.
 */
import type { AnyShape, Shape3D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';
import { refuseHolders, warnOfFurtherShapes } from './shape-arguments.ts';

type Combination = (this: Shape3D, other: AnyShape, ...options: readonly unknown[]) => Shape3D;

/** Names the fault where a solid is to be combined with a drawing. OpenCascade only misses an argument. */
export function refuseFlatTools(library: ReplicadLibrary): void {
  const { _3DShape, CompoundSketch, Drawing, Sketch } = library;
  const isFlat = (other: unknown) =>
    [CompoundSketch, Drawing, Sketch].some((flat) => other instanceof flat);
  for (const verb of ['cut', 'fuse', 'intersect'] as const) {
    // Must be read before the assignment below, or the new method would call itself without end.
    const combine = _3DShape.prototype[verb] as Combination;
    Object.assign(_3DShape.prototype, {
      [verb](this: Shape3D, ...[other, ...options]: Parameters<Combination>) {
        refuseHolders(other);
        warnOfFurtherShapes(verb, options);
        if (!isFlat(other)) return combine.call(this, other, ...options);
        const way = other instanceof Drawing ? 'sketchOnPlane() and extrude()' : 'extrude()';
        throw new Error(`A solid can’t be combined with a flat shape. Make that solid by ${way}.`);
      },
    });
  }
}
