/*
 * Runs short model snippets in a kernel and checks which warnings they leave. Every snippet ends
 * by throwing, so the issues can be read from the rejection.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

// An empty list means that no warning may come. `[2, 5].map(drawCircle)` is such a case, though it
// calls `drawCircle(2, 0, [2, 5])`.
test.for([
  ['box(9).cut(box(3), box(2))', ['cut() takes one shape at a time']],
  ['box(9).fuse(box(3), box(2))', ['fuse() takes one shape at a time']],
  ['drawCircle(9).cut(drawCircle(3), drawCircle(2))', ['cut() takes one shape at a time']],
  ["box(9).cut(box(3), { optimisation: 'none' }).cut(box(2))", []],
  ['[box(9), box(3)].reduce((one, other) => one.fuse(other))', []],
  ['drawCircle(2,5).sketchOnPlane().extrude(3)', ['Of (2, 5) only the first number counts']],
  ['drawCircle(2).sketchOnPlane().extrude(3,5)', ['Of (3, 5) only the first number counts']],
  ['drawCircle(2).offset(0,5)', ['Of (0, 5) only the first number counts']],
  ['draw().hLine(2,5)', ['Of (2, 5) only the first number counts']],
  ['makeCylinder(2,5, 10, [0, 0, -1])', ['Of (2, 5, 10) only the first 2 numbers count']],
  ['box(9).translate(1, 2, 3); drawRectangle(9, 8, 1).translate(1, 2)', []],
  ['[2, 5].map(drawCircle)', []],
] as const)('what an operation passes over is told: %s', async ([code, told]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { draw, drawCircle, drawRectangle, makeBox, makeCylinder } from 'replicad';
      const box = (size) => makeBox([0, 0, 0], [size, 4, 4]);
      export default () => { ${code}; throw new Error('the end'); };`,
  });
  // The thrown error comes first and the warnings follow. The lists must be equally long, so an
  // unexpected warning fails the test too.
  const issues = ['the end', ...told].map((text) => ({ message: expect.stringContaining(text) }));
  await expect(evaluate('a.ts')).rejects.toMatchObject({ issues });
});
