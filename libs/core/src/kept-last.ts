/** A map that keeps what was set last. */
export class KeptLast<Key, Value> extends Map<Key, Value> {
  readonly #most: number;

  constructor(most: number) {
    super();
    this.#most = most;
  }

  override set(key: Key, value: Value): this {
    super.delete(key); // it becomes the last
    super.set(key, value);
    if (this.size > this.#most) super.delete(this.keys().next().value!);
    return this;
  }
}

/** The same for each owner, as long as that is there. */
export function keptLastOf<Owner extends object, Key, Value>(
  most: number,
): (owner: Owner) => KeptLast<Key, Value> {
  const kept = new WeakMap<Owner, KeptLast<Key, Value>>();
  return (owner) => kept.getOrInsertComputed(owner, () => new KeptLast<Key, Value>(most));
}
