/*
 * Tests the reading of fonts from outside through `loadFont`, with fixture files and an installed
 * font, and the parsers of character maps, names and WOFF2 numbers directly. For the parsers,
 * `table` builds small binary tables by hand, with lengths and search fields that aren't needed
 * left at 0. The expected results are worked out from those numbers, so a change to a table
 * usually needs a change to its result.
 */
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { DEFAULT_FONT, type Font, FontError, loadFont } from '../index.ts';
import { _readCmap } from './character-map.ts';
import { _fontName } from './font-name.ts';
import { _Writer } from './table-writer.ts';
import { _base128 } from './woff2.ts';

const fixture = (name: string) => fileURLToPath(new URL(`fixtures/${name}`, import.meta.url));
const [woff, woff2] = ['woff', 'woff2'].map((format) => {
  const file = `@fontsource/open-sans/files/open-sans-latin-400-normal.${format}`;
  return readFileSync(fileURLToPath(import.meta.resolve(file)));
}) as [Buffer, Buffer];

const glyphsOf = (font: Font, text: string) =>
  Array.from(text, (character) => {
    const glyph = font.glyphIndex(character);
    return { advance: font.advance(glyph), outline: font.outline(glyph) };
  });

test('reads the same font as WOFF and as WOFF2', () => {
  const [one, other] = [woff, woff2].map((bytes) => loadFont(bytes));
  expect(one).toMatchObject({ name: 'Open Sans Regular', capHeight: 1462, unitsPerEm: 2048 });
  const text = 'Hamburgefonstiv é&@%ß 0123456789';
  expect(glyphsOf(other!, text)).toEqual(glyphsOf(one!, text));
  expect(glyphsOf(one!, 'é')[0]!.outline).toHaveLength(3); // a letter and its accent
});

// The last number is how many points each segment has: 4 for the cubic curves of the .otf files, 3
// for the quadratic ones in the collection.
test.for([
  ['drawn.otf', 'Drawn', 4],
  ['varying.otf', 'Varying', 4],
  ['two.ttc', 'First', 3],
] as const)('reads %s', ([name, title, points]) => {
  const font = loadFont(fixture(name));
  expect(font).toMatchObject({ name: title, capHeight: 700 });
  const [ring, space] = glyphsOf(font, 'O ');
  expect(ring!.advance).toBe(800);
  expect(ring!.outline.map((contour) => contour.map(({ length }) => length))).toEqual([
    Array(4).fill(points),
    Array(4).fill(points),
  ]);
  expect(ring!.outline[0]![0]![0]).toEqual(points === 4 ? [750, 350] : [50, 350]);
  expect(space).toEqual({ advance: 250, outline: [] });
  expect(font.glyphIndex('x')).toBe(0);
});

test('reads a font once for each source, and a file again when it has changed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'fonts-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'a.otf');
  copyFileSync(fixture('drawn.otf'), path);

  expect(loadFont()).toBe(loadFont(DEFAULT_FONT));
  expect(loadFont(null)).toBe(loadFont());
  expect(loadFont(woff)).toBe(loadFont(woff));
  // Bytes are remembered by the object that holds them, not by content, so an equal copy gives
  // another font.
  expect(loadFont(Uint8Array.from(woff))).not.toBe(loadFont(woff));
  const first = loadFont(path);
  expect(loadFont(path)).toBe(first);
  // The path stays the same, but size and time of change are part of the key, so the old entry no
  // longer matches.
  writeFileSync(path, readFileSync(fixture('varying.otf')));
  expect(loadFont(path).name).toBe('Varying');

  const kept = loadFont(path);
  // Sixteen fonts are kept by path. As many newer ones push out `kept`, which was used before all
  // of them.
  for (let other = 0; other < 16; other += 1) {
    const copy = join(folder, `${other}.otf`);
    copyFileSync(path, copy);
    loadFont(copy);
  }
  expect(loadFont(path)).not.toBe(kept);
});

