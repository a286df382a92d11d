/*
 * Moves flat wires sideways and checks where they end up. Open wires go to their left, closed ones
 * outward, and a negative distance reverses either. Lengths and areas are compared with formulas
 * for the corner style in use. The last table lists wires and distances that must be refused, each
 * with the start of its message or all of it.
 */
import { expect, test } from 'vitest';
import { CenterArc, EllipticalArc, Line, Plane, Polyline, Spline, Wire } from '../index.ts';

const { PI } = Math;
const square = [
  [0, 0],
  [10, 0],
  [10, 10],
  [0, 10],
] as const;
const path = () => Polyline([0, 0], [40, 0], [40, 30]);
/**
 * Adding 0 turns -0 into 0, which toEqual tells apart.
 */
const rounded = (wire: Wire) =>
  wire._edges.map((edge) =>
    [edge.start, edge.end].map((p) => p.toArray().map((c) => Math.round(c * 1e6) / 1e6 + 0)),
  );

test('an open wire moves to its left', () => {
  expect(rounded(path().offset(2, { corners: 'sharp' }))).toEqual([
    [
      [0, 2, 0],
      [38, 2, 0],
    ],
    [
      [38, 2, 0],
      [38, 30, 0],
    ],
  ]);
  // On the outer side both lines keep their length, 70 in all. The gap is closed by a quarter
  // circle of radius 2, by two extensions of 2, or by a chord of √8.
  expect(path().offset(-2).length).toBeCloseTo(70 + Math.PI, 9);
  expect(path().offset(-2, { corners: 'sharp' }).length).toBeCloseTo(74, 9);
  expect(path().offset(-2, { corners: 'chamfer' }).length).toBeCloseTo(70 + Math.sqrt(8), 9);
});

test('a closed wire moves outward, whichever way it runs', () => {
  for (const corners of [square, square.toReversed()]) {
    const wire = Polyline(corners, { close: true });
    expect(wire.offset(1, { corners: 'sharp' }).length).toBeCloseTo(48, 9);
    // Inward no corner opens, so the style doesn't matter: four sides of 8.
    expect(wire.offset(-1).length).toBeCloseTo(32, 9);
  }
  expect(new Wire(CenterArc([3, 0], 5, 0, 360)).offset(1).length).toBeCloseTo(12 * Math.PI, 9);
});

test('ellipses stay within the tolerance, and join the lines beside them', () => {
  const half = EllipticalArc([0, 0], 4, 2, 0, 180);
  const wire = new Wire([half, Line([-4, 0], [4, 0])]);
  const moved = wire.offset(0.5);
  for (const t of [0.1, 0.3, 0.5, 0.7]) {
    // Holds at corners too, because the default style rounds them; a sharp corner would lie
    // farther away.
    expect(Math.abs(wire.distanceTo(moved.pointAt(t)) - 0.5)).toBeLessThan(1e-5);
  }
  expect(moved.isClosed).toBe(true);
  expect(wire.offset(-0.5).isClosed).toBe(true);
  expect(wire.offset(-0.5).toSketch().area).toBeLessThan(wire.toSketch().area);
});

test('a curve and a line that all but go on from each other still meet', () => {
  for (const turn of [1e-2, 1e-3, 1e-5, 1e-8]) {
    const end = Spline([20, 0], [30, 10], [20, 20], {
      tangents: [
        [1, turn],
        [-1, turn],
      ],
    });
    const wire = new Wire([end, ...Polyline([20, 20], [0, 20], [0, 0], [20, 0])._edges]);
    for (const by of [0.5, -0.5]) {
      const moved = wire.offset(by, { corners: 'sharp' });
      // Moving an outline adds its length times the distance, plus a term for its turns. The two
      // square corners on the left add one square each, and the half turn of the spline adds π/2
      // squares. The tiny turns at the joints are lost in the rounding.
      const expected = wire.toSketch().area + by * wire.length + (2 + PI / 2) * by * by;
      expect(moved.toSketch().area).toBeCloseTo(expected, 2);
    }
  }
});

test('a closed spline moves, also one that starts at the origin', () => {
  const loop = new Wire(Spline([0, 0], [20, 8], [40, 0], [38, 15], [2, 15], { closed: true }));
  const moved = loop.offset(1);
  expect(moved.edges().length).toBe(1);
  // A smooth loop that turns once gets longer by 2π times the distance, whatever its shape.
  expect(moved.length - loop.length).toBeCloseTo(2 * Math.PI, 5);
});

test('a level wire turns with the plane, and an upright one needs it', () => {
  const upright = Polyline([0, 0, 0], [0, 0, 5]);
  expect(() => upright.offset(1)).toThrow('does not say which plane it moves in; pass plane=');
  expect(upright.offset(1, { plane: Plane.XZ }).start.toArray()).toEqual(
    [-1, 0, 0].map((c) => expect.closeTo(c, 9)),
  );
  // Seen from the other side, left and right change places.
  expect(path().offset(2, { plane: Plane.XY.flipped(), corners: 'sharp' }).start.y).toBeCloseTo(
    -2,
    9,
  );
});

// In the first case the moved sides y = 2 and x = 2 cross. The square would get sides of 10 - 12,
// and the arc a radius of 2 - 3. The path there and back has no outside to move to. The ellipse's
// tightest radius is 1² / 4 = 0.25, less than 0.5.
test.for([
  [
    () => Polyline([0, 0], [10, 0], [10, 10], [0, 10], [0, 1]).offset(2),
    'offset: moved by 2, the wire runs into itself near (2, 2)',
  ],
  [
    () => Polyline(square, { close: true }).offset(-6),
    'offset: moved by 6, a side of it shrinks to nothing; use a smaller distance; the offset of the region it bounds (Sketch.offset) merges and drops parts instead',
  ],
  [
    () => new Wire(CenterArc([0, 0], 2, 0, 90)).offset(3),
    'offset: moved by 3, a side of it shrinks to nothing; use a smaller distance',
  ],
  [() => Polyline([0, 0], [5, 0], [0, 0]).offset(1), 'offset: the closed wire encloses no area'],
  [
    () => new Wire(EllipticalArc([0, 0], 4, 1, 0, 360)).offset(-0.5),
    'offset: edge 1 (ellipse) bends more tightly than the distance 0.5 near',
  ],
  [
    () => Wire._raw([Line([0, 0], [5, 0]), Line([5.01, 0], [5.01, 5])]).offset(1),
    'offset: the wire has a gap of 0.01 between edge 1 and edge 2',
  ],
] as const)('refuses what cannot move: %#', ([make, message]) => {
  expect(make).toThrow(message);
});
