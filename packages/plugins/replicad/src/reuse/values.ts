import type { AnyShape } from 'replicad';
import { copyDrawing } from '../library/drawing-state.ts';
import type { ReplicadLibrary } from '../library/replicad-library.ts';

/** What the library's operations give, as far as it can be copied. */
export function createValues(library: ReplicadLibrary) {
  const { CompoundSketch, Drawing, Shape, Sketch, Sketches } = library;
  const isObject = (value: unknown) => typeof value === 'object' && value !== null;
  const isGroup = (value: unknown) => value instanceof CompoundSketch || value instanceof Sketches;

  function canCopy(value: unknown): boolean {
    if (Array.isArray(value)) return value.every(canCopy);
    if (!isObject(value)) return typeof value !== 'function';
    return [Shape, Sketch, Drawing].some((Class) => value instanceof Class) || isGroup(value);
  }

  /** The copy of a shape is the same solid, with a life of its own. */
  function copy<Value>(value: Value): Value {
    if (Array.isArray(value)) return value.map(copy) as Value;
    if (value instanceof Drawing) return copyDrawing(library, value) as Value;
    if (isGroup(value)) {
      const Group = value.constructor as new (sketches: readonly unknown[]) => Value;
      return new Group(value.sketches.map(copy));
    }
    return isObject(value) ? ((value as unknown as AnyShape).clone() as Value) : value;
  }

  return { canCopy, copy };
}
