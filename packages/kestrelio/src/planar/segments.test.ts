/*
 * Checks plane segments and the operations on them against results worked out by hand, from
 * complex arithmetic up to the regions that offsets are built from. Small helpers make lines and
 * arcs from plain numbers, and two tables are turned into one test per row. No test depends on
 * another.
 */
import { expect, test } from 'vitest';
import { type Complex, ZERO, cis, cx, pymod, pyround, pysum } from './complex.ts';
import { chamferCorner, filletCorner } from './corners.ts';
import {
  _circleCircle,
  _lineCircle,
  _mergeable,
  firstCrossing,
  overlap,
  segmentIntersections,
  signedArea,
  simplify,
} from './crossings.ts';
import { distance } from './distance.ts';
import { type Region, bandPiece, cornerPiece, sweepPiece } from './pieces.ts';
import { Arc2, Line2, type Seg } from './segments.ts';

const { PI } = Math;
const TOL = 1e-9;
const line = (a: number, b: number, c: number, d: number) => new Line2(cx(a, b), cx(c, d));
/** Degrees, about the origin. */
const arc = (r: number, from: number, sweep: number, c: Complex = ZERO) =>
  new Arc2(c, r, (from * PI) / 180, (sweep * PI) / 180);
/**
 * Holes run clockwise and count as negative, so the plain sum is the net area: a ring between the
 * radii 3 and 2 gives 9π − 4π = 5π.
 */
const areaOf = (region: Region) =>
  region
    .flatMap(([outer, holes]) => [outer, ...holes])
    .reduce((sum, loop) => sum + signedArea(loop), 0);

test('complex numbers', () => {
  expect([cx(1, 2), cx(1, -0), cx(0.5, 1e21)].map(String)).toEqual([
    '(1+2j)',
    '(1-0j)',
    '(0.5+1e+21j)',
  ]);
  expect(() => cx(1, 1).div(ZERO)).toThrow('complex division by zero');
  expect(cx(4, 2).div(cx(0, 2))).toEqual(cx(1, -2));
  expect(cx(1, 1).div(cx(Number.NaN, 1)).re).toBeNaN();
  // The squares of these parts exceed the largest double, so a plain root of their sum would be
  // infinite.
  expect(cx(3e200, 4e200).abs() / 5e200).toBeCloseTo(1, 12);
  expect([pymod(-1, 5), pymod(6, 5), pymod(-5, 5)]).toEqual([4, 1, 0]);
  // Halves go to the even neighbour. `closeTo` is used because `toEqual` tells −0 from 0, and −0.5
  // may round to −0.
  expect([0.5, 1.5, 2.5, -0.5, 2.51].map(pyround)).toEqual(
    [0, 2, 2, 0, 3].map((n) => expect.closeTo(n, 12)),
  );
  // Added one by one, the 1 would be lost beside 1e16 and the sum would be 0.
  expect(pysum([1e16, 1, -1e16])).toBe(1);
});

/**
 * The shared amount is a length, not an angle: one degree at radius 2 is 2·π/180 = π/90. The arcs
 * that overlap at both ends share 0° to 90° and 180° to 270°, together π at radius 1.
 */
const overlaps: [what: string, a: Seg, b: Seg, shared: number][] = [
  ['lines end to end', line(0, 0, 4, 0), line(4, 0, 8, 0), 0],
  ['lines that cover each other half way, one backwards', line(0, 0, 4, 0), line(6, 0, 2, 0), 2],
  ['parallel lines', line(0, 0, 4, 0), line(0, 1, 4, 1), 0],
  ['a short arc on a long one', arc(2, 0, 180), arc(2, 91, -1), PI / 90],
  ['a long arc on a short one', arc(2, 91, -1), arc(2, 0, 180), PI / 90],
  ['arcs that overlap at both ends', arc(1, 0, 270), arc(1, 180, 270), PI],
  ['arcs end to end', arc(1, 0, 90), arc(1, 90, 90), 0],
  ['arcs of other circles', arc(1, 0, 90), arc(2, 0, 90), 0],
];
for (const [what, a, b, shared] of overlaps) {
  test(`${what} share ${shared.toFixed(3)}`, () => {
    expect(overlap(a, b, TOL)).toBeCloseTo(shared, 9);
  });
}

