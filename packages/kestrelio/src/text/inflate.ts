/*
 * Unpacks a zlib stream in one pass: header, blocks, checksum. `inflate` shares one bit reader and
 * one growing output among the steps, and each block continues where the last one stopped. Stored
 * blocks are copied whole, while the others are decoded symbol by symbol with codes that are
 * either fixed or read from the block's own start. Copies reach back into the output of earlier
 * blocks too, so the output has to stay in one piece until the end. Any fault in the data is
 * thrown as a `ZlibError`.
 */
import { _Bits, ZlibError } from './bits.ts';
import { _Output } from './output.ts';
import { _prefixCode, countLengths, noSymbols, type PrefixCode } from './prefix-code.ts';

/*
 * Decodes zlib streams (RFC 1950 and 1951) in one thread and without waiting, wherever this package runs.
 */

const truncated = 'incomplete or truncated stream';

/** What a zlib stream holds. Bytes after it are ignored. */
export function inflate(data: Uint8Array): Uint8Array<ArrayBuffer> {
  checkHeader(data);
  const input = new _Bits(data);
  input.pos = 2;
  const output = new _Output(4 * data.length);
  inflateBlocks(input, output);
  // The last block may end within a byte, but the checksum starts at a whole one.
  input.byteBoundary();
  const { pos } = input;
  if (pos + 4 > data.length) throw new ZlibError(truncated);
  // Big-endian, as zlib stores it. The view has to start at `byteOffset`, since `data` may be part
  // of a larger buffer.
  const expected = new DataView(data.buffer, data.byteOffset).getUint32(pos);
  if (expected !== adler32(output.buf, output.length)) throw new ZlibError('incorrect data check');
  return output.done();
}

function checkHeader(data: Uint8Array): void {
  if (data.length < 2) throw new ZlibError(truncated);
  const method = data[0]!;
  const flags = data[1]!;
  // The low four bits name deflate (8), the high four a window of at most 32 KB (7). Both bytes as
  // one number must be a multiple of 31: 0x789c is 30,876, or 31 * 996.
  if ((method & 15) !== 8 || method >>> 4 > 7 || (method * 256 + flags) % 31 !== 0) {
    throw new ZlibError('incorrect header check');
  }
  if ((flags & 0x20) !== 0) throw new ZlibError('a stream that needs a preset dictionary');
}

function inflateBlocks(input: _Bits, output: _Output): void {
  for (let isLast = false; !isLast;) {
    isLast = input.bits(1) === 1;
    const type = input.bits(2);
    if (type === 0) copyStored(input, output);
    else if (type === 1) decodeSymbols(input, output, (fixed ??= fixedCodes()));
    else if (type === 2) decodeSymbols(input, output, readCodes(input));
    else throw new ZlibError('invalid block type');
    // `decodeSymbols` returns at the end symbol before its own check, so an end that was read
    // beyond the data is caught here.
    if (input.overrun()) throw new ZlibError(truncated);
  }
}

function copyStored(input: _Bits, output: _Output): void {
  input.byteBoundary();
  // `pos` may be read only after the step to the byte boundary.
  const { data, pos } = input;
  if (pos + 4 > data.length) throw new ZlibError(truncated);
  const length = data[pos]! | (data[pos + 1]! << 8);
  const complement = data[pos + 2]! | (data[pos + 3]! << 8);
  // `~` works on 32 bits, hence the mask: a length of 5 comes with 0xfffa.
  if (length !== (~complement & 0xffff)) throw new ZlibError('invalid stored block lengths');
  const end = pos + 4 + length;
  if (end > data.length) throw new ZlibError(truncated);
  output.append(data.subarray(pos + 4, end));
  input.pos = end;
}

interface BlockCodes {
  /** The codes of bytes, the end of the block (256) and lengths of copies. */
  readonly literals: PrefixCode;
  readonly distances: PrefixCode;
}

/**
 * Built by the first block that needs it and then kept for later streams.
 */
let fixed: BlockCodes | undefined;

/**
 * Symbols 286 and 287 and distances 30 and 31 get codes to fill the set, but `decodeSymbols`
 * refuses them.
 */
const fixedCodes = (): BlockCodes => ({
  literals: _prefixCode([
    ...Array<number>(144).fill(8),
    ...Array<number>(112).fill(9),
    ...Array<number>(24).fill(7),
    ...Array<number>(8).fill(8),
  ]),
  distances: _prefixCode(Array<number>(32).fill(5)),
});

/**
 * The order in which the lengths of the length code are sent. Those cut off at the end by
 * `lengthCount` stay 0.
 */
const lengthOrder = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15];

function readCodes(input: _Bits): BlockCodes {
  const literalCount = 257 + input.bits(5);
  const distanceCount = 1 + input.bits(5);
  const lengthCount = 4 + input.bits(4);
  // Five bits could tell up to 288 and 32.
  if (literalCount > 286 || distanceCount > 30) {
    throw new ZlibError('too many length or distance symbols');
  }
  const lengthLengths = Array<number>(19).fill(0);
  for (const symbol of lengthOrder.slice(0, lengthCount)) lengthLengths[symbol] = input.bits(3);
  const lengthCode = _deflateCode(lengthLengths, 'code lengths');
  // Both lists are read as one, because a repeat may run from the literals into the distances.
  const lengths = readLengths(input, lengthCode, literalCount + distanceCount);
  // Without a code for 256 the block could never end.
  if (lengths[256] === 0) throw new ZlibError('invalid code -- missing end-of-block');
  return {
    literals: _deflateCode(lengths.subarray(0, literalCount), 'literal/lengths'),
    distances: _deflateCode(lengths.subarray(literalCount), 'distances'),
  };
}

