export interface Timing {
  readonly name: string;
  readonly calls: number;
  readonly totalMs: number;
  /** The longest call. */
  readonly maxMs: number;
}

/** Times the commands of an engine. */
export interface CommandProfiler {
  timeCommand<Result>(commandType: string, run: () => Result): Result;
}

/** Tells where the time of a slow model goes, for whoever hands it to an engine as its `profiler`. */
export class TimingTable implements CommandProfiler {
  readonly #timings = new Map<string, Timing>();

  timeCommand<Result>(commandType: string, run: () => Result): Result {
    const start = performance.now();
    try {
      return run();
    } finally {
      this.record(commandType, performance.now() - start);
    }
  }

  record(name: string, milliseconds: number): void {
    const { calls, totalMs, maxMs } = this.#timings.get(name) ?? { calls: 0, totalMs: 0, maxMs: 0 };
    this.#timings.set(name, {
      name,
      calls: calls + 1,
      totalMs: totalMs + milliseconds,
      maxMs: Math.max(maxMs, milliseconds),
    });
  }

  /** The times of all commands, the greatest total first. */
  snapshot(): Timing[] {
    return Array.from(this.#timings.values(), (timing) => ({ ...timing })).toSorted(
      (a, b) => b.totalMs - a.totalMs,
    );
  }

  clear(): void {
    this.#timings.clear();
  }
}
