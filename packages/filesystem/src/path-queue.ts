/** Runs the changes of one path one after another, and those of different paths side by side. */
export class PathQueue {
  /** Settles when the latest change of a path is done. Never fails. */
  readonly #latest = new Map<string, Promise<void>>();

  async run<Result>(path: string, change: () => Promise<Result>): Promise<Result> {
    const earlier = this.#latest.get(path);
    const done = Promise.withResolvers<void>();
    this.#latest.set(path, done.promise);
    await earlier;
    try {
      return await change();
    } finally {
      if (this.#latest.get(path) === done.promise) this.#latest.delete(path);
      done.resolve();
    }
  }
}
