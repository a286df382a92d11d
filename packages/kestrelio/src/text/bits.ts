import type { PrefixCode } from './prefix-code.ts';

/** A zlib stream that can't be decoded, or a bit pattern that no code of any stream has. */
export class ZlibError extends Error {
  override name = 'ZlibError';
}

/** Reads bits, the lowest of each byte first. Past the end it reads zeros: ask `overrun` in time. */
export class _Bits {
  readonly data: Uint8Array;
  /** The next byte to load. */
  pos = 0;
  /** Loaded bits, the next one in the lowest place. */
  val = 0;
  /** How many bits of `val` count. */
  n = 0;

  constructor(data: Uint8Array) {
    this.data = data;
  }

  fill(): void {
    while (this.n <= 24) {
      if (this.pos < this.data.length) this.val |= this.data[this.pos]! << this.n;
      this.pos += 1;
      this.n += 8;
    }
  }

  /** The next bits as a number; at most 24. */
  bits(count: number): number {
    if (this.n < count) this.fill();
    const value = this.val & ((1 << count) - 1);
    this.#consume(count);
    return value;
  }

  symbol({ table, rootBits }: PrefixCode): number {
    if (this.n < 15) this.fill();
    let entry = table[this.val & ((1 << rootBits) - 1)]!;
    if (entry >= 0 && (entry & 16) !== 0) {
      const inner = (this.val >>> rootBits) & ((1 << (entry & 15)) - 1);
      entry = table[(entry >>> 5) + inner]!;
      if (entry >= 0) this.#consume(rootBits);
    }
    if (entry < 0) throw new ZlibError('invalid code');
    this.#consume(entry & 15);
    return entry >>> 5;
  }

  /** Moves to the next whole byte, and returns the bits in between. */
  byteBoundary(): number {
    const skipped = this.val & ((1 << (this.n & 7)) - 1);
    this.pos -= this.n >>> 3;
    this.val = 0;
    this.n = 0;
    return skipped;
  }

  /** Whether more bits were used than there are. */
  overrun(): boolean {
    return 8 * this.pos - this.n > 8 * this.data.length;
  }

  #consume(count: number): void {
    this.val >>>= count;
    this.n -= count;
  }
}
