import { adler32 } from '../text/inflate.ts';

/** Three numbers for each pixel, rows from the top: red, green and blue from 0 to 1. */
export interface FloatImage {
  readonly data: Float32Array | Float64Array;
  readonly width: number;
  readonly height: number;
}

/** Three bytes for each pixel, rows from the top. */
export interface ByteImage {
  readonly pixels: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** Bytes for numbers from 0 to 1. What is no number becomes 0. */
export function _toBytes({ data }: Pick<FloatImage, 'data'>): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(data.length);
  const isSingle = data instanceof Float32Array;
  for (let at = 0; at < data.length; at += 1) {
    // Values are rounded as single precision would, so that equal pictures have equal bytes.
    const value = isSingle
      ? Math.fround(Math.fround(data[at]! * 255) + 0.5)
      : data[at]! * 255 + 0.5;
    bytes[at] = value > 255 ? 255 : value > 0 ? value : 0;
  }
  return bytes;
}

/** A PNG file with red, green and blue in 8 bits each. */
export function _png(pixels: Uint8Array, width: number, height: number): Uint8Array<ArrayBuffer> {
  const header = new Uint8Array(13);
  const view = new DataView(header.buffer);
  view.setUint32(0, width);
  view.setUint32(4, height);
  header.set([8, 2, 0, 0, 0], 8); // bits, true colour, and the only compression, filter and order
  const row = 3 * width;
  const rows = new Uint8Array(height * (1 + row)); // each begins with 0, for no filter
  for (let y = 0; y < height; y += 1) {
    rows.set(pixels.subarray(y * row, (y + 1) * row), y * (1 + row) + 1);
  }
  return joined([
    Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10),
    chunk('IHDR', header),
    chunk('IDAT', _zlib(rows)),
    chunk('IEND', new Uint8Array(0)),
  ]);
}

function chunk(type: string, data: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(12 + data.length);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, data.length);
  bytes.set(new TextEncoder().encode(type), 4);
  bytes.set(data, 8);
  view.setUint32(8 + data.length, _crc32(bytes.subarray(4, 8 + data.length)));
  return bytes;
}

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    all.set(part, at);
    at += part.length;
  }
  return all;
}

let crcTable: Uint32Array | undefined;

/** The checksum of PNG chunks. `crc` is that of the bytes before these. */
export function _crc32(bytes: Uint8Array, crc = 0): number {
  crcTable ??= Uint32Array.from({ length: 256 }, (_, byte) => {
    let rest = byte;
    for (let bit = 0; bit < 8; bit += 1) rest = (rest >>> 1) ^ (rest & 1 ? 0xed_b8_83_20 : 0);
    return rest;
  });
  let sum = ~crc;
  for (const byte of bytes) sum = crcTable[(sum ^ byte) & 255]! ^ (sum >>> 8);
  return ~sum >>> 0;
}

/** The bytes as a zlib stream. Where Node.js's zlib isn't there, they are stored as they are. */
export function _zlib(raw: Uint8Array): Uint8Array {
  const { process } = globalThis as { readonly process?: Partial<NodeJS.Process> };
  const zlib = process?.getBuiltinModule?.('node:zlib');
  return zlib ? zlib.deflateSync(raw, { level: 6 }) : _stored(raw);
}

const BLOCK = 65_535; // the most that a stored block can hold

export function _stored(raw: Uint8Array): Uint8Array {
  const count = Math.max(Math.ceil(raw.length / BLOCK), 1);
  const stream = new Uint8Array(2 + raw.length + 5 * count + 4);
  const view = new DataView(stream.buffer);
  stream.set([0x78, 0x01]);
  let at = 2;
  for (let block = 0; block < count; block += 1) {
    const data = raw.subarray(block * BLOCK, (block + 1) * BLOCK);
    stream[at] = block === count - 1 ? 1 : 0;
    view.setUint16(at + 1, data.length, true);
    view.setUint16(at + 3, ~data.length & 0xffff, true);
    stream.set(data, at + 5);
    at += 5 + data.length;
  }
  view.setUint32(at, adler32(raw, raw.length));
  return stream;
}
