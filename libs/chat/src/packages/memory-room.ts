interface Waiting {
  readonly bytes: number;
  readonly enter: () => void;
}

/** Has tasks wait until there is room for what they keep in memory. One that needs more than there is runs alone. */
export class MemoryRoom {
  readonly #size: number;
  #used = 0;
  readonly #waiting: Waiting[] = [];

  constructor(bytes: number) {
    this.#size = bytes;
  }

  async while<Result>(wanted: number, task: () => Promise<Result>): Promise<Result> {
    const bytes = Math.min(wanted, this.#size);
    await new Promise<void>((enter) => {
      this.#waiting.push({ bytes, enter });
      this.#admit();
    });
    try {
      return await task();
    } finally {
      this.#used -= bytes;
      this.#admit();
    }
  }

  /** In order, or small tasks would keep a large one waiting for ever. */
  #admit(): void {
    while (this.#waiting[0] && this.#used + this.#waiting[0].bytes <= this.#size) {
      const { bytes, enter } = this.#waiting.shift()!;
      this.#used += bytes;
      enter();
    }
  }
}
