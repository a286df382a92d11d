import { isAdopted, type NativeObject, type OpenCascadeInstance } from '@zorlen/opencascade';

/** Everything of OpenCascade that one engine still needs. */
export type NativeRoots = () => Iterable<NativeObject>;

/** So many small objects take 10 MB, and freeing them takes a few milliseconds. */
const MIN_SWEEP_COUNT = 50_000;

/**
 * Frees what commands leave behind. A command makes thousands of points, lists and subshapes, of which the scene
 * keeps a few; so between commands, whatever no scene holds is freed.
 */
export class NativeHeap {
  readonly #roots = new Set<NativeRoots>();
  #made: NativeObject[] = [];
  #sweepAt = MIN_SWEEP_COUNT;

  /** Tells of an object that was made. */
  readonly note = (object: NativeObject): void => {
    this.#made.push(object);
  };

  /** How many objects were made and not freed yet. */
  get size(): number {
    return this.#made.length;
  }

  /** Keeps what the roots name until the answer is called. */
  addRoots(roots: NativeRoots): () => void {
    this.#roots.add(roots);
    return () => this.#roots.delete(roots);
  }

  /** Must not be called while a command runs. */
  sweepIfFull(): void {
    if (this.#made.length >= this.#sweepAt) this.sweep();
  }

  sweep(): void {
    const kept = new Set<NativeObject>();
    for (const roots of this.#roots) for (const object of roots()) kept.add(object);
    const isKept = (object: NativeObject) => kept.has(object) || isAdopted(object);
    const made = this.#made;
    this.#made = made.filter(isKept);
    for (const object of made) {
      if (!isKept(object) && object.isDeleted?.() !== true) object.delete();
    }
    this.#sweepAt = Math.max(MIN_SWEEP_COUNT, this.#made.length * 2);
  }
}

/** OpenCascade for offline engines, which may have it in common. */
export interface OfflineOcct {
  readonly oc: OpenCascadeInstance;
  readonly heap: NativeHeap;
}
