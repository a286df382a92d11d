/*
 * Runs short OpenSCAD programs through `renderModel` and checks what comes out: echoed measures,
 * diagnostics, volume or area, or the bytes of the drawn shape. Fonts travel as bytes in
 * `binaryFiles`, under the path that `use` names in the program. Where positions are hard to
 * state, a second program that must draw the same gives the expected bytes. One test calls
 * `layOut` directly, with a made-up font that fails on purpose.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';
import type { FoundFont } from './font-book.ts';
import { layOut } from './layout.ts';

const font = Uint8Array.from(readFileSync(new URL('fixtures/drawn.otf', import.meta.url)));
/**
 * Signs and decimals are read, but no exponents: "1e-7" would count as 1 and -7. A text without
 * numbers gives an empty list.
 */
const numbersOf = (text: string) => (text.match(/-?\d+(?:\.\d+)?/g) ?? []).map(Number);

// OpenSCAD 2025 gives these with the fonts that it comes with. It rounds outlines to its own small steps.
test.for<[call: string, echoed: string]>([
  [
    'textmetrics("Hello", halign = "right", valign = "top", spacing = 1.5)',
    '{ position = [-46.3359, -10.208]; size = [41.8919, 10.208]; ascent = 10.0672; descent = -0.1408; offset = [-47.4751, -10.0672]; advance = [47.4751, 0]; }',
  ],
  ['textmetrics("Hello", size = 20, font = "Liberation Serif:style=Bold").advance', '[63.2598, 0]'],
  [
    'textmetrics("Hel", direction = "ttb", halign = "left", valign = "bottom")',
    '{ position = [0, 1.4852]; size = [7.7632, 35.8817]; ascent = 10.0672; descent = -0.1408; offset = [3.8758, 39.1032]; advance = [0, -39.1032]; }',
  ],
  ['[for (key = textmetrics("")) key][5]', '"advance"'],
  ['[is_object(fontmetrics()), is_object([1])]', '[true, false]'],
  ['fontmetrics(20, "Liberation Mono")["nominal"]', '{ ascent = 23.1256; descent = -8.3414; }'],
  [
    'textmetrics("A", font = "Drawn")',
    '{ position = [0.6912, 0]; size = [5.5616, 9.728]; ascent = 9.728; descent = 0; offset = [0, 0]; advance = [6.9445, 0]; }',
  ],
  ['fontmetrics(font = "drawn:style=Regular").font.family', '"Drawn"'],
])('%s', async ([call, echoed]) => {
  const { echo = '', diagnostics } = await renderModel(`use <drawn.otf>\necho(${call});`, {
    binaryFiles: new Map([['drawn.otf', font]]),
  });
  expect(diagnostics).toEqual([]);
  // With its numbers masked, "[63.2598, 0]" becomes "[#, #]". Names, order and brackets must match
  // exactly, and so must the count of numbers, on which the lookup by index below relies.
  expect(echo.trim().replaceAll(/-?\d+(?:\.\d+)?/g, '#')).toBe(
    echoed.replaceAll(/-?\d+(?:\.\d+)?/g, '#'),
  );
  for (const [index, number] of numbersOf(echoed).entries()) {
    expect(Math.abs(numbersOf(echo)[index]! - number)).toBeLessThan(0.02);
  }
});

test('a text is written with a font of the project, and without it in another one', async () => {
  const source = 'use <fonts/drawn.otf>\nlinear_extrude(1) text("O", font = "Drawn");';
  const binaryFiles = new Map([['fonts/drawn.otf', font]]);
  const own = await renderModel(source, { binaryFiles });
  expect(own.diagnostics).toEqual([]);
  const other = await renderModel(source);
  expect(other.diagnostics.map(({ message }) => message)).toEqual([
    `The file "fonts/drawn.otf" isn't in the project.`,
    expect.stringContaining('The font "Drawn" isn\'t there'),
  ]);
  // A different volume shows that the "O" was drawn with the other font's outlines, not with those
  // of the project's.
  expect(other.volume).not.toBeCloseTo(own.volume);

  // The quotes keep the replacement to the argument of `text`; the path after `use` stays as it
  // is.
  const byFile = await renderModel(source.replace('"Drawn"', '"drawn.otf"'), { binaryFiles });
  expect(byFile.diagnostics[0]!.message).toContain('uses are called "Drawn:style=Regular".');

  const signs = await renderModel('linear_extrude(1) text("Żółć →\ufe0f 日本日");');
  // One message covers the whole text and names "日" once, though it occurs twice. The Polish
  // letters, the arrow and the invisible selector after it bring no message.
  expect(signs.diagnostics.map(({ message }) => message)).toEqual([
    expect.stringContaining('Liberation Sans has no letters for "日", "本". Put one that has'),
  ]);

  const damaged = new Map([['fonts/drawn.otf', font.subarray(0, 100)]]);
  const { diagnostics, volume } = await renderModel(source, { binaryFiles: damaged });
  expect(diagnostics[0]!.message).toContain(`"fonts/drawn.otf" can't be read`);
  // A font cut off after 100 bytes ends in the same shape as one that is absent.
  expect(volume).toBeCloseTo(other.volume);
});

