import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../library/load-library.ts';
import { joinLines } from './joined-lines.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { drawProjection, makeBaseBox } = library;

const board = makeBaseBox(774, 294, 19);
const groove = makeBaseBox(19, 400, 19).translate(0, 0, 12);
const grooved = [-200, 0, 200].reduce(
  (part, x) => part.cut(groove.clone().translate(x, 0, 0)),
  board.clone(),
);
const rounded = grooved.clone().fillet(20, (edges) => edges.inDirection('Z').ofLength(19));

test.for([
  ['a board from its front', board, 'front', [774, 19], 0],
  ['a grooved board from its front', grooved, 'front', [774, 19], 0],
  ['a grooved board from above', grooved, 'XY', [774, 294], 6],
  ['a board with rounded corners from its end', rounded, 'YZ', [294, 19], 2],
] as const)('%s has one closed outline around it', ([, part, side, size, lineCount]) => {
  const outlines = joinLines(library, drawProjection(part, side).visible);
  const closed = outlines.filter((outline) => outline.isClosed());
  expect(closed.map(({ boundingBox: { width, height } }) => [width, height])).toEqual([
    size.map((length) => expect.closeTo(length)),
  ]);
  expect(outlines).toHaveLength(1 + lineCount);
});
