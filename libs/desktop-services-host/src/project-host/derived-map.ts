/** A map that is made anew from its source whenever it is read. */
export class DerivedMap<Key, Value> implements ReadonlyMap<Key, Value> {
  readonly #entries: () => Iterable<readonly [Key, Value]>;

  constructor(entries: () => Iterable<readonly [Key, Value]>) {
    this.#entries = entries;
  }

  /**
   * Reads the source anew like the rest, so a size taken earlier may not fit a later walk.
   */
  get size(): number {
    return this.#now().size;
  }

  get(key: Key): Value | undefined {
    return this.#now().get(key);
  }

  has(key: Key): boolean {
    return this.#now().has(key);
  }

  forEach(
    callback: (value: Value, key: Key, map: ReadonlyMap<Key, Value>) => void,
    thisArgument?: unknown,
  ): void {
    // The callback is handed this map, not the copy that is being walked.
    this.#now().forEach((value, key) => callback.call(thisArgument, value, key, this));
  }

  entries(): MapIterator<[Key, Value]> {
    return this.#now().entries();
  }

  keys(): MapIterator<Key> {
    return this.#now().keys();
  }

  values(): MapIterator<Value> {
    return this.#now().values();
  }

  [Symbol.iterator](): MapIterator<[Key, Value]> {
    return this.entries();
  }

  /**
   * An iterator made from this copy doesn't see later changes of the source. Where the source
   * yields a key twice, the last value wins.
   */
  #now(): Map<Key, Value> {
    return new Map(this.#entries());
  }
}
