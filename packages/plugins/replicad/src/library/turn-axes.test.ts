/*
 * Turns a bar of 1 × 2 × 30 in three ways and reads the results from the heights in a thrown
 * error.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

test('an axis in the place of a point is told, and one behind it turns the part', async () => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { makeBox } from 'replicad';
      const heightOf = (part) => Math.round(part.boundingBox.depth);
      const bar = () => makeBox([0, 0, 0], [1, 2, 30]);
      export default () => {
        const turned = [[[0, 0, 0], 'X'], ['x'], ['Z']].map((around) => bar().rotate(90, ...around));
        throw new Error(turned.map(heightOf));
      };`,
  });
  // Only 'x' warns: its bar stays 30 high, as with 'Z', while the turn around X lays the bar down
  // to a height of 2.
  const message =
    "rotate(90, 'x') turns the part around z. The axis comes third: rotate(90, [0, 0, 0], 'X').";
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: '2,30,30' }, { message }],
  });
});
