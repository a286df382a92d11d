/*
 * Runs small models in a kernel and checks which of them are warned that a turned sketch became
 * flat. A case gives the code and the messages expected. The sketches differ in their plane and
 * axis: flat are those whose plane is at right angles to the axis.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

const flat = expect.stringMatching(/^This sketch was turned within its own plane.*\('XZ'\)\.$/);

test.for([
  ['an outline on the usual plane', 'outline.sketchOnPlane().revolve()', [flat]],
  ['a ring far above the floor', "ring.sketchOnPlane('XY', 333.3).revolve()", [flat]],
  [
    'an upright outline, about the way it faces',
    "outline.sketchOnPlane('XZ').revolve([0, 1, 0])",
    [flat],
  ],
  ['an upright outline', "outline.sketchOnPlane('XZ').revolve()", []],
  [
    'an outline on the floor, about an axis there',
    'outline.sketchOnPlane().revolve([0, 1, 0])',
    [],
  ],
  [
    'an outline on the floor, about an axis with a name',
    "outline.sketchOnPlane().revolve('Y')",
    [],
  ],
  ['an upright outline, about such an axis', "outline.sketchOnPlane('XZ').revolve('Y')", [flat]],
  ['an upright bare wire', "new Sketch(outline.sketchOnPlane('XZ').wire).revolve()", []],
] as const)('of %s, only a flat result is told', async ([, code, told]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { drawCircle, drawRectangle, Sketch } from 'replicad';
      const outline = drawRectangle(4, 2).translate(10, 0);
      const ring = drawCircle(4).translate(10, 0).cut(drawCircle(2).translate(10, 0));
      export default () => { ${code}; throw new Error('the end'); };`,
  });
  // The model throws at its end, so that evaluate rejects and carries its issues. A flat case
  // expects two of them, the error and then the warning; the others expect the error alone, and a
  // needless warning makes the list too long.
  const issues = ['the end', ...told].map((message) => ({ message }));
  await expect(evaluate('a.ts')).rejects.toMatchObject({ issues });
});
