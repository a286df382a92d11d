/*
 * Checks offsets of sketches against areas worked out by hand, along with the number of faces and
 * edges. A table covers the corner styles, holes, arcs and regions that fall apart; each result
 * must also extrude to the right volume. Separate tests cover tight curves, letters, a distance of
 * zero, the renamed option and the errors.
 */
import { expect, test } from 'vitest';
import {
  Circle,
  Ellipse,
  Plane,
  Polygon,
  Rectangle,
  type Sketch,
  Slot,
  Text,
  setWarningHandler,
} from '../index.ts';

const { PI } = Math;
/**
 * An L of area 51 and perimeter 40. Grown by 1, its sides add 40 and overlap by 1 at the inner
 * corner, which makes 90; the five outer corners then add a quarter disc, a unit square or half of
 * one each.
 */
const corner = () => Polygon([0, 0], [10, 0], [10, 3], [3, 3], [3, 10], [0, 10]);
const holed = () => Rectangle(20, 10).cut(Circle(3));
/**
 * The bridge is 2 high, so it vanishes when each side moves in by 1.5, and the 10 by 10 ends
 * shrink to 7 by 7. What remains at its mouths is four `necks`, two on each end.
 */
const dumbbell = () =>
  Rectangle(20, 2).fuse([-10, 10].map((x) => Rectangle(10, 10).translate([x, 0, 0])));
// The gaps between the straight side of a shrunk square and the rounds at the ends of the bridge.
const necks = 1.5 - (Math.sqrt(1.25) + 2.25 * Math.asin(2 / 3)) / 2;
const slanted = new Plane([3, 4, 5], [1, 2, 0], [1, -0.5, 2]);

const moves: [what: string, make: () => Sketch, area: number, faces: number, edges: number][] = [
  ['grows with round corners', () => corner().offset(1), 90 + (5 * PI) / 4, 1, 11],
  ['grows with sharp corners', () => corner().offset(1, { corners: 'sharp' }), 95, 1, 6],
  ['grows with bevelled corners', () => corner().offset(1, { corners: 'chamfer' }), 92.5, 1, 11],
  ['rounds the inner corner when it shrinks', () => corner().offset(-1), 16 - PI / 4, 1, 7],
  ['fills a hole', () => holed().offset(3), 380 + 9 * PI, 1, 8],
  ['narrows a hole', () => holed().offset(1), 260 + PI - 4 * PI, 1, 9],
  ['loses a thin bridge', () => dumbbell().offset(-1.5), 2 * 49 + 4 * necks, 2, 14],
  ['keeps arcs arcs', () => Slot(10, 4).on(slanted).offset(1), 36 + 9 * PI, 1, 4],
  [
    'leaves a hole that touches the outline in a point',
    () =>
      Rectangle(10, 10)
        .cut(Circle(2).translate([2, 0, 0]))
        .offset(-0.5),
    81 - 6.25 * PI,
    1,
    6,
  ],
  ['takes ellipses', () => Ellipse(4, 2).offset(1), 8 * PI + 19.3768964411 + PI, 1, 1],
];
for (const [what, make, area, faces, edges] of moves) {
  test(`an offset ${what}`, () => {
    const moved = make();
    expect(moved.area).toBeCloseTo(area, 4);
    expect([moved.faces().length, moved.edges().length]).toEqual([faces, edges]);
    expect(moved.check()).toEqual([]);
    // One digit less than for the area, since a height of 2 doubles the error.
    expect(moved.extrude(2).volume).toBeCloseTo(2 * area, 3);
  });
}

test('an offset keeps what lies between curves that bend more tightly than it moves', () => {
  // The ellipse's tightest radius is 5 * 5 / 10 = 2.5, less than the 4 it moves, so a plain
  // parallel curve would fold over itself. As a hole in a growing square it shrinks to the same
  // lens.
  const lens = 14.36975; // of the ellipse, all points 4 or more from its border
  const ellipse = Ellipse(10, 5);
  expect(ellipse.offset(-4).area).toBeCloseTo(lens, 4);
  const grown = Rectangle(40, 40).cut(ellipse).offset(4);
  expect(grown.area).toBeCloseTo(48 * 48 - (4 - PI) * 16 - lens, 3);
  expect(() => ellipse.offset(-5)).toThrow('removes the whole region');
});

// The areas are those that Clipper gives for the same letters as polygons of 2,000 points an edge.
test.each([
  ['v', 0.1, 20.05512], // a side of 0.05 vanishes
  ['8', -0.1, 23.84693], // its holes are one curve each, with a corner where it closes
  ['&', -0.1, 28.83726],
])('the letter %s moves by %f', (letter, by, area) => {
  expect(Text(letter, 10).offset(by).area).toBeCloseTo(area, 3);
});

test('an offset by nothing is the same sketch, and the former option still works', () => {
  const warnings: string[] = [];
  setWarningHandler((text) => warnings.push(text));
  const sketch = corner();
  // `toBe` asks for the very same object, not just an equal one.
  expect(sketch.offset(0)).toBe(sketch);
  expect(sketch.offset(1, { round: false } as never).area).toBeCloseTo(95, 9);
  expect(warnings).toHaveLength(1);
  setWarningHandler((text) => console.warn(text));
});

test('tells when nothing is left', () => {
  for (const sketch of [Rectangle(4, 4), Ellipse(4, 2)]) {
    // Both shapes reach only 2 from their centre at the narrowest. The message names 3 without its
    // sign.
    expect(() => sketch.offset(-3)).toThrow(
      'offset: shrinking by 3 removes the whole region; use a smaller distance',
    );
  }
  expect(() => corner().offset(1, { corners: 'pointed' } as never)).toThrow("not 'pointed'");
});
