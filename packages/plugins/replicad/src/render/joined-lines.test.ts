/*
 * Projects solids with a real kernel and joins the visible lines, as the SVG renderer does. The
 * tests then check which outlines are closed, how large they are, and how many open ones remain.
 * Widths and heights are compared as approximate numbers.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Sketch } from 'replicad';
import { expect, test } from 'vitest';
import { outlinesOf } from '../library/drawing-state.ts';
import { areasOf } from '../library/drawings/areas.ts';
import { loadReplicadLibrary } from '../library/load-library.ts';
import { joinLines } from './joined-lines.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { drawCircle, drawProjection, drawRoundedRectangle, makeBaseBox, makeCylinder } = library;

const board = makeBaseBox(774, 294, 19);
const groove = makeBaseBox(19, 400, 19).translate(0, 0, 12);
/**
 * The groove is longer than the board is deep, so each cut leaves through both long sides. Clones
 * keep the plain board and the groove as they were for the next cut and the other cases.
 */
const grooved = [-200, 0, 200].reduce(
  (part, x) => part.cut(groove.clone().translate(x, 0, 0)),
  board.clone(),
);
const rounded = grooved.clone().fillet(20, (edges) => edges.inDirection('Z').ofLength(19));
const tenon = makeBaseBox(30, 30, 10).translate(110, 0, 5);
const rod = makeBaseBox(60, 10, 10).fillet(5, (edges) => edges.inDirection('X'));
const tube = (drawCircle(4).translate(20, 15).sketchOnPlane('XZ') as Sketch).revolve();
const upright = drawRoundedRectangle(40, 50, 4).sketchOnPlane('XZ') as Sketch;
const turned = upright.extrude(7).rotate(5);
const beaded = makeCylinder(20, 30).fuse(tube.clone());

// Each case has a part, the side it is seen from, the size of its outline, and the number of
// further lines. Three grooves seen from above leave two edges each, which makes 6. The turned
// plate is 40 * sin 5° + 7 * cos 5° = 10.46 wide.
test.for([
  ['a board from its front', board, 'front', [774, 19], 0],
  ['a grooved board from its front', grooved, 'front', [774, 19], 0],
  ['a grooved board from above', grooved, 'XY', [774, 294], 6],
  ['a board with rounded corners from its end', rounded, 'YZ', [294, 19], 2],
  ['a board with a tenon from above', makeBaseBox(200, 60, 20).fuse(tenon), 'XY', [225, 60], 1],
  ['a pin with a bead around it', beaded, 'front', [48, 30], 3],
  ['a ring from its front', tube, 'front', [48, 8], 0],
  ['a plate that is turned a little', turned, 'YZ', [10.46, 50], 3],
  ['a bar rounded by exactly what fits', rod, 'front', [60, 10], 1],
] as const)('%s has one closed outline around it', ([, part, side, size, lineCount]) => {
  const outlines = joinLines(
    library,
    areasOf(library, outlinesOf(drawProjection(part, side).visible)).flat(),
  );
  const closed = outlines.filter((outline) => outline.isClosed());
  // The list has one entry, so a second closed outline would fail here too.
  expect(closed.map(({ boundingBox: { width, height } }) => [width, height])).toEqual([
    size.map((length) => expect.closeTo(length)),
  ]);
  expect(outlines).toHaveLength(1 + lineCount);
});

// The groove ends at x = 50, the centre of the hole, so their lines meet. The circle still has to
// come out as an outline of its own, 16 wide for a radius of 8.
test('a hole at the end of a groove can still be drilled', () => {
  const part = makeBaseBox(200, 100, 19)
    .cut(makeBaseBox(100, 12, 19).translate(0, 0, 12))
    .cut(makeCylinder(8, 40, [50, 0, -5]));
  const outlines = joinLines(
    library,
    areasOf(library, outlinesOf(drawProjection(part, 'XY').visible)).flat(),
  );
  const closed = outlines.filter((outline) => outline.isClosed());
  expect(closed.map(({ boundingBox: { width, height } }) => [width, height])).toEqual([
    [expect.closeTo(200), expect.closeTo(100)],
    [expect.closeTo(16), expect.closeTo(16)],
  ]);
});