test.each([
  ['Arial', false],
  ['Arial-BoldMT', false],
  ['Times New Roman:style=Bold', false],
  ['Helvetica, sans-serif', false],
  ['Arial Black', true],
  ['Liberation Sans Narrow', true],
  ['微软雅黑', true],
])('whether another font takes the place of %s is told', async (name, isTold) => {
  const { diagnostics } = await renderModel(`linear_extrude(1) text("O", font = "${name}");`);
  // Only this one message is looked for, so a case marked `false` may still bring other
  // diagnostics.
  expect(diagnostics.some(({ message }) => message.includes("isn't there"))).toBe(isTold);
});

/** Has the shapes of Latin letters for those of other scripts, and for each form of two Arabic ones. */
const formsFile = '../../../../libs/core/src/fonts/fixtures/forms.ttf';
const forms = new Uint8Array(readFileSync(new URL(formsFile, import.meta.url)));

// The third column spells in Latin shapes what must be seen from left to right. "דנ" has the
// shapes J and K, so it reads "KJ" from right to left, while "12" beside it keeps its order. With
// "rtl", "AB" stays as it is next to Hebrew letters, but turns into "BA" in a text without any.
test.for([
  ['דנ (12)', '', '(12) KJ'],
  ['AB דנ', '', 'AB KJ'],
  ['AB דנ', 'rtl', 'KJ AB'],
  ['AB (12)', 'rtl', '(21) BA'],
  ['דנ', 'ltr', 'JK'],
  ['منم 12 نم؟', '', '?DF 12 DGB'],
  ['AB 12 من', '', 'AB 12 HB'],
  ['من', 'ttb', 'AE'],
  ['AB कि', '', 'AB KJ'],
  ['AB कि', 'ltr', 'AB KJ'],
] as const)('%s reads as it was typed (direction "%s")', async ([text, direction, seen]) => {
  const drawn = async (line: string, way: string) => {
    const source = `use <forms.ttf>\ntext("${line}", font = "Forms", direction = "${way}");`;
    return renderModel(source, { binaryFiles: new Map([['forms.ttf', forms]]) });
  };
  const { bytes, diagnostics } = await drawn(text, direction);
  expect(diagnostics).toEqual([]);
  // The expected line is drawn with "ltr", which leaves its letters in the order given. Only a
  // vertical text is compared with a vertical one, since the letters stand elsewhere there.
  expect(bytes).toEqual((await drawn(seen, direction === 'ttb' ? direction : 'ltr')).bytes);
});

test('words at which the font library gives up are written letter by letter', () => {
  const read = () => ({
    unitsPerEm: 1000,
    getKerningValue: () => 0,
    glyphs: { get: () => ({ getPath: () => ({ commands: [] }) }) },
    stringToGlyphs([...letters]: string) {
      // A single letter passes, so a layout gets through only by asking again for one at a time.
      if (letters.length > 1) throw new Error('Substitution type 81 is not supported');
      return [{ index: 1, advanceWidth: 500 }];
    },
  });
  const layout = { text: 'ⲁⲃ', size: 72, spacing: 1, direction: '', horizontal: '', vertical: '' };
  const { advance } = layOut({ read } as unknown as FoundFont, { ...layout, steps: 2 });
  // Two letters of 500 units make 1000, which is one em here, and an em measures 100 at size 72.
  // Kerning of 0 and spacing of 1 add nothing.
  expect(advance).toEqual([100, 0]);
});

test('marks stay on their letters, however far these are apart', async () => {
  const source = `use <forms.ttf>
    for (way = ["", "ttb"]) let (m = textmetrics("ก่ก่", 72, "Forms", way, spacing = 2))
      echo(m.size[0], m.ascent);`;
  const { echo } = await renderModel(source, { binaryFiles: new Map([['forms.ttf', forms]]) });
  // Side by side, the doubled spacing widens the text to 110; one below the other, it stays 30
  // wide. A mark that was spaced like a letter of its own would change these sizes.
  expect(echo).toBe('110, 85\n30, 85\n');
});

test('accents join their letters', async () => {
  const [typed, composed] = ['Zoe\u0308', 'Zo\u00EB'].map((text) =>
    renderModel(`text("${text}");`),
  );
  // An "e" with a combining diaeresis has to give the very outlines of the single character "ë".
  expect((await typed!).bytes).toEqual((await composed!).bytes);
});

test('a model writes with the first font of a collection', async () => {
  const file = new URL('../../../kestrelio/src/text/fixtures/two.ttc', import.meta.url);
  const { diagnostics, area } = await renderModel('use <two.ttc>\ntext("O", font = "First");', {
    binaryFiles: new Map([['two.ttc', new Uint8Array(readFileSync(file))]]),
  });
  expect(diagnostics).toEqual([]);
  expect(area).toBeGreaterThan(0);
});
