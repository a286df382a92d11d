/*
 * Reads small drawings, each with one awkward way of writing a shape, and checks that the first
 * outline comes back closed and with the right area. A second test reads drawings in turn, to show
 * that nothing is kept between reads.
 */
import { geometries, maths } from '@jscad/modeling';
import { expect, test } from 'vitest';
import { read } from './required-files.ts';

test.each([
  ['a square with exponents', '<path d="m 10,10 20,1e-5 -1.5e-6,20 -20,0 z"/>', 400],
  ['a circle whose flags touch', '<path d="M5 30a10 10 0 0120 0 10 10 0 01-20 0z"/>', 312],
  ['a square that ends where it began', '<path d="m5 5h10v10h-10v-10m20 0h4v4"/>', 100],
  [
    'a square with lines that lead nowhere',
    '<path d="M5,5h10c0,0,0,0,0,0v10H5L5,5L5,5l0,0z"/>',
    100,
  ],
  ['a polygon', '<polygon class="a" points="10,10 60,10 60,50 10,50 "/>', 2000],
  ['a triangle without commas', "<polygon points='10 10 60-5 60 50'/>", 1375],
])('%s is a closed outline of its size', (_, shape, area) => {
  // The viewBox and the millimetres agree, so one unit is one millimetre and the areas can be
  // worked out from the path data.
  const svg = `<svg viewBox="0 0 90 60" width="90mm" height="60mm">${shape}</svg>`;
  const [outline] = read('a.svg', svg) as geometries.path2.Path2[];
  expect(outline!.isClosed).toBe(true);
  // The sign of an area depends on which way round the outline runs, which doesn't matter here.
  const size = Math.abs(maths.utils.area(geometries.path2.toPoints(outline!)));
  // As a ratio, the tolerance grows with the shape: 0.05 % either way, so 400 may be off by 0.2.
  expect(size / area).toBeCloseTo(1, 3);
});

test('a drawing has nothing of the one that was read before it', () => {
  const drawn = (shape: string) => read('a.svg', `<svg viewBox="0 0 9 9">${shape}</svg>`);
  expect(drawn('<path id="a" d="M1 1h5v5z"/>')).toHaveLength(1);
  expect(drawn('<use xlink:href="#a"/>')).toHaveLength(0);
  expect(() => read('b.svg', '<p/>')).toThrow('no valid SVG data');
});
