/*
 * Sweeps a circle with a radius of 10 along paths with different bends, and checks which of them
 * bring a warning. The model throws at its end, so that evaluate rejects and its issues show the
 * warning after that error.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from '../index.ts';

/**
 * A quarter circle with a radius of 6 joins two straight lines.
 */
const right = 'draw().vLine(60).tangentArc(6, 6).hLine(60)';
const left = 'draw().vLine(60).tangentArc(-6, 6).hLine(-60)';
// A rail moved 8 inwards reaches 10 + 8 = 18 mm, and one moved outwards only 10 - 8 = 2, less than
// the radius of 6. A bend of 10 is just wide enough for the tube.
test.for([
  ['a tube', right, 'circle', 'reaches 10 mm to the inside of a bend with a radius of 6 mm'],
  ['a tube that bends to the left', left, 'circle', 'reaches 10 mm'],
  ['a rail on the inside', right, 'circle.translate(8, 0)', 'reaches 18 mm'],
  ['a rail on the inside of a left bend', left, 'circle.translate(-8, 0)', 'reaches 18 mm'],
  ['a rail on the outside', right, 'circle.translate(-8, 0)'],
  ['a rail on the outside of a left bend', left, 'circle.translate(8, 0)'],
  [
    'an arc through three points',
    'draw().vLine(9).threePointsArcTo([12, 9], [6, 15])',
    'circle',
    '6 mm',
  ],
  ['a bend as wide as the tube', 'draw().vLine(60).tangentArc(10, 10)', 'circle'],
  [
    'an outline at the path’s end',
    'draw().threePointsArcTo([60, 0], [30, 30])',
    'circle.translate(60, 0)',
  ],
  ['a corner', 'draw().vLine(60).hLine(60)', 'circle'],
] as const)('of %s, only a bend that is too tight is told', async ([, path, outline, words]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { draw, drawCircle } from 'replicad';
      const circle = drawCircle(10);
      export default () => {
        ${path}.done().sketchOnPlane('XZ').sweepSketch((plane) => ${outline}.sketchOnPlane(plane));
        throw new Error('the end');
      };`,
  });
  // Without words the list holds the thrown error alone, so an unwanted warning fails the case.
  const told = words ? [{ message: expect.stringContaining(words) }] : [];
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [{ message: 'the end' }, ...told],
  });
});
