import type { Prototype } from '../bodies/prototype.ts';

/** Bounds what solids cost that nobody may need again: some kilobytes each, and up to some megabytes with their mesh. */
const MAX_SOLIDS = 64;

/**
 * The solids that were made last, by what they were made from. Models are full of equal ones, and are run again after
 * each edit: what was read of such a solid, and its mesh, then serve again.
 */
export class RecentSolids {
  readonly #solids = new Map<string, Prototype>();

  /** Gives one use of the solid to the caller. */
  take(key: string, make: () => Prototype): Prototype {
    const solid = this.#solids.get(key) ?? make();
    this.#solids.delete(key);
    this.#solids.set(key, solid); // now the last one
    for (const [oldest, unused] of this.#solids) {
      if (this.#solids.size <= MAX_SOLIDS) break;
      this.#solids.delete(oldest);
      unused.release();
    }
    return solid.retain();
  }
}
