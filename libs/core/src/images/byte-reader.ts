/** Reads fields of a file that may be cut off or lie about itself: what would pass the end is absent. */
export class ByteReader {
  readonly length: number;
  readonly #view: DataView;

  constructor({ buffer, byteOffset, byteLength }: Uint8Array) {
    this.#view = new DataView(buffer, byteOffset, byteLength);
    this.length = byteLength;
  }

  u8(offset: number): number | undefined {
    return this.#has(offset, 1) ? this.#view.getUint8(offset) : undefined;
  }

  u16(offset: number, isLittleEndian = false): number | undefined {
    return this.#has(offset, 2) ? this.#view.getUint16(offset, isLittleEndian) : undefined;
  }

  u32(offset: number, isLittleEndian = false): number | undefined {
    return this.#has(offset, 4) ? this.#view.getUint32(offset, isLittleEndian) : undefined;
  }

  i32(offset: number, isLittleEndian = false): number | undefined {
    return this.#has(offset, 4) ? this.#view.getInt32(offset, isLittleEndian) : undefined;
  }

  /** Exact as far as any file is long. */
  u64(offset: number): number | undefined {
    return this.#has(offset, 8) ? Number(this.#view.getBigUint64(offset)) : undefined;
  }

  ascii(offset: number, length: number): string | undefined {
    if (!this.#has(offset, length)) return undefined;
    let text = '';
    for (let index = 0; index < length; index += 1) {
      text += String.fromCharCode(this.#view.getUint8(offset + index));
    }
    return text;
  }

  #has(offset: number, length: number): boolean {
    return offset >= 0 && offset + length <= this.length;
  }
}
