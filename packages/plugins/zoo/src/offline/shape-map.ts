import type { OpenCascadeInstance, Shape } from './native-types.ts';

const MAX_HASH_CODE = 2 ** 31 - 1;

/**
 * Values by shape. Two handles are one key when they stand for the same part of a body, whichever way round. The map
 * keeps the handles that it was given and makes none, so it needs no deletion.
 */
export class ShapeMap<Key extends Shape, Value> {
  readonly #oc: OpenCascadeInstance;
  readonly #entriesByHash = new Map<number, { readonly shape: Key; value: Value }[]>();
  #size = 0;

  constructor(oc: OpenCascadeInstance) {
    this.#oc = oc;
  }

  get size(): number {
    return this.#size;
  }

  has(shape: Shape): boolean {
    return this.#find(shape) !== undefined;
  }

  get(shape: Shape): Value | undefined {
    return this.#find(shape)?.value;
  }

  /** The value of the shape, which is made where it has none yet. */
  getOrInsertComputed(shape: Key, compute: () => Value): Value {
    const hash = this.#hashOf(shape);
    const entries = this.#entriesByHash.getOrInsertComputed(hash, () => []);
    let entry = entries.find((known) => known.shape.IsSame(shape));
    if (!entry) {
      entry = { shape, value: compute() };
      entries.push(entry);
      this.#size += 1;
    }
    return entry.value;
  }

  #find(shape: Shape): { readonly value: Value } | undefined {
    return this.#entriesByHash.get(this.#hashOf(shape))?.find((entry) => entry.shape.IsSame(shape));
  }

  #hashOf(shape: Shape): number {
    return this.#oc.ReplicadShapeHasher.HashCode(shape, MAX_HASH_CODE);
  }
}
