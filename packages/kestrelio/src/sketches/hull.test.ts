/*
 * Compares hulls of points, arcs, wires and sketches with areas and edge counts found by hand. One
 * test looks at the planar step that finds where one site takes over from another, and the last
 * one goes through input that has no hull.
 */
import { expect, test } from 'vitest';
import { _Site, _transition } from '../planar/hull.ts';
import { cx } from '../planar/complex.ts';
import {
  Box,
  CenterArc,
  Circle,
  EllipticalArc,
  Hull,
  Line,
  Plane,
  Rectangle,
  type Sketch,
  Vertex,
  X,
} from '../index.ts';

const { PI, cos, sin } = Math;
const slanted = new Plane([3, 4, 5], [1, 2, 0], [1, -0.5, 2]);
/**
 * Whole numbers taken as angles in radians never repeat a direction, so all 300 points are corners
 * of the hull.
 */
const ring = Array.from({ length: 300 }, (_, i) => [cos(i), sin(i)]);

/**
 * The discs of two sizes show how an area is found: two tangents of length √24 bound trapezoids of
 * 3·√24 in all, and the sectors add the rest. The rectangle's right side at x = 2 and the point
 * (6, 0) span a triangle of 4, which makes 8 into 12.
 */
const hulls: [what: string, make: () => Sketch, area: number, edges: number][] = [
  ['points', () => Hull([0, 0], [4, 0], new Vertex([0, 3]), [1, 1]), 6, 3],
  ['two discs', () => Hull(Circle(1), Circle(1).translate([5, 0, 0])), 10 + PI, 4],
  [
    'discs of two sizes',
    () => Hull(Circle(2), Circle(1).translate([5, 0, 0])),
    3 * Math.sqrt(24) + 2.5 * PI + 3 * Math.asin(0.2),
    4,
  ],
  [
    'discs that all but coincide',
    () => Hull(Circle(5), Circle(5).translate([0.001, 0, 0])),
    25 * PI + 0.01,
    4,
  ],
  ['discs in one place', () => Hull(Circle(5), Circle(5).translate([1e-8, 0, 0])), 25 * PI, 2],
  ['a disc and a point in it', () => Hull(Circle(2), [1, 0]), 4 * PI, 1],
  ['a half circle', () => Hull(CenterArc([0, 0], 2, 30, 180)), 2 * PI, 2],
  ['more than half a circle', () => Hull(CenterArc([0, 0], 2, -45, 270)), 3 * PI + 2, 2],
  ['a rectangle and a line', () => Hull([Rectangle(4, 2), [Line([5, 0], [6, 0])]]), 12, 5],
  [
    'sketches that face each other',
    () => Hull(Rectangle(2, 2).on(slanted), Circle(1).on(slanted.flipped())),
    4,
    4,
  ],
  ['many points', () => Hull(ring), 0, 300],
];
for (const [what, make, area, edges] of hulls) {
  test(`puts a hull around ${what}`, () => {
    const hull = make();
    // A row with an area of 0 has none to compare; its edges and the check still count.
    if (area > 0) expect(hull.area).toBeCloseTo(area, 6);
    expect(hull.edges().length).toBe(edges);
    expect(hull.check()).toEqual([]);
  });
}

test('one site overtakes another in the direction where both reach equally far', () => {
  const [a, b] = [new _Site(cx(0, 0)), new _Site(cx(1, 0))];
  // Starting at 0, the second point leads while the cosine is positive. It falls behind at 90° and
  // takes over from the first again at 270°.
  expect(_transition(a, b, 0)).toBeCloseTo(1.5 * PI, 12);
  // A disc around the point reaches 2 farther in every direction, so there is no change of lead.
  expect(_transition(a, new _Site(cx(0, 0), 2), 0)).toBeNull();
});

test.for([
  [() => Hull(), 'Hull: nothing given; pass points, edges, wires or sketches'],
  [() => Hull([0, 0], [1, 1], [2, 2]), 'Hull: everything given lies on one line'],
  [() => Hull(Box(1, 1, 1) as never), 'Hull: a Part has no outline in a plane'],
  [
    () => Hull([0, 0], [1, 0], [0, 1, 1]),
    'Hull: the point (0, 1, 1) is not in the plane of the hull',
  ],
  [
    () => Hull(Circle(1), Circle(1).on(Plane.XY.offset(1))),
    'Hull: the sketches lie in different planes',
  ],
  [
    () => Hull(EllipticalArc([0, 0], 2, 1)),
    'is neither a line nor a circular arc; Hull works on points, lines and arcs',
  ],
  [() => Hull(CenterArc([0, 0], 2, 0, 180).rotate(X, 90)), 'is not in the plane of the hull'],
] as const)('refuses what has no hull: %#', ([make, message]) => {
  expect(make).toThrow(message);
});
