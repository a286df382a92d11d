import type { LongCall } from '../calls.ts';

/** Milliseconds between two reports at least. */
const progressInterval = 100;

/** Counts how far a call has come that reads many files, and tells its caller now and then. */
export class Progress {
  readonly #total: number;
  readonly #onProgress: LongCall['onProgress'];
  #done = 0;
  #bytes = 0;
  #reportedAt = -Infinity;

  constructor(total: number, onProgress: LongCall['onProgress']) {
    this.#total = total;
    this.#onProgress = onProgress;
  }

  finish(items: number, bytes: number): void {
    this.#done += items;
    this.#bytes += bytes;
    const now = performance.now();
    if (now - this.#reportedAt < progressInterval) return;
    this.#reportedAt = now;
    this.report();
  }

  report(): void {
    this.#onProgress?.({ done: this.#done, total: this.#total, bytes: this.#bytes });
  }
}
