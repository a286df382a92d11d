/*
 * Sheets are built here from points and from pairs of curves, then separate sheets are joined, and
 * the results are held against areas, volumes, distances and edge counts that simple geometry
 * gives. The point tests draw on one wave generator: its nested rows are fitted as a grid, its
 * flattened rows as a cloud. Refused input is checked by message, partly from a table that yields
 * one test per row. Nothing shared is changed, so the tests can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Box,
  CenterArc,
  Line,
  Part,
  Plane,
  Polyline,
  type PointLike,
  Rectangle,
  ruled,
  Shell,
  stitch,
  surface,
  type SurfaceOptions,
} from '../index.ts';

/**
 * The bound is absolute and inclusive, and a NaN fails because its comparison is false.
 */
const near = (value: number, expected: number, tolerance: number) =>
  assert.ok(Math.abs(value - expected) <= tolerance, `${value} instead of ${expected}`);

/** Points of a wave over a rectangle of 10 × 6. */
function wave(rows: number, columns: number, height = 1): PointLike[][] {
  return Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (__, column) => {
      // The outer index runs along x and the inner one along y. Both counts must be at least 2 for
      // finite points, as a single row divides 0 by 0.
      const [x, y] = [(10 * row) / (rows - 1), (6 * column) / (columns - 1)];
      return [x, y, height * Math.sin(x / 3) * Math.cos(y / 4)];
    }),
  );
}

test('a sheet runs through a grid of points, or near it, and tells how near', () => {
  const [flat, exact] = surface(wave(4, 4, 0), { report: true });
  near(flat.area, 60, 1e-9);
  assert.ok(flat.faces().one().isPlanar);
  assert.ok(exact.maxDistance < 1e-9);

  const points = wave(20, 14);
  const [, through] = surface(points, { report: true });
  assert.ok(through.maxDistance < 1e-9);
  const [sheet, close] = surface(points, { interpolate: false, report: true });
  assert.ok(close.maxDistance > 1e-9 && close.maxDistance < 2e-3, `${close.maxDistance}`);
  assert.equal(close.distances.length, 280);
  // Distances follow the points row by row: with 14 columns, index 17 is 1 × 14 + 3, hence row 1,
  // column 3.
  near(close.distances[17]!, sheet.distanceTo(points[1]![3]!), 1e-9);
  assert.ok(close.rmsDistance < close.maxDistance);
});

test('a sheet fits a cloud of points, turned and in any order', () => {
  // Sorting by y breaks up the rows, so the fit can't lean on grid order.
  const cloud = wave(15, 15)
    .flat()
    .toSorted(([, y], [, other]) => y! - other!)
    .map((point) => Plane.XZ.location.mul(point));
  const [sheet, report] = surface(cloud, { report: true });
  assert.ok(report.maxDistance < 0.02, `${report.maxDistance}`);
  near(sheet.area, surface(wave(15, 15)).area, 0.6); // its rectangle lies askew
  // A fractional number of controls is accepted for a cloud.
  const [, finer] = surface(cloud, { controls: 8.7, smoothing: 0, report: true });
  assert.ok(finer.maxDistance < 1e-3, `${finer.maxDistance}`);
});

const cloud = wave(3, 3).flat();
/**
 * Patterns anchored with ^ and $ pin the whole message, the others just its telling part.
 */
const refusals: readonly (readonly [points: unknown, options: SurfaceOptions, message: RegExp])[] =
  [
    [wave(3, 5), {}, /^surface needs a grid of at least 4 x 4 points \(bicubic\), got 3x5; for a/],
    [[...wave(4, 4), ...wave(1, 5)], {}, /got not a grid/],
    [[], {}, /got not a grid/],
    [wave(4, 4), { controls: 5 }, /controls are for clouds of points; a grid sets its own/],
    [cloud.slice(0, 3), {}, /^surface needs at least 4 points to fit, got 3$/],
    [[...cloud, [NaN, 0, 0]], {}, /^surface: the points must be finite numbers$/],
    [cloud, { controls: 3 }, /^surface: controls must be 4 to 64 per direction, got 3$/],
    [cloud, { controls: [4, 100] }, /got \[4,100\]$/],
    [cloud, { smoothing: 1.5 }, /^surface: smoothing must be 0 to 1, got 1.5$/],
  ];
for (const [points, options, message] of refusals) {
  test(`a sheet is refused: ${message.source}`, () => {
    assert.throws(() => surface(points as PointLike[], options), {
      name: 'RangeError',
      message,
    });
  });
}

