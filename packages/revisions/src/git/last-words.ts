const LONGEST = 1024 * 1024; // bytes: a program that complains without an end would fill the memory

/** The end of what a program complains about: the reason of a failure comes last. */
export class LastWords {
  readonly #pieces: Buffer[] = [];
  #length = 0;

  add(piece: Buffer): void {
    this.#pieces.push(piece);
    this.#length += piece.length;
    while (this.#length > LONGEST && this.#pieces.length > 1) {
      this.#length -= this.#pieces.shift()!.length;
    }
  }

  bytes(): Buffer {
    return Buffer.concat(this.#pieces).subarray(-LONGEST);
  }
}