test('refuses what is no font, and says why', () => {
  // The cases run from the outside in: 11 bytes are one short of the smallest header, then come an
  // unknown kind, missing tables and damage within compressed data.
  const otf = readFileSync(fixture('drawn.otf'));
  const damaged = Uint8Array.from(woff);
  damaged.fill(255, 700, 720);
  for (const [bytes, message] of [
    [otf.subarray(0, 11), 'the font: not a font file'],
    [Buffer.from('ttcf\0\0\0\0\0\0\0\0\0\0\0\0'), 'the font: an empty font collection'],
    [Buffer.from('%PDF-1.7 and more'), 'the font: not a TrueType or OpenType font'],
    [otf.subarray(0, 400), /^(?:a damaged font|the font: the font has no)/],
    [damaged, /^the font: damaged WOFF table '....' \(.+\)$/],
    [woff2.subarray(0, 9000), 'the font: a damaged WOFF2 file (the data ends early)'],
    [woff2.subarray(0, 60), /^the font: a damaged WOFF2 file/],
  ] as const) {
    const read = () => loadFont(bytes);
    expect(read).toThrow(FontError);
    expect(read).toThrow(message);
  }
  expect(() => loadFont(42 as never)).toThrow(/a file path or the file's bytes.* not a number/);
  // A folder exists, but it isn't a file, so it is reported with the same code as a missing one.
  const folder = fixture('');
  const message = expect.stringMatching(`^no font file '${folder}': copy`);
  const missing = { code: 'ENOENT', message };
  expect(() => loadFont(folder)).toThrow(expect.objectContaining(missing));
});

/** Big-endian numbers: of 16 bits, or of 32 where they are in a list. */
function table(...numbers: (number | readonly number[])[]): Uint8Array {
  const writer = new _Writer();
  for (const number of numbers) {
    if (typeof number === 'number') writer.u16(number);
    else for (const long of number) writer.u32(long);
  }
  return writer.done();
}

// Results are codes and glyphs in turn. In the segments, 0xffc0 counts as -64, so 65 becomes 1.
// The offset 4 leads from its own place to the 9 behind the offsets, and the difference of 1 makes
// that 10 for code 70; code 71 finds 0 there and is left out.
test.for([
  ['single codes', table(6, 0, 0, 65, 2, 7, 8), [65, 7, 66, 8]],
  [
    'segments',
    // 65 to 67 by a difference, 70 and 71 by a list that leaves out the latter
    table(4, 0, 0, 6, 0, 0, 0, 67, 71, 0xffff, 0, 65, 70, 0xffff, 0xffc0, 1, 1, 0, 4, 0, 9, 0),
    [65, 1, 66, 2, 67, 3, 70, 10],
  ],
  ['groups', table(12, 0, [0, 0, 1, 0x1f600, 0x1f601, 5]), [0x1f600, 5, 0x1f601, 6]],
  ['groups of one glyph', table(13, 0, [0, 0, 1, 65, 66, 5]), [65, 5, 66, 5]],
] as const)('finds characters by %s', ([, subtable, expected]) => {
  // One record for platform 3 and encoding 1. The subtable starts at 12, after 4 bytes of header
  // and 8 of record.
  const header = table(0, 1, 3, 1, [12]);
  expect([..._readCmap(Uint8Array.from([...header, ...subtable]))].flat()).toEqual(expected);
});

test('takes the widest character map that it can read', () => {
  const [codes, unknown] = [table(6, 0, 0, 65, 1, 7), table(2)];
  // A place joins platform and encoding in one number: 310 is platform 3 with encoding 10. Both
  // records point to byte 20, which is 4 + 2 * 8, so they share one subtable.
  const records = (...places: number[]) =>
    places.flatMap((place) => [...table(Math.floor(place / 100), place % 100, [20])]);
  // With no Unicode map, the symbol map of platform 3 is taken. The key -1 marks it, and
  // `glyphIndex` then also looks from 0xF000 on.
  const symbols = _readCmap(Uint8Array.from([...table(0, 2), ...records(100, 300), ...codes]));
  expect([...symbols]).toEqual([
    [65, 7],
    [-1, 1],
  ]);
  // The first has no map for Unicode or symbols at all; the second has two, but in a format that
  // isn't read.
  for (const bytes of [
    [...table(0, 2), ...records(100, 100), ...codes],
    [...table(0, 2), ...records(310, 301), ...unknown],
  ]) {
    expect(() => _readCmap(Uint8Array.from(bytes))).toThrow(
      'the font has no Unicode character map',
    );
  }
  // Both groups span all of Unicode, so a few bytes would ask for the whole range twice.
  const endless = table(12, 0, [0, 0, 2, 0, 0x10ffff, 1, 0, 0x10ffff, 1]);
  expect(() => _readCmap(Uint8Array.from([...table(0, 1, 3, 10, [12]), ...endless]))).toThrow(
    'it lists characters time and again',
  );
});

test.for([
  [{ 1: 'Sans', 2: 'Regular' }, 'Sans'],
  [{ 1: 'Sans', 2: 'Bold' }, 'Sans Bold'],
  [{ 1: 'Sans', 2: 'Bold', 4: 'Sans Heavy' }, 'Sans Heavy'],
  [{ 2: 'Bold' }, null],
] as const)('names a font by %j', ([names, expected]) => {
  let strings = '';
  const records = Object.entries(names).map(([id, name]) => {
    // Platform 1 with encoding 0 has one byte for each character, so the string's length serves as
    // its length in bytes, and the text so far gives the offset.
    const record = table(1, 0, 0, Number(id), name.length, strings.length);
    strings += name;
    return record;
  });
  const header = table(0, records.length, 6 + 12 * records.length);
  expect(_fontName(Buffer.concat([header, ...records, Buffer.from(strings)]))).toBe(expected);
});

test('reads the numbers of a WOFF2 directory', () => {
  expect(_base128(Uint8Array.of(0x3f), 0)).toEqual([63, 1]);
  // Reading starts at byte 1, and the second result is the place after the number. The 4 low bits
  // of 0x8f and four times 7 bits make 32 set bits, the largest value allowed.
  expect(_base128(Uint8Array.of(0, 0x8f, 0xff, 0xff, 0xff, 0x7f), 1)).toEqual([2 ** 32 - 1, 6]);
  // 0x80 adds only zeros at the front, five full bytes would need 35 bits, and in the last case
  // the fifth byte still announces another.
  for (const [bytes, problem] of [
    [[0x80, 1], 'a number with leading zeros'],
    [[0xff, 0xff, 0xff, 0xff, 0x7f], 'a number that overflows'],
    [[0x81, 0x80, 0x80, 0x80, 0x80, 0], 'a number longer than five bytes'],
  ] as const) {
    expect(() => _base128(Uint8Array.from(bytes), 0)).toThrow(new RangeError(problem));
  }
});
