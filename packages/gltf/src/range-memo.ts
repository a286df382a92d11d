/**
 * Remembers what was found out about a range of memory for one purpose, so that an array that several
 * primitives share is scanned and stored once. Views of equal ranges count as the same array.
 */
export class RangeMemo<Value> {
  readonly #blocks = new Map<ArrayBufferLike, Map<string, Value>>();

  get(range: ArrayBufferView, purpose: string, find: () => Value): Value {
    const known = this.#knownIn(range.buffer);
    const key = `${range.byteOffset} ${range.byteLength} ${purpose}`;
    if (!known.has(key)) known.set(key, find());
    return known.get(key) as Value;
  }

  #knownIn(block: ArrayBufferLike): Map<string, Value> {
    let known = this.#blocks.get(block);
    if (known === undefined) this.#blocks.set(block, (known = new Map()));
    return known;
  }
}
