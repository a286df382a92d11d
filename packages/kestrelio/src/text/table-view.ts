import { FontError } from './font-error.ts';

/** The big-endian numbers of a font's table. Fonts that are cut short are told as such. */
export class TableView {
  readonly bytes: Uint8Array;
  readonly #view: DataView;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
    this.#view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  get length(): number {
    return this.bytes.length;
  }

  u8(at: number): number {
    this.#require(at, 1);
    return this.bytes[at]!;
  }

  u16(at: number): number {
    this.#require(at, 2);
    return this.#view.getUint16(at);
  }

  i16(at: number): number {
    this.#require(at, 2);
    return this.#view.getInt16(at);
  }

  u32(at: number): number {
    this.#require(at, 4);
    return this.#view.getUint32(at);
  }

  i32(at: number): number {
    return this.u32(at) | 0;
  }

  /** The four characters of a tag. */
  tag(at: number): string {
    return String.fromCharCode(...this.slice(at, at + 4));
  }

  /** The bytes of a range, over the same memory. */
  slice(from: number, to: number): Uint8Array {
    this.#require(from, to - from);
    return this.bytes.subarray(from, to);
  }

  #require(at: number, count: number): void {
    if (at < 0 || count < 0 || at + count > this.bytes.length) {
      throw new FontError('a damaged font: a table ends early');
    }
  }
}