test('lines and circles meet in the right number of points', () => {
  expect(_lineCircle(cx(-5, 1), cx(1, 0), ZERO, 1)).toEqual([cx(0, 1)]);
  expect(_lineCircle(cx(-5, 0), cx(1, 0), ZERO, 1)).toEqual([cx(-1, 0), cx(1, 0)]);
  // Equal circles share all their points, yet none is a crossing.
  expect(_circleCircle(ZERO, 1, ZERO, 1)).toEqual([]);
  expect(_circleCircle(ZERO, 1, cx(3, 0), 2)).toHaveLength(1);
  expect(_circleCircle(ZERO, 1, cx(1, 0), 1).map(({ im }) => Math.sign(im))).toEqual([1, -1]);
  // The line's whole course meets the circle at x ≈ ±0.866, but the left point is off the arc and
  // the right one is beyond the line's end. A crossing must lie on both.
  expect(segmentIntersections(arc(1, 0, 90), line(-2, 0.5, 0, 0.5), TOL)).toEqual([]);
});

test('pieces that go on become one, and labels tell of both', () => {
  const square = [
    line(0, 0, 1, 0),
    line(1, 0, 2, 0),
    line(2, 0, 2, 2),
    line(2, 2, 0, 2),
    line(0, 2, 0, 1),
    line(0, 1, 0, 0),
  ];
  const [segs, labels] = simplify(square, ['a', 'b', 'c', 'd', 'e', 'f'], true, TOL);
  expect(segs.map(({ length }) => length)).toEqual([2, 2, 2, 2]);
  expect(labels).toEqual(['a + b', 'c', 'd', 'e + f']);
  // Both lie on one line, but the second runs back over the first, so joining them would lose the
  // way back.
  expect(_mergeable(line(0, 0, 1, 0), line(1, 0, 0, 0), TOL)).toBeNull();
  expect(_mergeable(arc(1, 0, 180), arc(1, 180, 180), TOL)).toMatchObject({ closed: true });
  expect(_mergeable(arc(1, 0, 90), arc(1, 90, -90), TOL)).toBeNull();
});

test('finds where a chain runs into itself', () => {
  expect(
    firstCrossing([line(0, 0, 4, 0), line(4, 0, 0, 3), line(0, 3, 0, 0)], true, TOL),
  ).toBeNull();
  // The last line falls from (4, 3) to (1, −1) and reaches height 0 after three quarters of its
  // way, at x = 4 − 2.25 = 1.75. The result names both segments by index, then the point.
  expect(
    firstCrossing([line(0, 0, 4, 0), line(4, 0, 4, 3), line(4, 3, 1, -1)], false, TOL),
  ).toEqual([0, 2, { re: expect.closeTo(1.75, 12), im: 0 }]);
  // A neighbour may touch at the shared end, but one that runs back along the segment counts as a
  // crossing from that end on.
  expect(firstCrossing([line(0, 0, 4, 0), line(4, 0, 1, 0)], false, TOL)).toEqual([0, 1, cx(4, 0)]);
  expect(firstCrossing([arc(2, 0, 180), arc(2, 180, -90)], false, TOL)?.slice(0, 2)).toEqual([
    0, 1,
  ]);
});

