/*
 * Reads drawings whose outlines are written in awkward ways, or lie beside things that aren't
 * shown, and compares the areas of the closed ones with those drawn. Areas are whole numbers in
 * the order of the outlines, so one that is lost, left open or drawn though hidden changes the
 * list. A last check keeps closing edges long enough for extrusion, and a separate test reads
 * several drawings in turn.
 */
import { geometries, maths } from '@jscad/modeling';
import { expect, test } from 'vitest';
import { read } from '../required-files.ts';

// How near an end must be to count as closed depends on the size. The square that ends at 5.02 has
// a gap of 0.02 and a size of 14.14, its diagonal: without a "z" 0.003 * 14.14 = 0.042 is allowed,
// so it closes. With a "z" only 0.0042 is, which is why that case ends at 5.002.
test.each([
  ['a square with exponents', '<path d="m 10,10 20,1e-5 -1.5e-6,20 -20,0 z"/>', [400]],
  ['a circle whose flags touch', '<path d="M5 30a10 10 0 0120 0 10 10 0 01-20 0z"/>', [313]],
  [
    'half a circle that reaches further than its radius',
    '<path d="M5 30a10 10 0 0 1 20.01 0z"/>',
    [157],
  ],
  ['a square that ends where it began', '<path d="m5 5h10v10h-10v-10m20 0h4v4"/>', [100]],
  ['a square that ends beside its start', '<path d="M5 5h10v10H5V5.02"/>', [100]],
  ['a square with a rounded end', '<path d="M1 1zM5 5h10v10H5V5.002z"/>', [100]],
  ['a square of tiny units', '<path d="M0 0h5e-5v5e-5h-5e-5z" transform="scale(2e5)"/>', [100]],
  [
    'a square with escaped line breaks',
    '<path d="m5 5h10v10&#xD;&#xA;h-10v-10&#9;m20 0h4v4"/>',
    [100],
  ],
  [
    'a square with lines that lead nowhere',
    '<path d="M5,5h10c0,0,0,0,0,0v10H5L5,5L5,5l0,0z"/>',
    [100],
  ],
  ['two triangles that meet in their start', '<path d="M20 20l10 5v-5h-10l-10 10h10z"/>', [25, 50]],
  ['two squares without a second start', '<path d="M20 20h10v10h-10zv-20h-20v20z"/>', [100, 400]],
  [
    'what a mask leaves of a square',
    '<mask id="m"><path d="M0 0h90v60H0z"/></mask><clipPath id="c"/><path d="M5 5h10v10H5z"/><clipPath/>',
    [100],
  ],
  ['a square between comments', '<!-- <mask> --><path d="M5 5h10v10H5z"/><!-- </mask> -->', [100]],
  [
    'what is shown beside hidden layers',
    `<g style="opacity:1;display:none"><g><path d="M0 0h90v60H0z"/></g><defs><rect id="a"/></defs>
      <path id="b" d="M0 0h10v10H0z"/></g><g style="display:inline"><path d="M5 5h20v10H5z"/></g>
      <path display="none" d="M0 0h90v60H0z"/><defs><g display="none"/></defs><use href="#b"/>`,
    [200, 100],
  ],
  [
    'what is shown beside a layer that a class hides',
    `<style type="text/css">.st0,.st2{display:none;} .st1{display:inline;fill:#f00;}</style>
      <g class="st0"><path class="st1" d="M0 0h90v60H0z"/></g><path class="st1" d="M5 5h20v10H5z"/>`,
    [200],
  ],
  [
    'what is visible beside and within what is not',
    `<rect width="9" height="9" visibility="hidden"/><style>.a{visibility:collapse}</style>
      <g class="a"><path d="M0 0h90v60H0z"/><path visibility="visible" d="M5 5h20v10H5z"/></g>`,
    [200],
  ],
  ['a polygon', '<polygon class="a" points="10,10 60,10 60,50 10,50 "/>', [2000]],
  ['a triangle without commas', "<polygon points='10 10 60-5 60 50'/>", [1375]],
  ['a line that ends where it began', '<polyline points="10 10 60-5 60 50 10 10"/>', [1375]],
  ['a round rectangle', '<rect width="10" height="10" rx="5"/>', [78]],
  ['an upright slot', '<rect x="7" width="10" height="30" ry="5"><title>a</title></rect>', [278]],
  ['a rectangle with flat corners', '<rect width="40" height="20" rx="20" ry="2"/>', [763]],
])('%s is closed where it began, and as large as drawn', (_, shapes, areas) => {
  const svg = `<svg viewBox="0 0 90 60" width="90mm" height="60mm">${shapes}</svg>`;
  // Open lines are left out, since some cases hold them on purpose, such as the "m20 0h4v4" after
  // a square. An outline that should have been closed is then missing from the areas.
  const outlines = (read('a.svg', svg) as geometries.path2.Path2[]).filter((one) => one.isClosed);
  const points = outlines.map((one) => geometries.path2.toPoints(one));
  // Curves become corners, so a circle of radius 10 comes out a little below its 314.16.
  const sizes = points.map((corners) => Math.round(Math.abs(maths.utils.area(corners))));
  expect(sizes).toEqual(areas);
  // A closed outline has an edge from its last corner back to the first that isn't listed as a
  // point. If the start were repeated at the end, this edge would have almost no length.
  const lastEdges = points.map((corners) => maths.vec2.distance(corners[0]!, corners.at(-1)!));
  expect(Math.min(...lastEdges)).toBeGreaterThan(0.01); // a shorter one can't be extruded
});

// The second drawing refers to an id that only the first one had, so a shape there would be left
// over from the first. The third has no drawing in it and must throw instead of returning earlier
// shapes.
test('a drawing has nothing of the one that was read before it', () => {
  const drawn = (shape: string) => read('a.svg', `<svg viewBox="0 0 9 9">${shape}</svg>`);
  expect(drawn('<path id="a" d="M1 1h5v5z"/>')).toHaveLength(1);
  expect(drawn('<use xlink:href="#a"/>')).toHaveLength(0);
  expect(() => read('b.svg', '<p/>')).toThrow('no valid SVG data');
});
