/*
 * Evaluates small models that call a method one step too early, and expects an error that names
 * the missing step. Each case pairs the faulty expression, placed in the default export of "a.ts",
 * with the step to be quoted.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from './index.ts';

test.for([
  ['drawRoundedRectangle(60, 40, 5).extrude(5)', '.sketchOnPlane().extrude(…)'],
  ['outline.revolve()', ".sketchOnPlane('XZ').revolve(…)"],
  ['draw().hLine(5).vLine(5).sketchOnPlane()', '.close()'],
  ['draw().hLine(5).vLine(5).sketchOnPlane()', '.done()'],
  ['outline.loftWith(outline)', ".sketchOnPlane().loftWith(other.sketchOnPlane('XY', 30))"],
  [
    'draw().vLine(5).done().sweepSketch(() => outline)',
    "path.sketchOnPlane('XZ').sweepSketch((plane) => outline.sketchOnPlane(plane))",
  ],
  ['outline.sketchOnPlane().shell(2)', '.extrude(…)'],
] as const)('%s leads to %s', async ([code, step]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { draw, drawCircle, drawRoundedRectangle } from 'replicad';
      const outline = drawCircle(5);
      export default () => ${code};`,
  });
  // The quotes belong to the match, so a step has to be the whole quoted piece of a hint.
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: expect.stringContaining(` is not a function. `) }],
    message: expect.stringContaining(`"${step}"`),
  });
});
