/** Lets a server end without losing a reply: new operations are refused, and those under way are waited for. */
export class OperationDrain {
  #isAccepting = true;
  #pending = 0;
  readonly #waiting = new Set<() => void>();

  run = async <Result>(operation: () => Promise<Result>): Promise<Result> => {
    this.#pending += 1;
    try {
      if (!this.#isAccepting) {
        throw new Error('The runtime filesystem is quiescing and accepts no new operations.');
      }
      return await operation();
    } finally {
      setImmediate(() => this.#settle()); // by then the reply is posted
    }
  };

  /** Refuses new operations from here on. Settles once every reply is posted. */
  async drain(): Promise<void> {
    this.#isAccepting = false;
    if (this.#pending === 0) return;
    await new Promise<void>((resolve) => this.#waiting.add(resolve));
  }

  #settle(): void {
    this.#pending -= 1;
    if (this.#pending > 0) return;
    for (const resolve of this.#waiting) resolve();
    this.#waiting.clear();
  }
}