test('corners are rounded on their inner side, and cut off', () => {
  // For a right angle the round takes 2·tan 45° = 2 from each side. Its centre is (−2, 2), and it
  // runs from (−2, 0) to (0, 2).
  const [back, ahead, round] = filletCorner(line(-10, 0, 0, 0), line(0, 0, 0, 10), 2);
  expect([back, ahead]).toEqual([2, 2]);
  expect(round).toMatchObject({
    c: cx(-2, 2),
    a0: expect.closeTo(-PI / 2, 12),
    sweep: expect.closeTo(PI / 2, 12),
  });
  const [, , mirrored] = filletCorner(line(-10, 0, 0, 0), line(0, 0, 0, -10), 2);
  expect(mirrored).toMatchObject({ sweep: expect.closeTo(-PI / 2, 12) });
  expect(chamferCorner(line(-10, 0, 0, 0), line(0, 0, 0, 10), 1)[2]).toMatchObject({
    a: cx(-1, 0),
    b: cx(0, 1),
  });

  // The bow leaves the corner upwards and bends left, towards the side where the round must fit. A
  // radius of 5 cannot touch a circle of radius 3 from within.
  const bow = arc(3, 0, 90, cx(-3, 0));
  expect(() => filletCorner(line(-10, 0, 0, 0), bow, 5)).toThrow(
    'the radius 5 is larger than the radius 3 of the arc from (0, 0) to (-3, 3)',
  );
  expect(() => filletCorner(line(-1, 0, 0, 0), line(0, 0, 1, 0), 1)).toThrow('meet tangentially');
  expect(() => filletCorner(line(-1, 0, 0, 0), line(0, 0, -1, 0), 1)).toThrow(
    'turns back on itself',
  );
});

/**
 * Rows hold functions, so that a piece that throws fails its own test and not the loading of the
 * table. Left of a counterclockwise arc is inwards: a shift by 3 passes the centre of radius 2 and
 * leaves the whole disk, 4π, while −1 grows it to radius 3 and leaves the ring, 5π. The corners
 * turn left, so only a negative offset opens a gap: at distance 2 a quarter disk (π), a square (4)
 * or a triangle (2).
 */
const pieces: [what: string, make: () => Region, area: number][] = [
  ['a line that moves', () => sweepPiece(line(0, 0, 4, 0), -2), 8],
  ['a circle that moves past its centre', () => sweepPiece(arc(2, 0, 360), 3), 4 * PI],
  ['a circle that grows', () => sweepPiece(arc(2, 0, 360), -1), 5 * PI],
  ['an arc that moves past its centre', () => sweepPiece(arc(2, 0, 90), 3), PI],
  ['the band along an arc that reaches its centre', () => bandPiece(arc(1, 0, 90), 1), PI],
  ['the band along a circle', () => bandPiece(arc(3, 0, 360), 1), 12 * PI],
  [
    'a corner on its inner side',
    () => cornerPiece(line(-1, 0, 0, 0), line(0, 0, 0, 1), 1, 'round'),
    0,
  ],
  ['a round corner', () => cornerPiece(line(-1, 0, 0, 0), line(0, 0, 0, 1), -2, 'round'), PI],
  ['a sharp corner', () => cornerPiece(line(-1, 0, 0, 0), line(0, 0, 0, 1), -2, 'sharp'), 4],
  ['a bevelled corner', () => cornerPiece(line(-1, 0, 0, 0), line(0, 0, 0, 1), -2, 'chamfer'), 2],
  [
    'a path that turns back',
    () => cornerPiece(line(-1, 0, 0, 0), line(0, 0, -1, 0), 2, 'sharp'),
    4 * PI,
  ],
];
for (const [what, make, area] of pieces) {
  test(`the piece of ${what} has the right size`, () =>
    expect(areaOf(make())).toBeCloseTo(area, 12));
}

test('measures to the nearest point of a segment', () => {
  expect(distance(line(0, 0, 4, 0), cx(7, 4))).toBe(5);
  // The centre has no nearest direction, but every point of the arc is at the radius.
  expect(distance(arc(2, 0, 90), ZERO)).toBe(2);
  expect(distance(arc(2, 0, 90), cis(PI / 4).scale(5))).toBeCloseTo(3, 12);
  // The point lies below the arc's start, so the distance is to (2, 0), not to the full circle,
  // which would be only about 1.61 away.
  expect(distance(arc(2, 0, 90), cx(2, -3))).toBeCloseTo(3, 12);
});
