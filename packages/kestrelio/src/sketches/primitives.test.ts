/*
 * Runs two tables through the shape functions: one of shapes that must come out right and one of
 * calls that must throw. Each shape row carries its expected area and the two opposite corners of
 * its bounding box, and one loop puts each of them through the same checks, first as a flat sketch
 * and then as a solid extruded from another plane. Rows hold functions rather than finished
 * sketches, so a shape that fails to build fails only its own test. A separate test counts edges,
 * which area and box can't tell apart.
 */
import { expect, test } from 'vitest';
import {
  ArcSlot,
  Circle,
  Ellipse,
  Plane,
  Polygon,
  Rectangle,
  RegularPolygon,
  RoundedRectangle,
  type Sketch,
  Slot,
  Trapezoid,
  Triangle,
} from '../index.ts';

const { PI, sqrt } = Math;
type Corner = readonly [x: number, y: number];

/**
 * Areas are worked out by hand, not taken from a run. A chamfer of 2 cuts four triangles of area 2
 * from 200, which leaves 192. Four fillets of radius r lose 4r² and give back πr², hence 100 - 16
 * + 4π for r = 2. The trapezoid with 90 and 135 degrees has a base of 40 and a top of 50, so its
 * area is 45 * 10 = 450, and the turn by 90 puts its 50 along y.
 */
const shapes: [what: string, make: () => Sketch, area: number, low: Corner, high: Corner][] = [
  ['a disc', () => Circle(3), 9 * PI, [-3, -3], [3, 3]],
  ['a disc on its corner', () => Circle(3, { align: 'min' }), 9 * PI, [0, 0], [6, 6]],
  ['a rectangle', () => Rectangle(20, 10), 200, [-10, -5], [10, 5]],
  [
    'a rectangle with round ends',
    () => Rectangle(20, 10, { fillet: 5 }),
    100 + 25 * PI,
    [-10, -5],
    [10, 5],
  ],
  [
    'a square that becomes a disc',
    () => Rectangle(10, 10, { fillet: 5 }),
    25 * PI,
    [-5, -5],
    [5, 5],
  ],
  ['a bevelled rectangle', () => Rectangle(20, 10, { chamfer: 2 }), 192, [-10, -5], [10, 5]],
  [
    'a turned rectangle, centred by its box',
    () => Rectangle(20, 10, { rotation: 30, align: 'min' }),
    200,
    [0, 0],
    [10 * sqrt(3) + 5, 10 + 5 * sqrt(3)],
  ],
  ['a rounded rectangle', () => RoundedRectangle(6, 4, 1), 20 + PI, [-3, -2], [3, 2]],
  ['one without a radius', () => RoundedRectangle(6, 4, 0), 24, [-3, -2], [3, 2]],
  ['an ellipse', () => Ellipse(4, 2), 8 * PI, [-4, -2], [4, 2]],
  ['a turned ellipse', () => Ellipse(4, 2, { rotation: 90 }), 8 * PI, [-2, -4], [2, 4]],
  ['a polygon, left where it is', () => Polygon([1, 1], [5, 1], [1, 4]), 6, [1, 1], [5, 4]],
  [
    'one drawn clockwise',
    () =>
      Polygon([
        [1, 1],
        [1, 4],
        [5, 1],
      ]),
    6,
    [1, 1],
    [5, 4],
  ],
  [
    'a polygon with repeated points and one within a side, which is no corner',
    () =>
      Polygon(
        [
          [0, 0],
          [5, 0],
          [10, 0],
          [10, 0],
          [10, 10],
          [0, 10],
        ],
        { fillet: 2 },
      ),
    100 - 16 + 4 * PI,
    [0, 0],
    [10, 10],
  ],
  [
    'a hexagon by its width across flats',
    () => RegularPolygon(10, 6, { inscribed: true }),
    200 * sqrt(3),
    [-20 / sqrt(3), -10],
    [20 / sqrt(3), 10],
  ],
  [
    'a regular triangle, centred by its box',
    () => RegularPolygon(10, 3),
    75 * sqrt(3),
    [-7.5, -5 * sqrt(3)],
    [7.5, 5 * sqrt(3)],
  ],
  ['a triangle', () => Triangle(6, 4), 12, [-3, -2], [3, 2]],
  ['one that leans over', () => Triangle(6, 4, { apex: 9 }), 12, [-4.5, -2], [4.5, 2]],
  ['a trapezoid', () => Trapezoid(40, 10, 45), 300, [-20, -5], [20, 5]],
  [
    'a turned one that widens on one side',
    () => Trapezoid(40, 10, 90, 135, { rotation: 90 }),
    450,
    [-5, -25],
    [5, 25],
  ],
  ['a slot', () => Slot(10, 4), 24 + 4 * PI, [-5, -2], [5, 2]],
  ['an upright slot', () => Slot(10, 4, { rotation: 90 }), 24 + 4 * PI, [-2, -5], [2, 5]],
  ['a slot as short as it is wide', () => Slot(4, 4), 4 * PI, [-2, -2], [2, 2]],
  ['a slot along an arc', () => ArcSlot(20, 4, 90), 44 * PI, [-2, -2], [22, 22]],
];

