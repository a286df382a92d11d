/*
 * Provides OpenCascade's indexed map of shapes and the function that fills it, written on top of
 * the bindings. `MapShapes` walks a shape and adds each part, and the map numbers the parts from 1
 * in the order they first appear.
 */
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings, IndexedShapeMap, NativeExtensions } from '../instance.ts';
import { adopt, release } from '../scope.ts';
import { hashCodeOf } from './hash-code.ts';

export function createIndexedMapClass(
  oc: Bindings,
): NativeExtensions['TopTools_IndexedMapOfShape'] {
  return class TopTools_IndexedMapOfShape implements IndexedShapeMap {
    readonly #shapes: TopoDS_Shape[] = [];
    /**
     * Different shapes can share a hash, so each hash leads to a list of indices, which
     * `FindIndex` narrows down with `IsSame`.
     */
    readonly #indicesByHash = new Map<number, number[]>();

    Extent(): number {
      return this.#shapes.length;
    }

    Contains(shape: TopoDS_Shape): boolean {
      return this.FindIndex(shape) > 0;
    }

    Add(shape: TopoDS_Shape): number {
      const known = this.FindIndex(shape);
      if (known > 0) return known;
      // The copy is needed because `MapShapes` disposes of its subshape after each step. `push`
      // returns the new length, which is the index counted from 1.
      const index = this.#shapes.push(adopt(shape.Oriented(shape.Orientation()))); // a copy of its own
      const hash = hashCodeOf(oc, shape);
      this.#indicesByHash.set(hash, [...(this.#indicesByHash.get(hash) ?? []), index]);
      return index;
    }

    FindIndex(shape: TopoDS_Shape): number {
      const candidates = this.#indicesByHash.get(hashCodeOf(oc, shape)) ?? [];
      return candidates.find((index) => this.FindKey(index).IsSame(shape)) ?? 0;
    }

    FindKey(index: number): TopoDS_Shape {
      // Index 0, the answer of `FindIndex` for an unknown shape, ends in the error below.
      const shape = this.#shapes[index - 1];
      if (!shape) throw new RangeError(`The map has no shape ${index}.`);
      return shape;
    }

    delete(): void {
      this.#indicesByHash.clear();
      // `splice` empties the list while handing out its shapes, so a second call releases nothing
      // twice.
      for (const shape of this.#shapes.splice(0)) release(shape);
    }

    [Symbol.dispose](): void {
      this.delete();
    }
  };
}

export function createTopExp(oc: Bindings): NativeExtensions['TopExp'] {
  return {
    MapShapes(shape, kind, map): void {
      using explorer = new oc.TopExp_Explorer(shape, kind);
      for (; explorer.More(); explorer.Next()) {
        using subshape = explorer.Current();
        map.Add(subshape);
      }
    },
  };
}
