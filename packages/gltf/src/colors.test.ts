/*
 * Checks how written colours are read, which ones are refused, and the conversion to linear light.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { normalizeColor, srgbHexToLinearTuple } from './colors.ts';

// Channels out of range are clamped: in the `rgba` row 300 becomes ff and -4 becomes 00, while 50%
// is 127.5, rounded to 128, or 80.
for (const [written, color, alpha] of [
  ['#f80', '#ff8800', 1],
  ['#F808', '#ff8800', 0x88 / 255],
  ['#ff880000', '#ff8800', 0],
  [' SteelBlue ', '#4682b4', 1],
  ['transparent', '#000000', 0],
  ['rgb(255, 136, 0)', '#ff8800', 1],
  ['rgba(300, 50%, -4, .5)', '#ff8000', 0.5],
  ['rgb(255 136 0 / 25%)', '#ff8800', 0.25],
  ['hsl(210deg 50% 40%)', '#336699', 1],
] as const) {
  test(`reads "${written}" as ${color} with alpha ${alpha}`, () => {
    assert.deepEqual(normalizeColor(written), { color, alpha });
  });
}

test('names a colour that it cannot read', () => {
  // "toString" makes sure that a property every object inherits is not taken for a colour name.
  for (const written of ['', 'blurple', '#12345', 'rgb(1, 2)', 'rgb(a, b, c)', 'toString']) {
    assert.throws(() => normalizeColor(written), {
      message: `Unknown colour "${written}". Use a CSS colour name, "#rrggbb", "rgb(...)" or "hsl(...)".`,
    });
  }
});

test('converts colours to linear light', () => {
  // Green is 128 / 255, about 0.502, which the curve takes to about 0.216.
  const [red, green, blue, alpha] = srgbHexToLinearTuple('#ff8000', 0.5);
  assert.deepEqual([red, blue, alpha], [1, 0, 0.5]);
  assert.ok(Math.abs(green - 0.2158605) < 1e-6);
});
