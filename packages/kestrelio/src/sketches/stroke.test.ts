/*
 * Strokes lines, arcs, ellipses and corners, and compares area, edge count and face count with
 * closed formulas. The table holds functions that make the sketches, so that the modelling runs
 * inside each test. The other tests cover a path that crosses itself, ellipses, and the input that
 * must be refused.
 */
import { expect, test } from 'vitest';
import {
  CenterArc,
  EllipticalArc,
  Line,
  Polyline,
  Profile,
  type Sketch,
  Stroke,
  Wire,
} from '../index.ts';

const { PI } = Math;
const angle = () => Polyline([0, 0], [10, 0], [10, 10]);
const half = () => EllipticalArc([0, 0], 6, 4, 0, 180);

/**
 * The area is the path's length times the width, corrected at corners. For the corner, two bands
 * of 20 share a 1 by 1 square, which leaves 39; on the outside a round corner adds π/4, a sharp
 * one 1 and a chamfer 0.5.
 */
const strokes: [what: string, make: () => Sketch, area: number, edges: number][] = [
  ['a line', () => Stroke(Line([0, 0], [10, 0]), 2), 20, 4],
  ['a corner, rounded', () => Stroke(angle(), 2), 39 + PI / 4, 7],
  ['a sharp corner', () => Stroke(angle(), 2, { corners: 'sharp' }), 40, 6],
  ['a bevelled one', () => Stroke(angle(), 2, { corners: 'chamfer' }), 39.5, 7],
  [
    'a path that all but goes straight on',
    () => Stroke(Polyline([0, 0], [10, 0.01], [20, 0]), 1),
    20.00001,
    7,
  ],
  ['an arc', () => Stroke(CenterArc([0, 0], 5, 0, 90), 2), 5 * PI, 4],
  ['a whole circle', () => Stroke(CenterArc([0, 0], 5, 0, 360), 2), 20 * PI, 2],
  [
    'a closed frame',
    () =>
      Stroke(
        Polyline(
          [
            [0, 0],
            [10, 0],
            [10, 5],
            [0, 5],
          ],
          { close: true },
        ),
        1,
        { corners: 'sharp' },
      ),
    30,
    8,
  ],
  [
    'a smooth path',
    () => Stroke(new Profile().forward(5).arc(3, 90).forward(2).wire(), 1),
    7 + 1.5 * PI,
    8,
  ],
];
for (const [what, make, area, edges] of strokes) {
  test(`draws along ${what}`, () => {
    const stroke = make();
    expect(stroke.area).toBeCloseTo(area, 8);
    expect(stroke.edges().length).toBe(edges);
    expect(stroke.faces().length).toBe(1);
    expect(stroke.check()).toEqual([]);
  });
}

test('a path that crosses itself leaves a hole', () => {
  // The path crosses itself at (2, 2), so the triangle from there to (4, 4) and (4, 0) stays open
  // inside the outline.
  const stroke = Stroke(Polyline([0, 0], [4, 4], [4, 0], [0, 4]), 0.2);
  expect(stroke.faces().one().wires().length).toBe(2);
});

test('draws along ellipses too, also with corners', () => {
  const band = Stroke(half(), 1);
  expect(band.area).toBeCloseTo(half().length, 4);
  const path = new Wire([half(), Line([-6, 0], [-6, -5]), Line([-6, -5], [0, -5])]);
  const stroke = Stroke(path, 1);
  expect(stroke.faces().length).toBe(1);
  // The ellipse runs smoothly into the first line, so just the corner at (-6, -5) counts: the
  // bands share 0.5 × 0.5 there, and a quarter disc of radius 0.5 adds π/16.
  expect(stroke.area).toBeCloseTo(half().length + 11 - 0.25 + PI / 16, 4);
});

test.for([
  [() => Stroke(angle(), 0), 'Stroke: the width must be positive (got 0)'],
  [() => Stroke(angle(), 1e-7), 'Stroke: the region along the path could not be worked out'],
  [
    () => Stroke(new Profile().forward(1) as never, 1),
    'Stroke: the path is an Edge or a Wire, not a Profile (call .wire() on a Profile)',
  ],
  [
    () => Stroke(Polyline([0, 0, 0], [1, 0, 0], [1, 1, 0], [1, 1, 1]), 1),
    'Stroke: the path does not lie in a plane',
  ],
] as const)('refuses other paths: %#', ([make, message]) => {
  expect(make).toThrow(message);
});
