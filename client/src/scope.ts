/** Owns what has been opened, such as connections, watches and timers, and closes it in the end. */
export class Scope {
  readonly #end = new AbortController();
  readonly #closers = new Set<() => void>();

  /** Aborts when the scope ends, for `addEventListener`, `fetch` and their like. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  get isClosed(): boolean {
    return this.signal.aborted;
  }

  /** Has this called in the end, or at once if that is over. The returned function calls it earlier. */
  own(close: () => void): () => void {
    const closeOnce = () => {
      if (this.#closers.delete(closeOnce)) close();
    };
    this.#closers.add(closeOnce);
    if (this.isClosed) closeOnce();
    return closeOnce;
  }

  /** A scope that ends with this one, or earlier. */
  open(): Scope {
    const inner = new Scope();
    inner.own(this.own(() => inner.close()));
    return inner;
  }

  /** Closes what was opened last first. */
  close(): void {
    if (this.isClosed) return;
    this.#end.abort();
    for (const close of Array.from(this.#closers).toReversed()) {
      try {
        close();
      } catch (error) {
        reportError(error); // the others must be closed all the same
      }
    }
  }
}
