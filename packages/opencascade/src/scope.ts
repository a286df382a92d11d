/** Holds native memory until it is deleted, which must happen once: JavaScript frees none by itself. */
export interface NativeObject {
  delete(): void;
  isDeleted?(): boolean;
}

export function isNativeObject(value: unknown): value is NativeObject {
  return typeof (value as Partial<NativeObject> | null | undefined)?.delete === 'function';
}

// One shape can be in a handle, a cache and a render at once. Nobody but this module decides when it is freed:
// whoever needs an object adopts it, and releases it afterwards.

const holders = new WeakMap<NativeObject, number>();

/** Keeps the object until the caller releases it. */
export function adopt<Held extends NativeObject>(object: Held): Held {
  holders.set(object, (holders.get(object) ?? 0) + 1);
  return object;
}

/** Frees the object unless others hold it too. */
export function release(object: NativeObject): void {
  const others = (holders.get(object) ?? 1) - 1;
  if (others > 0) {
    holders.set(object, others);
    return;
  }
  holders.delete(object);
  if (object.isDeleted?.() !== true) object.delete();
}

/** Whether somebody keeps the object. */
export function isAdopted(object: NativeObject): boolean {
  return holders.has(object);
}

/** A deleted object still takes 170 bytes, and long models make and delete millions of points. */
const MIN_TIDY_COUNT = 100_000;

/** Frees what model code leaves behind: few models delete what they make. */
export class NativeScope {
  #made: NativeObject[] | undefined; // while model code runs
  #tidyAt = MIN_TIDY_COUNT;

  /** Whether the running model code has made anything so far. */
  get hasObjects(): boolean {
    return this.#made !== undefined && this.#made.length > 0;
  }

  /** Tells of an object that was made. Between the runs of models, those who make objects free them. */
  readonly note = (object: NativeObject): void => {
    if (!this.#made || this.#made.push(object) < this.#tidyAt) return;
    this.#made = this.#made.filter((made) => made.isDeleted?.() !== true);
    this.#tidyAt = Math.max(MIN_TIDY_COUNT, this.#made.length * 2);
  };

  /** Runs model code. What it made and nobody has adopted by the end is freed then. */
  async run<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#made = [];
    this.#tidyAt = MIN_TIDY_COUNT;
    try {
      return await work();
    } finally {
      const made = this.#made;
      this.#made = undefined;
      for (const object of made.toReversed()) if (!isAdopted(object)) release(object);
    }
  }
}
