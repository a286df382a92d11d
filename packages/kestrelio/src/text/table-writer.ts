/*
 * Collects big-endian numbers and bytes in a buffer that grows when full: a write first claims its
 * room through `#take`, then fills the bytes just before `length`.
 */
import { _formatG } from '../values/text.ts';

const FIRST_CAPACITY = 1024;

/** Writes the big-endian numbers of a font's table. */
export class _Writer {
  #bytes = new Uint8Array(FIRST_CAPACITY);
  #view = new DataView(this.#bytes.buffer);
  length = 0;

  u8(value: number): void {
    this.#take(1);
    this.#bytes[this.length - 1] = value;
  }

  u16(value: number): void {
    this.#take(2);
    // `setUint16` keeps the low 16 bits, which `i16` and `u32` rely on: -1 is stored as 0xffff.
    this.#view.setUint16(this.length - 2, value);
  }

  i16(value: number): void {
    if (value < -32_768 || value > 32_767) {
      throw new RangeError(`${_formatG(value, 17)} is out of the range of a 16-bit number`);
    }
    this.u16(value);
  }

  u32(value: number): void {
    this.u16(Math.floor(value / 65_536));
    this.u16(value);
  }

  bytes(array: Uint8Array): void {
    this.#take(array.length);
    this.#bytes.set(array, this.length - array.length);
  }

  /** What was written, in an array of its own. */
  done(): Uint8Array<ArrayBuffer> {
    return this.#bytes.slice(0, this.length);
  }

  #take(count: number): void {
    this.length += count;
    if (this.length <= this.#bytes.length) return;
    // 1025 bytes lead to 2048. The view must be replaced too, or numbers would go to the old
    // buffer.
    const larger = new Uint8Array(2 ** Math.ceil(Math.log2(this.length)));
    larger.set(this.#bytes);
    this.#bytes = larger;
    this.#view = new DataView(larger.buffer);
  }
}
