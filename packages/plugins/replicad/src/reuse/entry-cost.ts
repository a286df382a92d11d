import type { AnyShape } from 'replicad';
import type { ReplicadLibrary } from '../library/replicad-library.ts';
import { countSubshapes } from '../library/subshapes.ts';

const BASE = 512;
const PER_EDGE = 512;
/** A solid of its own takes up to 8 KB for each face, but one that was cut once more shares nearly all of them. */
const PER_FACE = 1024;

/** Estimates how many bytes a result holds. */
export function createEntryCost(library: ReplicadLibrary): (value: unknown) => number {
  const { CompoundSketch, Shape, Sketch, Sketches } = library;

  function costOfShape(shape: AnyShape): number {
    const faces = countSubshapes(library, shape, 'faces');
    if (faces > 0) return BASE + faces * PER_FACE;
    return BASE + countSubshapes(library, shape, 'edges') * PER_EDGE;
  }

  return function cost(value: unknown): number {
    if (Array.isArray(value)) return value.reduce<number>((sum, item) => sum + cost(item), 0);
    if (value instanceof Shape) return costOfShape(value as AnyShape);
    if (value instanceof Sketch) return costOfShape(value.wire);
    if (value instanceof CompoundSketch || value instanceof Sketches) return cost(value.sketches);
    return BASE;
  };
}
