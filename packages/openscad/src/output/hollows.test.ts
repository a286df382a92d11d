/*
 * Counts the nodes of the output: a hollow joins the body around it, while a separate solid gets
 * its own. In the second case the hollow lies in the boxes of both frame and ball.
 */
import { readGlbJson } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';

test.each([
  ['a hollow box', 'difference() { cube(20); translate([2, 2, 2]) cube(16); }', 1],
  [
    'a frame around a hollow ball',
    `difference() { cube([50, 50, 10]); translate([5, 5, -1]) cube([40, 40, 12]); }
     translate([25, 25, 5]) difference() { sphere(5); sphere(3); }`,
    2,
  ],
  ['a ball within a hollow one', 'difference() { sphere(9); sphere(7); } sphere(3);', 2],
])('the inside of %s is no part of its own', async (_, source, count) => {
  const { bytes } = await renderModel(source);
  expect(readGlbJson(bytes).nodes).toHaveLength(count);
});
