/*
 * Checks the bitmap decoder against small files built byte by byte. `bitmap` writes a header and
 * appends the content of a case; `rgba` decodes the file and spreads the pixels for comparison.
 * The first table holds files that decode, the second files that are refused, each with its
 * message. Both decode with a limit of 100 pixels.
 */
import { expect, test } from 'vitest';
import { decodeBmp } from './decode-bmp.ts';

interface Bitmap {
  readonly width?: number;
  readonly height?: number;
  readonly bits: number;
  readonly compression?: number;
  readonly colorsUsed?: number;
  /** What follows the header: masks, colours and pixels. */
  readonly content: readonly number[];
  /** How much of the content comes before the pixels. */
  readonly colors?: number;
}

/**
 * Writes the 14-byte file header and the 40-byte information header. Fields that no case needs,
 * such as the file size, stay 0.
 */
function bitmap({
  width = 2,
  height = 1,
  bits,
  compression = 0,
  colorsUsed = 0,
  content,
  colors = 0,
}: Bitmap) {
  const header = new DataView(new ArrayBuffer(54));
  // Written big-endian, unlike the rest, so that the bytes come out as "B", "M".
  header.setUint16(0, 0x424d);
  // The pixels start after the header and any masks or colours, so `colors` has to match the bytes
  // that a case puts before its pixels.
  header.setUint32(10, 54 + colors, true);
  header.setUint32(14, 40, true);
  header.setInt32(18, width, true);
  // Signed, since a negative height marks rows that run downwards.
  header.setInt32(22, height, true);
  header.setUint16(28, bits, true);
  header.setUint32(30, compression, true);
  header.setUint32(46, colorsUsed, true);
  return new Uint8Array([...new Uint8Array(header.buffer), ...content]);
}

const rgba = (bytes: Uint8Array) => [...decodeBmp(bytes, 100).data];
const opaque = (...samples: number[]) => [...samples, 255];

// Colours are stored blue first, so 1, 2, 3 is expected as 3, 2, 1. In the first case a pixel
// takes three bytes and the row a fourth as padding; the row stored last, 4, 5, 6, is the top one
// and comes out first.
test.for<[title: string, file: Uint8Array, pixels: readonly number[]]>([
  [
    '24 bits are opaque, and rows end at whole words',
    bitmap({ width: 1, height: 2, bits: 24, content: [1, 2, 3, 0, 4, 5, 6, 0] }),
    [...opaque(6, 5, 4), ...opaque(3, 2, 1)],
  ],
  [
    'rows can run downwards',
    bitmap({ width: 1, height: -2, bits: 24, content: [1, 2, 3, 0, 4, 5, 6, 0] }),
    [...opaque(3, 2, 1), ...opaque(6, 5, 4)],
  ],
  [
    'an unused fourth byte means opaque',
    bitmap({ bits: 32, content: [1, 2, 3, 0, 4, 5, 6, 0] }),
    [...opaque(3, 2, 1), ...opaque(6, 5, 4)],
  ],
  [
    'a used one is kept',
    bitmap({ bits: 32, content: [1, 2, 3, 0, 4, 5, 6, 9] }),
    [3, 2, 1, 0, 6, 5, 4, 9],
  ],
  [
    '16 bits have five for each colour',
    bitmap({ bits: 16, content: [0x1f, 0, 0, 0x7c] }),
    [...opaque(0, 0, 255), ...opaque(255, 0, 0)],
  ],
  [
    'masks tell where the colours are',
    bitmap({
      width: 1,
      bits: 16,
      compression: 3,
      colors: 12,
      content: [0, 0xf8, 0, 0, 0xe0, 7, 0, 0, 0x1f, 0, 0, 0, 0xe0, 7, 0, 0],
    }),
    opaque(0, 255, 0),
  ],
  [
    'one bit a pixel, the first in the highest',
    bitmap({
      width: 3,
      bits: 1,
      colors: 8,
      content: [1, 2, 3, 0, 4, 5, 6, 0, 0b01000000, 0, 0, 0],
    }),
    [...opaque(3, 2, 1), ...opaque(6, 5, 4), ...opaque(3, 2, 1)],
  ],
  [
    'colours that the file lacks are black',
    bitmap({ bits: 8, colorsUsed: 1, colors: 4, content: [1, 2, 3, 0, 0, 7, 0, 0] }),
    [...opaque(3, 2, 1), ...opaque(0, 0, 0)],
  ],
])('%s', ([, file, pixels]) => {
  expect(rgba(file)).toEqual(pixels);
});

/**
 * The oldest kind of header has 12 bytes and ends at byte 26 of the file, so a length of 25 is one
 * short.
 */
const coreHeader = (length: number) => {
  const file = new Uint8Array(length);
  file.set([0x42, 0x4d]);
  file[14] = 12;
  return file;
};

// Each file breaks one rule. For the palette, 16 colours of 4 bytes would end at byte 118, yet the
// pixels are said to start at 62, though the file itself is long enough.
test.for<[file: Uint8Array, message: string]>([
  [new Uint8Array(20), 'Not a BMP file'],
  [coreHeader(25), 'BMP header is truncated'],
  [
    bitmap({ bits: 24, content: [] }).subarray(0, 50),
    'BMP header is truncated or of an unknown kind',
  ],
  [bitmap({ bits: 8, compression: 1, content: [] }), 'RLE8-compressed BMP is not supported'],
  [bitmap({ bits: 8, compression: 9, content: [] }), 'BMP compression 9 is not supported'],
  [
    bitmap({ bits: 8, compression: 3, content: [] }),
    'BMP colour masks require 16 or 32 bits per pixel, not 8',
  ],
  [bitmap({ bits: 7, content: [] }), 'BMP with 7 bits per pixel is not supported'],
  [bitmap({ width: 0, bits: 24, content: [] }), 'BMP has no pixels'],
  [bitmap({ width: 101, bits: 24, content: [] }), 'BMP of 101×1 exceeds 100 pixels'],
  [bitmap({ bits: 4, colors: 8, content: Array(80).fill(0) }), 'BMP palette is truncated'],
  [bitmap({ bits: 32, compression: 6, content: [] }), 'BMP colour masks are truncated'],
  [bitmap({ bits: 32, content: [1, 2, 3, 0, 4, 5, 6] }), 'BMP pixel data is truncated'],
])('%# is refused: %s', ([file, message]) => {
  // A string given to `toThrow` has to be contained in the message, not equal to it.
  expect(() => decodeBmp(file, 100)).toThrow(message);
});
