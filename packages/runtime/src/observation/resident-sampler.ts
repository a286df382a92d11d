import { after, every } from '@zorlen/core';

/** Milliseconds between two looks, and for how long they go on once the host has nothing to do. */
const interval = 5000;
const linger = 60_000;

/** Keeps an eye on the size of this process while it works, without keeping it alive. */
export class ResidentSampler {
  readonly #read: (() => number) | undefined;
  #latest: number | undefined;
  #stopSampling: (() => void) | undefined;
  #stopLingering: (() => void) | undefined;

  constructor(read: (() => number) | undefined = globalThis.process?.memoryUsage?.rss) {
    this.#read = read;
  }

  /** In bytes. */
  get latest(): number | undefined {
    return this.#latest;
  }

  /** An operation starts. */
  start(): void {
    this.#stopLingering?.();
    this.#stopLingering = undefined;
    if (!this.#read || this.#stopSampling) return;
    const timers = [after(0, () => this.#sample()), every(interval, () => this.#sample())];
    this.#stopSampling = () => timers.forEach((stop) => stop());
  }

  /** No operation runs or waits any more. */
  idle(): void {
    if (this.#stopSampling) this.#stopLingering ??= after(linger, () => this.stop());
  }

  stop(): void {
    this.#stopLingering?.();
    this.#stopSampling?.();
    this.#stopLingering = this.#stopSampling = undefined;
  }

  #sample(): void {
    try {
      this.#latest = this.#read?.();
    } catch {
      this.#latest = undefined;
    }
  }
}
