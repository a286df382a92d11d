import type { ActionDigest } from '../contracts/compute.ts';

const none: ReadonlySet<ActionDigest> = new Set();

/** Finds actions by something that several of them have in common. */
export class ActionIndex<Key> {
  readonly #actions = new Map<Key, Set<ActionDigest>>();

  /** The actions under the key, in the order in which they were added. */
  of(key: Key): ReadonlySet<ActionDigest> {
    return this.#actions.get(key) ?? none;
  }

  has(key: Key): boolean {
    return this.#actions.has(key);
  }

  add(key: Key, digest: ActionDigest): void {
    const known = this.#actions.get(key);
    if (known) known.add(digest);
    else this.#actions.set(key, new Set([digest]));
  }

  delete(key: Key, digest: ActionDigest): void {
    const known = this.#actions.get(key);
    if (known?.delete(digest) && known.size === 0) this.#actions.delete(key);
  }

  /** Takes the action out wherever it is. */
  forget(digest: ActionDigest): void {
    for (const key of this.#actions.keys()) this.delete(key, digest);
  }
}
