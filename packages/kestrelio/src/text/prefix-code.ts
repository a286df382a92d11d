/**
 * A table that decodes a prefix code by its next bits. An entry is one of:
 * - -1: no code begins like this
 * - symbol × 32 + length of the code
 * - offset × 32 + 16 + width: longer codes go on in a second table, at that offset and for so many bits
 */
export interface PrefixCode {
  readonly table: Int32Array;
  /** How many bits the first table takes. */
  readonly rootBits: number;
}

export const noSymbols: PrefixCode = { table: Int32Array.of(-1), rootBits: 0 };

const MAX_ROOT_BITS = 9; // 512 entries are filled quickly, and most symbols have shorter codes
const MAX_LENGTH = 15;

/** The table of the canonical code in which each symbol has the given length; 0 for symbols without a code. */
export function _prefixCode(lengths: ArrayLike<number>): PrefixCode {
  const counts = countLengths(lengths);
  const longest = counts.findLastIndex((count) => count > 0);
  const rootBits = Math.min(MAX_ROOT_BITS, longest);
  const codes = reversedCodes(lengths, counts);
  const inner = innerTables(lengths, codes, rootBits, longest);
  const table = new Int32Array(inner.end).fill(-1);
  for (const { prefix, offset, width } of inner.tables) table[prefix] = offset * 32 + 16 + width;

  for (let symbol = 0; symbol < lengths.length; symbol += 1) {
    const length = lengths[symbol]!;
    const code = codes[symbol]!;
    if (length === 0) continue;
    if (length <= rootBits) {
      fillEntries(table, 0, 1 << rootBits, code, length, symbol);
    } else {
      const link = table[code & ((1 << rootBits) - 1)]!;
      const [offset, size] = [link >>> 5, 1 << (link & 15)];
      fillEntries(table, offset, size, code >>> rootBits, length - rootBits, symbol);
    }
  }
  return { table, rootBits };
}

/** How many symbols have a code of each length, by the length. */
export function countLengths(lengths: ArrayLike<number>): number[] {
  const counts = Array<number>(MAX_LENGTH + 1).fill(0);
  for (let symbol = 0; symbol < lengths.length; symbol += 1) counts[lengths[symbol]!]! += 1;
  counts[0] = 0;
  return counts;
}

/** Streams hold the first bit of a code lowest. */
function reversedCodes(lengths: ArrayLike<number>, counts: readonly number[]): Uint16Array {
  const next = [0];
  for (const [length, count] of counts.entries()) next.push((next[length]! + count) << 1);
  const codes = new Uint16Array(lengths.length);
  for (let symbol = 0; symbol < lengths.length; symbol += 1) {
    const length = lengths[symbol]!;
    if (length === 0) continue;
    codes[symbol] = reversed(next[length]!, length);
    next[length]! += 1;
  }
  return codes;
}

function reversed(code: number, length: number): number {
  let result = 0;
  for (let bit = 0; bit < length; bit += 1) result |= ((code >>> bit) & 1) << (length - 1 - bit);
  return result;
}

/** A second table for each beginning that longer codes have, as wide as the longest of them needs. */
function innerTables(
  lengths: ArrayLike<number>,
  codes: Uint16Array,
  rootBits: number,
  longest: number,
) {
  const widths = new Uint8Array(longest > rootBits ? 1 << rootBits : 0);
  for (let symbol = 0; symbol < lengths.length && widths.length > 0; symbol += 1) {
    const width = lengths[symbol]! - rootBits;
    const prefix = codes[symbol]! & (widths.length - 1);
    if (width > widths[prefix]!) widths[prefix] = width;
  }
  let end = 1 << rootBits;
  const tables: { prefix: number; offset: number; width: number }[] = [];
  for (const [prefix, width] of widths.entries()) {
    if (width === 0) continue;
    tables.push({ prefix, offset: end, width });
    end += 1 << width;
  }
  return { tables, end };
}

function fillEntries(
  table: Int32Array,
  offset: number,
  size: number,
  code: number,
  length: number,
  symbol: number,
): void {
  for (let at = code; at < size; at += 1 << length) table[offset + at] = symbol * 32 + length;
}
