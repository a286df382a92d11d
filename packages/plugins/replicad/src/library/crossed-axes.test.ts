/*
 * Runs small models to check that turning a whole profile around an axis through it fails with
 * words about both sides, while an outline that only touches the axis turns without an error.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

// The last two outlines reach just up to the axis, so their models must get as far as their own
// throw.
test.for([
  ["outline.sketchOnPlane('XZ').revolve()", 'on both sides'],
  ["outline.cut(drawCircle(1)).sketchOnPlane('XZ').revolve()", 'on both sides'],
  [
    "outline.translate(50, 0).sketchOnPlane('XZ').revolve('Z', { origin: [50, 0, 0] })",
    'on both sides',
  ],
  ["outline.translate(10, 0).sketchOnPlane('XZ').revolve(); throw new Error('the end')", 'the end'],
  [
    "outline.sketchOnPlane('XZ').revolve('Z', { origin: [10, 0, 0] }); throw new Error('the end')",
    'the end',
  ],
] as const)('%s: %s', async ([code, words]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { drawCircle, drawRectangle } from 'replicad';
      const outline = drawRectangle(20, 10);
      export default () => { ${code}; };`,
  });
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining(words), location: { startLineNumber: 4 } }],
  });
});
