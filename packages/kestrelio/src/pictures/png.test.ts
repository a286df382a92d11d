/*
 * Checks the PNG writer and reader and the bitmap text, by comparing their results with known
 * bytes or with the work of other libraries. What `_png` and `_stored` write is unpacked by
 * Node.js's zlib, and most files for `_readPng` come from fast-png's encoder, so a mistake that
 * writer and reader share would still show. Text is drawn on a small blank image and turned into
 * rows of characters.
 */
import { inflateSync } from 'node:zlib';
import { encode, type ImageData } from 'fast-png';
import { expect, test } from 'vitest';
import { inflate } from '../text/inflate.ts';
import { _FONT } from './bitmap-font.ts';
import { _text, _textWidth } from './bitmap-text.ts';
import { _crc32, _png, _stored, _toBytes } from './png.ts';
import { _readPng } from './read-png.ts';

test('a black pixel becomes a file of three chunks', () => {
  const file = _png(new Uint8Array(3), 1, 1);
  const view = new DataView(file.buffer);
  const chunks: [type: string, data: number[]][] = [];
  // The signature takes 8 bytes. A chunk has 4 bytes of length, 4 of type, its data and 4 of
  // checksum, hence 12 beyond the data.
  for (let at = 8; at < file.length; at += 12 + view.getUint32(at)) {
    const end = at + 8 + view.getUint32(at);
    // The checksum covers type and data, but not the length before them.
    expect(view.getUint32(end)).toBe(_crc32(file.subarray(at + 4, end)));
    const type = new TextDecoder().decode(file.subarray(at + 4, at + 8));
    const data = file.subarray(at + 8, end);
    chunks.push([type, [...(type === 'IDAT' ? inflateSync(data) : data)]]);
  }
  expect(chunks).toEqual([
    ['IHDR', [0, 0, 0, 1, 0, 0, 0, 1, 8, 2, 0, 0, 0]],
    ['IDAT', [0, 0, 0, 0]],
    ['IEND', []],
  ]);
  expect([...file.subarray(-4)]).toEqual([0xae, 0x42, 0x60, 0x82]);
  // A checksum carried on from the first 3 bytes must equal that of the whole file.
  expect(_crc32(file.subarray(3), _crc32(file.subarray(0, 3)))).toBe(_crc32(file));
});

test.each([0, 1, 65_535, 70_000])('%i bytes can be stored without being compressed', (length) => {
  const raw = Uint8Array.from({ length }, (_, at) => at * 7);
  const stream = _stored(raw);
  // 70,000 bytes take two blocks: 2 + 70,000 + 5 * 2 + 4 = 70,016. Even no bytes need one block,
  // the last, hence the `max` with 1.
  expect(stream.length).toBe(2 + length + 5 * Math.max(Math.ceil(length / 65_535), 1) + 4);
  expect(inflateSync(stream).equals(raw)).toBe(true);
  expect(inflate(stream)).toEqual(raw);
});

test.each([Float32Array, Float64Array])('%o from 0 to 1 become bytes', (Numbers) => {
  const data = Numbers.of(0.5, 1, -0.1, 2, Number.NaN, 0.0019, 0.002);
  // 0.0019 * 255 + 0.5 is 0.98, cut to 0, while 0.002 gives 1.01 and so 1. NaN fails both
  // comparisons and ends as 0.
  expect([..._toBytes({ data })]).toEqual([128, 255, 0, 255, 0, 0, 1]);
});