test('points on a line or all around a body fit no sheet', () => {
  const line = [0, 1, 2, 3, 4].map((x) => [x, x, x]);
  assert.throws(() => surface(line), /surface.*line/s);
  // The angle reaches 19/3 ≈ 6.33, just over a full turn of 6.28, so the points surround the axis
  // completely.
  const around = wave(20, 20).map((row, i) =>
    row.map((_, j) => [9 * Math.cos(i / 3), 9 * Math.sin(i / 3), j]),
  );
  assert.throws(() => surface(around.flat()), /surface.*the points lie in several layers/s);
});

test('straight lines join two curves at equal parameters', () => {
  const bottom = CenterArc([0, 0], 2, 0, 180);
  const wall = ruled(bottom, bottom.translate([0, 0, 3]));
  // The half circle is 2π long and the wall 3 high, which gives 6π.
  near(wall.area, 6 * Math.PI, 1e-6);
  const corner = Polyline([0, 0, 0], [2, 0, 0], [2, 2, 0]);
  near(ruled(corner, corner.translate([0, 0, 1])).area, 4, 1e-6);
  // A quarter turn from one end to the other: a hyperbolic paraboloid.
  const turned = ruled(Line([0, 0, 0], [1, 0, 0]), Line([0, 0, 1], [0, 1, 1]));
  // Halfway along, the lines are at (0.5, 0, 0) and (0, 0.5, 1); the middle between these is the
  // point tested.
  near(turned.faces().one().distanceTo([0.25, 0.25, 0.5]), 0, 1e-9);
  assert.throws(
    () => ruled(Box(1, 1, 1) as never, bottom),
    /first curve is an edge or a wire, got Part/,
  );
});

test('the sides of a box close to a part, and without one they stay open', () => {
  // Each face becomes a sheet of its own, moved outward by the gap. Neighbours move at right
  // angles to each other, so their common edges end up √2 times the gap apart.
  const sides = (gap: number) =>
    Box(2, 3, 4)
      .toNurbs()
      .faces()
      .map((face) => face.toShell().toNurbs().translate(face.normalAt().mul(gap)));
  const [part, report] = stitch(sides(1e-4), { report: true });
  assert.ok(part instanceof Part);
  near(part.volume, 24, 0.02);
  // Six faces bring 24 border edges, which pair up into 12.
  assert.deepEqual([report.sewnEdges, report.openEdges], [12, 0]);
  near(report.maxGap, Math.SQRT2 * 1e-4, 1e-6);

  // Without one face, 20 border edges remain: 8 pairs and the 4 around the hole.
  const [open, left] = stitch(sides(0).slice(1), { report: true });
  assert.ok(open instanceof Shell);
  assert.deepEqual([left.sewnEdges, left.openEdges, open.faces().length], [8, 4, 5]);
  assert.ok(stitch(...Box(1, 1, 1).faces()) instanceof Part);
  // Sketches look up, to the right or to the back, so that half of them would have to be turned.
  const sketches = [Plane.XY, new Plane([0, 0, 0], null, [1, 0, 0]), Plane.XZ].flatMap((plane) =>
    [-1, 1].map((side) => Rectangle(2, 2).on(plane.offset(side))),
  );
  // Six 2 × 2 squares at distance 1 from the origin enclose a cube of volume 8. A closed result
  // reports 0 turned faces, whatever way they lay.
  const [box, sewn] = stitch(sketches, { report: true });
  assert.deepEqual([(box as Part).volume.toFixed(9), sewn.turnedFaces], ['8.000000000', 0]);
});

test('sheets are joined across gaps up to the tolerance, which grows with them', () => {
  // The gap of 0.0005 is below the default tolerance, 1e-4 of the pair's diagonal of about 14.9,
  // or roughly 0.0015.
  const pair = [Rectangle(7, 5), Rectangle(7, 5).translate([7.0005, 0, 0])];
  const [joined, report] = stitch(pair, { report: true });
  // Two rectangles have 8 edges, and one pair merges. With the tolerance of 1e-4 below, all 8
  // stay.
  assert.equal(joined.edges().length, 7);
  near(report.maxGap, 5e-4, 1e-6);
  assert.ok(report.maxGap <= report.tolerance);
  assert.equal(stitch(pair, { tolerance: 1e-4 }).edges().length, 8);
  // This pair stays open when joined, so the turned face is counted rather than reported as 0.
  const [, turned] = stitch(pair[0]!, Shell._wrap(pair[1]!._copyBrep()).flipped(), {
    report: true,
  });
  assert.equal(turned.turnedFaces, 1);
});

test('nothing, and distances that are none, are not stitched', () => {
  assert.throws(() => stitch(), /^RangeError: nothing to stitch$/);
  assert.throws(() => stitch([], [[]]), /^RangeError: nothing to stitch$/);
  // A real body is passed because an empty selection is refused before the tolerance is looked at.
  for (const tolerance of [0, -1, NaN]) {
    assert.throws(() => stitch(Box(1, 1, 1), { tolerance }), /must be a positive distance/);
  }
});
