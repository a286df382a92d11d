/** Numbers and words between blanks, taken one after the other. */
export class Tokens {
  readonly #tokens: readonly string[];
  #at = 0;

  constructor(text: string) {
    this.#tokens = text.trim().split(/\s+/);
  }

  word(): string {
    const word = this.#tokens[this.#at];
    if (word === undefined) throw new Error('the text of a shape ends too early');
    this.#at += 1;
    return word;
  }

  /** The next word, which stays. */
  peek(): string | undefined {
    return this.#tokens[this.#at];
  }

  number(): number {
    return Number(this.word());
  }

  flag(): boolean {
    return this.word() !== '0';
  }

  numbers(count: number): number[] {
    return Array.from({ length: count }, () => this.number());
  }

  times<Item>(count: number, read: () => Item): Item[] {
    return Array.from({ length: count }, read);
  }

  /** Passes the words up to the name of a section, and gives its count of entries. */
  section(name: string): number {
    while (this.word() !== name);
    return this.number();
  }
}
