/*
 * Reads drawings with clones, symbols and nested drawings, and compares the box around each shape
 * with the place where a browser draws it. Places are written as "left top right bottom" in the
 * units of the drawing, with y going down. They are listed in the order of the shapes, so a case
 * also fails when a shape is missing, doubled or out of turn.
 */
import { measurements } from '@jscad/modeling';
import { expect, test } from 'vitest';
import { read } from '../required-files.ts';

const leaf = '<path id="leaf" d="M1 2h9v4h-9z"/>';
const box = '<symbol id="box" viewBox="10 10 20 20"><path d="M12 12h16v16h-16z"/></symbol>';
/**
 * The rest of an opening tag and its content: a case writes "<svg" with a place and a size before
 * it, and the end tag after it.
 */
const inner = 'viewBox="0 0 30 30"><path d="M1 1h20v10h-20z"/>';

// The places are those of Chromium.
test.each([
  [
    'as Inkscape writes it',
    `<defs>${leaf}</defs><use x="0" y="0" transform="translate(20,10)" xlink:href="#leaf"/>`,
    ['21 12 30 16'],
  ],
  [
    'with a place and a scale',
    `<defs>${leaf}</defs><use x="5" y="3" transform="scale(2)" href="#leaf"/>`,
    ['12 10 30 18'],
  ],
  ['before its original', `<use href='#leaf' y='7'></use>${leaf}`, ['1 9 10 13', '1 2 10 6']],
  ['placed in percent', `${leaf}<use href="#leaf" x="20%" y="50%"/>`, ['1 2 10 6', '41 52 50 56']],
  [
    'of a clone',
    `<use href="#b" y="30"/><defs>${leaf}<use id="b" href="#leaf" x="50"/></defs>`,
    ['51 32 60 36'],
  ],
  ['of a layer that is hidden', `<g display="none">${leaf}</g><use href="#leaf"/>`, ['1 2 10 6']],
  [
    'that is hidden, and of something hidden',
    `${leaf}<use href="#leaf" x="9" display="none"/><path id="a" display="none" d="M0 0h9v9z"/><use href="#a"/>`,
    ['1 2 10 6'],
  ],
  [
    'of itself or of nothing',
    `${leaf}<g id="g"><use href="#g"/></g><use href="#x"/><use x="9"/>`,
    ['1 2 10 6'],
  ],
  ['of a symbol', `<use href="#box" x="30" y="40" width="40" height="60"/>${box}`, ['34 54 66 86']],
  ['of a symbol that fills the drawing', `${box}<use href="#box"/>`, ['60 10 140 90']],
  [
    'of a symbol at the edge of its room',
    `${box.replace(' ', ' preserveAspectRatio="xMinYMax" ')}<use href="#box" width="50%" height="20"/>`,
    ['2 2 18 18'],
  ],
  [
    'of a stretched symbol',
    `${box.replace(' ', ' preserveAspectRatio="none" ')}<use href="#box" width="50%" height="20"/>`,
    ['10 2 90 18'],
  ],
  [
    'as a drawing within',
    `${leaf}<svg x="50" y="10" width="60" height="60" ${inner}</svg>${leaf}`,
    ['1 2 10 6', '52 12 92 32', '1 2 10 6'],
  ],
  [
    'as drawings within each other',
    `<svg x="10%" y="10%" width="50%" height="50%" ${inner}<svg x="50%">${leaf}</svg></svg>`,
    ['47 12 80 28', '72 13 87 20'],
  ],
])('a clone lies where a browser draws it: %s', (_, shapes, places) => {
  // In a room of 200 × 100, a box of 20 × 20 units grows by 5 and is centred with 50 left over at
  // each side. So the symbol's path from 12 to 28 spans (12 - 10) * 5 + 50 = 60 to 140 across, and
  // 10 to 90 down.
  const svg = `<svg viewBox="0 0 200 100" width="200mm" height="100mm">${shapes}</svg>`;
  const boxes = (read('a.svg', svg) as never[]).map((shape) =>
    measurements.measureBoundingBox(shape),
  );
  // The y axis of the shapes points up, that of the drawing down. So the upper edge v, negated, is
  // the top, and y becomes the bottom.
  const corners = boxes.map(([[x, y], [u, v]]) => [x, -v, u, -y].map(Math.round).join(' '));
  expect(corners).toEqual(places);
});
