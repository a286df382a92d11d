import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';

const font = Uint8Array.from(readFileSync(new URL('fixtures/drawn.otf', import.meta.url)));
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
  expect(other.volume).not.toBeCloseTo(own.volume);

  const byFile = await renderModel(source.replace('"Drawn"', '"drawn.otf"'), { binaryFiles });
  expect(byFile.diagnostics[0]!.message).toContain('uses are called "Drawn:style=Regular".');

  const signs = await renderModel('linear_extrude(1) text("Żółć → 日本日");');
  expect(signs.diagnostics.map(({ message }) => message)).toEqual([
    'text(): The font Liberation Sans has no letters for "日", "本". Use one that has.',
  ]);

  const damaged = new Map([['fonts/drawn.otf', font.subarray(0, 100)]]);
  const { diagnostics, volume } = await renderModel(source, { binaryFiles: damaged });
  expect(diagnostics[0]!.message).toContain(`"fonts/drawn.otf" can't be read`);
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
  expect(diagnostics.some(({ message }) => message.includes("isn't there"))).toBe(isTold);
});

test('Hebrew begins at the right unless other letters stand beside it, and accents join letters', async () => {
  const drawn = async (text: string, direction = '') => {
    const { bytes } = await renderModel(`text("${text}", direction = "${direction}");`);
    return bytes;
  };
  const plain = (text: string) => drawn(text, 'ltr');
  expect(await drawn('שלום (12)')).toEqual(await plain('(21) םולש'));
  expect(await drawn('שלום Anna')).toEqual(await plain('שלום Anna'));
  expect(await drawn('שלום', 'ltr')).not.toEqual(await drawn('שלום'));
  expect(await drawn('Zoe\u0308')).toEqual(await plain('Zo\u00EB'));
});
