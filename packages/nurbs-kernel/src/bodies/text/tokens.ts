const BLANK = 32; // and whatever lies below it, such as the end of a line

/** Numbers and words between blanks, taken one after the other. */
export class Tokens {
  readonly #text: string;
  #at = 0;

  constructor(text: string) {
    this.#text = text;
  }

  word(): string {
    const text = this.#text;
    let start = this.#at;
    while (text.charCodeAt(start) <= BLANK) start += 1;
    let end = start;
    while (text.charCodeAt(end) > BLANK) end += 1;
    if (end === start) throw new Error('the text of a shape ends too early');
    this.#at = end;
    return text.slice(start, end);
  }

  /** The next word, which stays. */
  peek(): string {
    const at = this.#at;
    const word = this.word();
    this.#at = at;
    return word;
  }

  number(): number {
    return Number(this.word());
  }

  flag(): boolean {
    return this.word() !== '0';
  }

  numbers(count: number): number[] {
    return this.times(count, () => this.number());
  }

  times<Item>(count: number, read: () => Item): Item[] {
    const items: Item[] = []; // `Array.from` takes several times as long
    for (let left = count; left > 0; left -= 1) items.push(read());
    return items;
  }

  /** Passes the words up to the name of a section, and gives its count of entries. */
  section(name: string): number {
    while (this.word() !== name);
    return this.number();
  }
}
