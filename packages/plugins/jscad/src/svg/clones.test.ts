import { measurements } from '@jscad/modeling';
import { expect, test } from 'vitest';
import { read } from '../required-files.ts';

test.each([
  ['x="0" y="0" transform="translate(20,10)" xlink:href="#leaf"', [20, -10]], // as Inkscape writes it
  ['x="5" y="3" transform="scale(2)" href="#leaf"', [10, -6]],
  ["href='#leaf' xlink:href='#leaf' y='7'", [0, -7]],
])('a clone with %s lies where a browser draws it', (attributes, place) => {
  const svg = `<svg viewBox="0 0 90 60" width="90mm" height="60mm">
    <defs><rect id="leaf" width="9" height="4"/></defs><use ${attributes}/></svg>`;
  const [[left], [, top]] = measurements.measureBoundingBox(read('a.svg', svg) as never);
  expect([left, top].map(Math.round)).toEqual(place);
});