// Two rows of three pixels: black, grey and white, and the same backwards.
const greys = Uint8Array.of(0, 85, 255, 255, 85, 0);
const expected = [...greys].flatMap((level) => [level, level, level]);
const image = { width: 3, height: 2 };
// 85 is a third of 255, so it is exact in each depth: 1 of 3 in 2 bits, 85 * 257 of 65,535 in 16.
// With 2 bits, three pixels fill 6 bits of a byte and the rest is padding, as the next row begins
// a new byte.
test.each<[string, Uint8Array]>([
  ['its own', _png(Uint8Array.from(expected), 3, 2)],
  ['grey', encode({ ...image, data: greys, channels: 1 })],
  [
    'transparent',
    encode({
      ...image,
      data: Uint8Array.from([...greys].flatMap((grey) => [grey, 9])),
      channels: 2,
    }),
  ],
  [
    '16-bit',
    encode({
      ...image,
      data: Uint16Array.from(expected, (one) => one * 257),
      depth: 16,
      channels: 3,
    }),
  ],
  [
    '2-bit',
    encode({ ...image, data: Uint8Array.of(0b00_01_11_00, 0b11_01_00_00), depth: 2, channels: 1 }),
  ],
  [
    'indexed',
    encode({
      ...image,
      data: Uint8Array.of(0, 1, 2, 2, 1, 0),
      channels: 1,
      palette: [0, 85, 255].map((grey) => [grey, grey, grey]),
    } as ImageData),
  ],
])('reads %s files', (_, file) => {
  expect(_readPng(file)).toEqual({ ...image, pixels: Uint8Array.from(expected) });
});

test('damaged files are refused', () => {
  const file = _png(Uint8Array.from(expected), 3, 2);
  const changed = file.slice();
  // The data of IDAT begins at 8 + 25 + 8 = 41, so this flips a bit inside it and its checksum no
  // longer fits.
  changed[45]! ^= 1;
  for (const damaged of [changed, file.subarray(0, 50)]) {
    expect(() => _readPng(damaged)).toThrow('this PNG file is damaged');
  }
  expect(() => _readPng(new Uint8Array(100))).toThrow('this is no PNG file');
});

/** The image after a text was drawn: "#" for its colour, "o" for its halo. */
function drawn(width: number, height: number, ...text: TextArguments): string[] {
  // Twice the red value picks the character, so the ink must be 1 and the halo 0.5. Other values
  // would pick none and shorten the row.
  const data = new Float64Array(3 * width * height);
  _text({ data, width, height }, ...text);
  return Array.from({ length: height }, (_, y) =>
    Array.from({ length: width }, (_, x) => '.o#'[2 * data[3 * (y * width + x)]!]).join(''),
  );
}

type TextArguments = Parameters<typeof _text> extends [unknown, ...infer Rest] ? Rest : never;

const INK = [1, 1, 1] as const;

test('texts are drawn in capitals, at either side of their place', () => {
  // Two glyphs of 5 pixels with a gap of 1 between them.
  expect(_textWidth('ok')).toBe(11);
  expect(_textWidth('')).toBe(0);
  const ok = [
    '.###..#...#',
    '#...#.#..#.',
    '#...#.#.#..',
    '#...#.##...',
    '#...#.#.#..',
    '#...#.#..#.',
    '.###..#...#',
  ];
  expect(drawn(11, 7, 0, 0, 'ok', INK)).toEqual(ok);
  expect(drawn(11, 7, 11, 0, 'Ok', INK, 1, 'end')).toEqual(ok);
  expect(drawn(11, 7, 5.5, 0, 'OK', INK, 1, 'middle')).toEqual(ok);
  // Columns 7 to 10 and rows 4 to 6 of the text remain when it begins outside the image.
  expect(drawn(4, 3, -7, -4, 'OK', INK)).toEqual(['.#..', '..#.', '...#']);
  expect(drawn(3, 3, 50, 0, 'OK', INK)).toEqual(['...', '...', '...']);
});

test('a halo surrounds each pixel, and characters without a glyph keep their place', () => {
  const dot = drawn(8, 8, 0, 0, '.', INK, 1, 'start', [0.5, 0.5, 0.5]);
  expect(dot.slice(4)).toEqual(['oooo....', 'o##o....', 'o##o....', 'oooo....']);
  // The emoji is two UTF-16 units but takes one cell of 6 pixels, so the I, whose first column is
  // blank, shows from column 7.
  expect(drawn(11, 7, 0, 0, '\u{1f600}I', INK)[0]).toBe('.......###.');
});

test('the font has what pictures write', () => {
  const known = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-.+/²';
  expect([...known].filter((character) => !_FONT.has(character))).toEqual([]);
  for (const rows of _FONT.values()) {
    expect(rows).toHaveLength(7);
    // A row holds 5 pixels as bits, so it stays below 32.
    expect(rows.every((row) => row >= 0 && row < 32)).toBe(true);
  }
  expect(new Set([..._FONT.values()].map(String)).size).toBe(_FONT.size);
});
