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
        throw new Error([bar().rotate(90, [0, 0, 0], 'X'), bar().rotate(90, 'X')].map(heightOf));
      };`,
  });
  const message =
    "rotate(90, 'X') turns the part around z. The axis comes third: rotate(90, [0, 0, 0], 'X').";
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: '2,30' }, { message }],
  });
});
