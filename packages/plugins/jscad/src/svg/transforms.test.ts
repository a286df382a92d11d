/*
 * Runs a model that requires a drawing, and checks where a transformed rectangle ends up, or that
 * the drawing is refused. The model leaves the measured box on the global object, where the helper
 * picks it up once the model has been evaluated and rendered. Each transform is tried on the shape
 * itself and on a group around it.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from '../index.ts';

/** The box around a leaf of 10 × 4 mm that lies at (50, 50), in millimetres from the drawing's left lower corner. */
async function boxOf(leaf: string): Promise<number[][]> {
  // The slanted clip path has to be left out before transforms are rewritten, or every case here
  // would fail with the error for slanted shapes.
  const { evaluate, render } = await startKernel(jscad(), {
    'a.js': `
      const { measureBoundingBox } = require('@jscad/modeling').measurements;
      exports.main = () => {
        const shapes = require('./leaf.svg');
        globalThis.box = measureBoundingBox(...shapes);
        return shapes;
      };`,
    'leaf.svg': `<svg viewBox="0 0 100 100" width="100mm" height="100mm">
      <defs><clipPath><rect width="9" height="9" transform="skewX(30)"/></clipPath></defs>${leaf}</svg>`,
  });
  await render(await evaluate('a.js'));
  const { box } = globalThis as unknown as { box: readonly (readonly number[])[] };
  // The drawing reaches from -100 to 0 in y, so adding its height measures from the lower corner:
  // a leaf from 50 to 54 down the page lies at 46 to 50.
  return box.map(([x = 0, y = 0]) => [
    Math.round(x * 100) / 100,
    Math.round((y + 100) * 100) / 100,
  ]);
}

/**
 * The tag is left open so that a test can add a transform before closing it.
 */
const rect = '<rect x="50" y="50" width="10" height="4"';

// Transforms apply from right to left: "rotate(90 50 50) translate(5)" first moves the leaf 5 to
// the right, and the turn makes that 5 down, from 40 to 35.
test.for([
  [
    '',
    [
      [50, 46],
      [60, 50],
    ],
  ],
  [
    'rotate(90,50,50)',
    [
      [46, 40],
      [50, 50],
    ],
  ],
  [
    'rotate(90 50 50) translate(5)',
    [
      [46, 35],
      [50, 45],
    ],
  ],
  [
    'matrix(0,1,-1,0,100,0)',
    [
      [46, 40],
      [50, 50],
    ],
  ],
  [
    'matrix(-1,0,0,1,100,0)',
    [
      [40, 46],
      [50, 50],
    ],
  ],
  [
    'translate(-50,-50) scale(2)',
    [
      [50, 42],
      [70, 50],
    ],
  ],
] as const)(
  'a leaf with the transform "%s" lies where a browser draws it',
  async ([transform, box]) => {
    expect(await boxOf(`${rect} transform="${transform}"/>`)).toEqual(box);
    // The inner group changes nothing, but the transform must still reach the leaf through it, and
    // be read from single quotes.
    expect(
      await boxOf(`<g transform='${transform}'><g transform="scale(1)">${rect}/></g></g>`),
    ).toEqual(box);
  },
);

test('a slanted leaf is refused', async () => {
  // The message repeats the transform as it was written, so that it can be found in the drawing.
  await expect(boxOf(`${rect} transform="skewX(30)"/>`)).rejects.toThrow(
    'it slants shapes by "skewX(30)"',
  );
});
