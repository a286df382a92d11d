import { concatBytes } from '@zorlen/core';

const MAX_PENDING_CHARACTERS = 1024 ** 2;

/** Collects a text that may be longer than a string can be. */
export class TextWriter {
  readonly #encoder = new TextEncoder();
  readonly #written: Uint8Array[] = [];
  #pending = '';

  write(text: string): void {
    this.#pending += text;
    if (this.#pending.length > MAX_PENDING_CHARACTERS) this.#flush();
  }

  toBytes(): Uint8Array<ArrayBuffer> {
    this.#flush();
    return concatBytes(this.#written);
  }

  #flush(): void {
    this.#written.push(this.#encoder.encode(this.#pending));
    this.#pending = '';
  }
}

/** Coordinates have single precision, of which more digits would tell nothing. A millionth of a millimetre is enough. */
export function formatCoordinate(value: number): string {
  return String(Math.round(value * 1e6) / 1e6 + 0);
}