/** How often the last length (16) or zero (17 and 18) is repeated: at least, and in how many bits more is told. */
const repeats = [
  [3, 2],
  [3, 3],
  [11, 7],
] as const;

function readLengths(input: _Bits, code: PrefixCode, count: number): Uint8Array {
  const lengths = new Uint8Array(count);
  for (let at = 0; at < count;) {
    const symbol = input.symbol(code);
    // A repeat at the very start finds `lengths[-1]`, which is undefined and refused below.
    const length = symbol === 16 ? lengths[at - 1] : symbol < 16 ? symbol : 0;
    // Symbols under 16 give a negative index, so they fall back to one length without extra bits.
    // Symbol 18 with 127 in its extra bits gives 138 zeros.
    const [least, extraBits] = repeats[symbol - 16] ?? [1, 0];
    const end = at + least + input.bits(extraBits);
    if (length === undefined || end > count) throw new ZlibError('invalid bit length repeat');
    lengths.fill(length, at, end);
    at = end;
  }
  return lengths;
}

/** The code of a block, if the standard allows it: only a single code of one bit may leave bits unused. */
export function _deflateCode(
  lengths: ArrayLike<number>,
  kind: 'code lengths' | 'distances' | 'literal/lengths',
): PrefixCode {
  const counts = countLengths(lengths);
  // How many codes of the current length are still free. Lengths 1, 2, 2 leave 1 and then 0, a
  // full set; a third 2 would make it negative.
  let left = 1;
  for (const count of counts.slice(1)) {
    left = 2 * left - count;
    if (left < 0) throw new ZlibError(`invalid ${kind} set`);
  }
  const longest = counts.findLastIndex((count) => count > 0);
  // Not a fault yet: a block without copies needs no distances.
  if (longest < 0) return noSymbols;
  if (left > 0 && (kind === 'code lengths' || longest > 1)) {
    throw new ZlibError(`invalid ${kind} set`);
  }
  return _prefixCode(lengths);
}

/**
 * Indexed by symbol - 257, in step with the extra bits below: symbol 266 has base 13 and one extra
 * bit, so it means 13 or 14.
 */
const lengthBases = [
  3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 23, 27, 31, 35, 43, 51, 59, 67, 83, 99, 115, 131,
  163, 195, 227, 258,
];
const lengthExtraBits = [
  0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0,
];
/**
 * From code 4 on, the extra bits grow by one with every second code: code 5 means 7 or 8, and code
 * 29 has 13 bits and reaches 32,768.
 */
const distanceBases = [
  1, 2, 3, 4, 5, 7, 9, 13, 17, 25, 33, 49, 65, 97, 129, 193, 257, 385, 513, 769, 1025, 1537, 2049,
  3073, 4097, 6145, 8193, 12_289, 16_385, 24_577,
];

function decodeSymbols(input: _Bits, output: _Output, { literals, distances }: BlockCodes): void {
  for (;;) {
    const symbol = input.symbol(literals);
    if (symbol === 256) return;
    if (symbol < 256) {
      output.push(symbol);
    } else {
      if (symbol > 285) throw new ZlibError('invalid literal/length code');
      const length = lengthBases[symbol - 257]! + input.bits(lengthExtraBits[symbol - 257]!);
      const code = input.symbol(distances);
      if (code > 29) throw new ZlibError('invalid distance code');
      const distance = distanceBases[code]! + input.bits(code < 4 ? 0 : (code >>> 1) - 1);
      // A distance equal to the length of the output is fine and leads to its first byte.
      if (distance > output.length) throw new ZlibError('invalid distance too far back');
      // The distance may be smaller than the length: 1 and 5 stand for the last byte five times
      // over.
      output.copy(distance, length);
    }
    if (input.overrun()) throw new ZlibError(truncated);
  }
}

const ADLER_MODULUS = 65_521;
const ADLER_RUN = 3_000; // so many bytes can't make the sums exceed 32 bits

/**
 * Takes the length apart from the bytes, so that a buffer may be longer than its content. No bytes
 * give 1.
 */
export function adler32(bytes: Uint8Array, length: number): number {
  let [low, high] = [1, 0];
  for (let start = 0; start < length; start += ADLER_RUN) {
    const end = Math.min(start + ADLER_RUN, length);
    for (let at = start; at < end; at += 1) {
      low += bytes[at]!;
      high += low;
    }
    // Reduced once a run instead of at each byte. Even a run of 255s keeps `high` under 1.35e9.
    low %= ADLER_MODULUS;
    high %= ADLER_MODULUS;
  }
  // A shift by 16 would turn negative for a large `high` and then never equal the unsigned number
  // in the stream.
  return high * 65_536 + low;
}
