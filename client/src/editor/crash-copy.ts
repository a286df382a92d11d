import type { DiskText } from './disk-text.ts';

/** What a person has typed and the disk doesn't have yet. */
export interface UnsavedText {
  readonly text: string;
  /** What the edit began from, unless there was no file. */
  readonly base: DiskText | undefined;
  /** The digests of what may be on the disk since. */
  readonly sent?: readonly string[];
}

const PAUSE_MILLISECONDS = 500; // between two copies; whoever types longer than that has one

/** A copy of an unsaved text that outlasts the page. There is one only while it is needed. */
export class CrashCopy {
  readonly #read: () => UnsavedText | undefined;
  readonly #keep: (unsaved: UnsavedText | undefined) => Promise<void>;
  #pause: ReturnType<typeof setTimeout> | undefined;
  #isThere = false;

  constructor(
    read: () => UnsavedText | undefined,
    keep: (unsaved: UnsavedText | undefined) => Promise<void>,
  ) {
    this.#read = read;
    this.#keep = keep;
  }

  renewSoon(): void {
    this.#pause ??= setTimeout(() => void this.renew(), PAUSE_MILLISECONDS);
  }

  async renew(): Promise<void> {
    this.stop();
    const unsaved = this.#read();
    if (!unsaved) return;
    this.#isThere = true;
    await this.#keep(unsaved);
  }

  /** An old copy must not outlive a newer text on the disk: the next page would ask which one counts. */
  async renewIfThere(): Promise<void> {
    if (this.#isThere) await this.renew();
  }

  async remove(): Promise<void> {
    this.stop();
    if (!this.#isThere) return;
    this.#isThere = false;
    await this.#keep(undefined);
  }

  stop(): void {
    clearTimeout(this.#pause);
    this.#pause = undefined;
  }
}
