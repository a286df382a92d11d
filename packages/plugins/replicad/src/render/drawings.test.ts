/*
 * Renders drawings with a real single-threaded kernel, loaded once for all tests, and looks for
 * dashed paths in the SVG text. The cases cover hidden edges that visible ones cover in part, and
 * a dashed outline that has to stay because of its colour.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing } from 'replicad';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../library/load-library.ts';
import { renderSvgDocument } from './drawings.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { draw, drawProjection, drawRectangle, makeBaseBox, makeCylinder } = library;

const wall = makeBaseBox(5, 30, 30).translate(-17.5, 0, 0);
/**
 * A radius of 4 around x = 5 puts the walls of the hole at x = 1 and x = 9. It starts below the
 * plate and ends above it, so it goes right through.
 */
const hole = makeCylinder(4, 10, [5, 0, -1]);
const bracket = drawProjection(makeBaseBox(40, 30, 5).cut(hole).fuse(wall), 'front');

test.for<[string, { visible: Drawing; hidden: Drawing }, string[]]>([
  ['the walls of a hole are', bracket, ['M 1 0 L 1 -5', 'M 9 0 L 9 -5']],
  [
    'what goes on beyond a visible one is',
    {
      visible: draw([2, 0]).lineTo([4, 0]).lineTo([4, 3]).done(),
      hidden: draw([0, 0]).lineTo([10, 0]).done(),
    },
    ['M 0 0 L 2 0', 'M 4 0 L 10 0'],
  ],
])('of the hidden edges, %s drawn dashed', ([, { visible, hidden }, expected]) => {
  const dashed = { shape: hidden, name: 'Hidden', strokeType: 'dashes' };
  const svg = renderSvgDocument([dashed, { shape: visible, name: 'Visible' }], library);
  // Takes the "d" only of paths that have a dash pattern later in the same tag.
  const paths = Array.from(svg.matchAll(/<path d="([^"]+)"[^>]* stroke-dasharray/g), ([, d]) => d);
  expect(paths).toEqual(expected);
});

test('a dashed line in a colour of its own marks the edge of a board', () => {
  const board = { shape: drawRectangle(60, 30), name: 'Board' };
  const veneer = {
    shape: drawRectangle(60, 30),
    name: 'Veneer',
    strokeType: 'dashes',
    color: 'red',
  };
  expect(renderSvgDocument([board, veneer], library)).toContain('stroke-dasharray');
});
