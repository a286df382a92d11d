import type { RuntimeEntry } from '../telemetry/entries.ts';

export const nodeHoldBounds = {
  entries: 500,
  age: 60 * 60 * 1000, // milliseconds
  /** How soon it is looked again who is signed in, and the longest that this doubles to. */
  backoffFirst: 1000,
  backoffCap: 60_000,
};

/** Entries from before it is known who is signed in. */
export class HoldQueue {
  readonly #held: { readonly heldAt: number; readonly entry: RuntimeEntry }[] = [];
  /** How many entries found no room. */
  dropped = 0;

  get size(): number {
    return this.#held.length;
  }

  hold(entry: RuntimeEntry, now: number): void {
    this.expire(now);
    if (this.#held.length >= nodeHoldBounds.entries) {
      this.#held.shift();
      this.dropped += 1;
    }
    this.#held.push({ heldAt: now, entry });
  }

  expire(now: number): void {
    const kept = this.#held.findIndex(({ heldAt }) => heldAt > now - nodeHoldBounds.age);
    if (kept !== 0) this.#held.splice(0, kept < 0 ? this.#held.length : kept);
  }

  takeAll(): RuntimeEntry[] {
    return this.#held.splice(0).map(({ entry }) => entry);
  }
}
