/*
 * Checks that a drawing keeps its shape whatever width and height are written, by measuring a
 * rectangle of 200 × 100 units in millimetres. The smaller scale counts: 60 mm for 300 units is
 * 0.2, 15 mm for 150 is 0.1, so the rectangle becomes 20 × 10.
 */
import { measurements } from '@jscad/modeling';
import { expect, test } from 'vitest';
import { read } from '../required-files.ts';

// Pixels are taken at 90 to the inch: 200 units * 213 / 300 * 25.4 / 90 is about 40 mm.
test.each([
  ['width="60mm" height="30mm"', [40, 20]],
  ['width="60mm" height="90mm"', [40, 20]], // a browser leaves room above and below
  ['height="15mm" width="60mm"', [20, 10]],
  ['width="6cm"', [40, 20]],
  ["height='30mm'", [40, 20]],
  ['width="100%" height="30mm"', [40, 20]],
  ['width="213px" height="213"', [40, 20]],
  ['width="60mm" height="90mm" preserveAspectRatio="none"', [40, 60]],
])('a drawing of 300 × 150 units with %s keeps its shape', (size, expected) => {
  // The "stroke-width" must not be taken for the width of the drawing.
  const svg = `<svg ${size} viewBox="0 0 300 150" stroke-width="2"><rect width="200" height="100"/></svg>`;
  const [[x, y] = [], [u, v] = []] = measurements.measureBoundingBox(read('a.svg', svg) as never);
  expect([u! - x!, v! - y!].map(Math.round)).toEqual(expected);
});
