/*
 * Runs one small model per case through the kernel, and expects a sweep or a loft with an unfit
 * profile to fail with words that tell what to write instead. Each case only fills in the returned
 * expression.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

test.for([
  [
    'path.sweepSketch((plane) => ring.sketchOnPlane(plane))',
    'A sweep takes an outline without holes',
  ],
  ['path.sweepSketch(() => circle)', '".sketchOnPlane(plane)"'],
  ['path.sweepSketch(circle.sketchOnPlane())', '(plane) => outline.sketchOnPlane(plane)'],
  [
    'circle.sketchOnPlane().loftWith(ring.sketchOnPlane("XY", 9))',
    'A loft takes an outline without holes',
  ],
  ['circle.sketchOnPlane().loftWith([circle])', '".sketchOnPlane('],
] as const)('%s is refused: %s', async ([code, words]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { draw, drawCircle } from 'replicad';
      export default () => {
        const path = draw().vLine(9).done().sketchOnPlane('XZ');
        const circle = drawCircle(5);
        const ring = circle.cut(drawCircle(4));
        return ${code};
      };`,
  });
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining(words), location: { startLineNumber: 7 } }],
  });
});
