const LEAST_CAPACITY = 1024;

/** Bytes that are written one after the other, and looked back at. */
export class _Output {
  buf: Uint8Array;
  length = 0;

  constructor(size: number) {
    this.buf = new Uint8Array(Math.max(size, LEAST_CAPACITY));
  }

  /** Makes room for so many more bytes. */
  reserve(count: number): void {
    let capacity = this.buf.length;
    while (capacity < this.length + count) capacity *= 2;
    if (capacity === this.buf.length) return;
    const larger = new Uint8Array(capacity);
    larger.set(this.buf.subarray(0, this.length));
    this.buf = larger;
  }

  push(byte: number): void {
    if (this.length === this.buf.length) this.reserve(1);
    this.buf[this.length] = byte;
    this.length += 1;
  }

  append(bytes: Uint8Array): void {
    this.reserve(bytes.length);
    this.buf.set(bytes, this.length);
    this.length += bytes.length;
  }

  /** Repeats what was written `distance` bytes ago; a copy longer than that repeats itself. */
  copy(distance: number, count: number): void {
    this.reserve(count);
    const { buf, length } = this;
    const start = length - distance;
    if (distance >= count) buf.copyWithin(length, start, start + count);
    else for (let at = 0; at < count; at += 1) buf[length + at] = buf[start + at]!;
    this.length += count;
  }

  /** What was written, in an array of its own. */
  done(): Uint8Array<ArrayBuffer> {
    return Uint8Array.from(this.buf.subarray(0, this.length));
  }
}