for (const [what, make, area, low, high] of shapes) {
  test(`draws ${what}`, () => {
    const sketch = make();
    expect(sketch.area).toBeCloseTo(area, 8);
    expect(sketch.check()).toEqual([]);
    const { min, max } = sketch.bbox();
    // The corners in the table are 2D, so a zero is appended. That also checks that the sketch
    // lies in the plane z = 0.
    expect(min.distanceTo([...low, 0])).toBeLessThan(1e-6);
    expect(max.distanceTo([...high, 0])).toBeLessThan(1e-6);
    // Holds for outlines given clockwise too: the face has to look along +Z whatever the order of
    // the points.
    expect(sketch.faces().one().normalAt().z).toBe(1);
    // Placing the sketch on XZ first shows that it can leave the plane it was made in. The height
    // of 2 doubles the area into the volume, which is compared to fewer decimals than the area.
    const solid = sketch.on(Plane.XZ).extrude(2);
    expect(solid.volume).toBeCloseTo(2 * area, 6);
    expect(solid.isValid()).toBe(true);
  });
}

// With 5 on a 20 by 10 rectangle, the two short sides vanish and the quarter arcs at each end must
// join into one half circle: two arcs and two lines. On the square all four arcs must become a
// single circle.
test('a fillet of half the shorter side leaves no straight pieces behind', () => {
  expect(Rectangle(20, 10, { fillet: 5 }).edges().length).toBe(4);
  expect(Rectangle(10, 10, { fillet: 5 }).edges().length).toBe(1);
});

/**
 * Messages are compared as substrings, so a row may give just the start of a longer text. Some
 * numbers in them are derived. In the 6 by 4 triangle the tangent of half a base angle is 1/2, so
 * a fillet of 3 takes 3 / (1/2) = 6 from each end of the base, 12 in all. For the arc slot, 360 -
 * 2 * asin(2/20) gives 348.522 degrees.
 */
const refusals: [make: () => unknown, message: string][] = [
  [() => Circle(Number.NaN), 'radius must be positive'],
  [() => Rectangle(20, 0), 'rectangle sides must be positive'],
  [
    () => Rectangle(20, 10, { fillet: 6 }),
    'Rectangle: fillet: 6 is more than half the shorter side (5)',
  ],
  [
    () => Rectangle(20, 10, { fillet: 1, chamfer: 1 }),
    'Rectangle: give fillet or chamfer, not both',
  ],
  [() => Rectangle(20, 10, { chamfer: -1 }), 'Rectangle: fillet and chamfer must not be negative'],
  [() => RoundedRectangle(20, 10, 6), 'corner radius is larger than half the shorter side'],
  [() => Ellipse(3, -1), 'Ellipse: the radii must be positive (got 3, -1)'],
  [() => Polygon([0, 0], [1, 1]), 'a polygon needs at least three points'],
  [
    () =>
      Polygon(
        [
          [0, 0],
          [1, 1],
          [2, 2],
        ],
        { fillet: 1 },
      ),
    'Polygon: the points lie on one line, so the polygon has no area',
  ],
  [
    () =>
      Polygon(
        [
          [0, 0],
          [1, 1],
          [1, 1],
          [0, 0],
        ],
        { fillet: 1 },
      ),
    'Polygon: the points lie on one line, so the polygon has no area',
  ],
  [
    () =>
      Polygon(
        [
          [0, 0, 1],
          [4, 0, 1],
          [0, 4, 1],
        ],
        { fillet: 1 },
      ),
    'Polygon: corner options need 2D points (z = 0); place the sketch with .on(plane)',
  ],
  [
    () => Triangle(6, 4, { fillet: 3 }),
    'Triangle: fillet: 3 does not fit: it takes 12 of the line from (-3, -2) to (3, -2), which is 6 long',
  ],
  [
    () => Polygon([0, 0], [10, 10], [10, 0], [0, 10]),
    'make face: SM_ERR_INVALID_INPUT: the outline crosses or touches itself at (5, 5, 0) (the wire must be planar and must not cross itself)',
  ],
  [() => RegularPolygon(10, 2), 'a polygon needs at least three sides'],
  [() => Trapezoid(40, 15, 30), 'the sides cross below the given height'],
  [
    () => Trapezoid(40, 15, 180),
    'Trapezoid: leftAngle must be between 0 and 180 degrees (got 180)',
  ],
  [
    () => ArcSlot(20, 40, 90),
    'ArcSlot: a slot 40 wide needs a centerline radius above 20 (the inner edge would pass the center)',
  ],
  [
    () => ArcSlot(20, 4, 349),
    'ArcSlot: at radius 20 and width 4 the round ends meet for angles above 348.522; use a smaller angle, or a ring: Circle(r + w/2).cut(Circle(r - w/2))',
  ],
  [() => Slot(10, -4), 'radius must be positive'],
  [() => Slot(Number.NaN, 4), 'Slot: length must be a finite number'],
  [
    () => Polygon([0, 0], [1, 1], [2, 2]),
    'Polygon: the points lie on one line, so the polygon has no area',
  ],
];

for (const [make, message] of refusals) {
  test(`refuses with "${message}"`, () => {
    // `make` is handed over uncalled, because `toThrow` has to call it itself to catch the error.
    expect(make).toThrow(message);
  });
}
