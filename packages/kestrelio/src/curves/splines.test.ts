/*
 * Checks curves through points, over control points and near points, mostly against shapes whose
 * true form is known, such as a circle of radius 10 around the origin. Small helpers make the
 * points and measure how far a curve strays. The last two tests go below the public functions, to
 * the basis functions and the estimate of an end direction.
 */
import { describe, expect, test } from 'vitest';
import {
  Bezier,
  CenterArc,
  type Edge,
  fitCurve,
  Line,
  makeCompatible,
  Polyline,
  Spline,
  Vector,
} from '../index.ts';
import { ext } from '../kernel/module.ts';
import { _basisDers, _spans } from './basis.ts';
import { _endDirection } from './fit.ts';

/**
 * The first point is not repeated at the end, so a loop through these has to be closed by the
 * function under test.
 */
const onCircle = (count: number, radius = 10) =>
  Array.from({ length: count }, (_, at) => {
    const angle = (2 * Math.PI * at) / count;
    return [radius * Math.cos(angle), radius * Math.sin(angle), 0];
  });

const places = Array.from({ length: 201 }, (_, at) => at / 200);
/**
 * Holds only for curves on the circle of radius 10 around the origin. A point that leaves the
 * plane counts as off too, as its whole length is taken.
 */
const offCircle = (edge: Edge) =>
  Math.max(...places.map((t) => Math.abs(edge.pointAt(t).length - 10)));
/**
 * Measures from the points to the edge, so a bulge between two points goes unnoticed here.
 */
const farthest = (edge: Edge, points: readonly (readonly number[])[]) =>
  Math.max(...points.map((point) => edge.distanceTo(point)));
const polesOf = (edge: Edge) => ext.curve_data(edge._curve(), true).poles;

describe('Spline', () => {
  const points = [
    [0, 0],
    [10, 8],
    [12, 9],
    [30, -5],
  ];

  test('passes its points in order, and leaves and arrives as it is told', () => {
    for (const tangents of [
      undefined,
      [[0, 3], null],
      [null, [0, -1]],
      [
        [0, 1],
        [1, 0],
      ],
    ] as const) {
      const edge = Spline(points, tangents && { tangents });
      const at = points.map((point) => edge.paramAtPoint(point));
      // Parameters that equal their own sorted copy show that the curve meets the points in the
      // order given.
      expect(at).toEqual(at.toSorted((a, b) => a - b));
      expect(farthest(edge, points)).toBeLessThan(1e-9);
      const [start, end] = tangents ?? [];
      // Both starts in the table point along +Y, one of them with length 3: only the direction may
      // count, so the unit vector is expected.
      if (start) expect(edge.tangentAt(0).distanceTo([0, 1])).toBeCloseTo(0);
      if (end) expect(edge.tangentAt(1).distanceTo(end)).toBeCloseTo(0);
    }
    // Two points without directions give a plain line; a single direction is enough to make it a
    // cubic.
    expect(Spline([0, 0], [3, 4]).geomType).toBe('line');
    expect(Spline([0, 0], [3, 4], { tangents: [[1, 0], null] }).geomType).toBe('bspline');
  });

  test('goes round smoothly, with and without directions at the points', () => {
    const corners = onCircle(16);
    // The radius turned by a quarter, which is the way a counterclockwise circle runs at that
    // point.
    const tangents = corners.map(([x, y]) => [-y!, x!]);
    // The second loop brings its own closing point, which must not be added twice. The third has a
    // direction for each of the 16 points and so takes another path, through the kernel's own
    // interpolation.
    for (const loop of [
      Spline(corners, { closed: true }),
      Spline([...corners, corners[0]!], { closed: true }),
      Spline(corners, { closed: true, tangents }),
    ]) {
      expect(loop.isClosed).toBe(true);
      expect(loop.tangentAt(0).distanceTo(loop.tangentAt(1))).toBeLessThan(1e-9);
      expect(offCircle(loop)).toBeLessThan(1e-3);
    }
  });

  test('says what is wrong with points and tangents', () => {
    const flat = [1, 0];
    for (const [make, message] of [
      [() => Spline([0, 0]), 'a spline needs at least two points'],
      [
        () => Spline(points, { tangents: [flat, flat, flat] }),
        'Spline: tangents are (start, end) or one per point (4), got 3',
      ],
      [
        () => Spline(points, { tangents: [flat, null, flat, flat] }),
        'Spline: with a tangent for every point, none of them may be null',
      ],
      [
        () => Spline(points, { tangents: [flat, [0, 0], flat, flat] }),
        'Spline: tangent 2 has no direction',
      ],
      [() => Spline([0, 0], [1, 1], [1, 1], [2, 0]), 'the points must be distinct'],
      [
        () => Spline([0, 0], [1, 1], [1, 1], { tangents: [flat, flat, flat] }),
        'the points must be distinct',
      ],
      [() => Bezier([0, 0]), 'a Bézier curve needs at least two control points'],
    ] as const) {
      // A string given to toThrow needs to be only a part of the message, so the same text fits
      // both ways of reporting repeated points.
      expect(make).toThrow(message);
    }
  });
});

test('draws a quarter circle over weighted control points', () => {
  // A middle weight of cos 45° makes the quadratic an exact quarter circle, hence the tight limit.
  // Its length is 2π · 10 / 4 = 5π.
  const quarter = Bezier([10, 0], [10, 10], [0, 10], { weights: [1, Math.SQRT1_2, 1] });
  expect(offCircle(quarter)).toBeLessThan(1e-12);
  expect(quarter.length).toBeCloseTo(5 * Math.PI, 10);
});

test('brings edges to one degree and one row of knots without changing their shape', () => {
  const edges = [Line([0, 0, 5], [10, 0, 5]), CenterArc([0, 0], 10, 0, 200), Spline(onCircle(7))];
  const copies = makeCompatible(edges[0]!, edges.slice(1));
  const forms = copies.map((edge) => ext.curve_data(edge._curve(), true));
  for (const [at, copy] of copies.entries()) {
    // The spline is a cubic, the highest degree among the three, so the line and the arc are
    // raised to it.
    expect(forms[at]!.degree).toBe(3);
    expect(forms[at]!.knots).toEqual(forms[0]!.knots);
    expect(copy.length).toBeCloseTo(edges[at]!.length, 9);
    expect(
      farthest(
        copy,
        places.map((t) => edges[at]!.pointAt(t).toArray()),
      ),
    ).toBeLessThan(1e-9);
  }
  // The originals keep their kinds, since only copies are converted.
  expect(edges.map((edge) => edge.geomType)).toEqual(['line', 'circle', 'bspline']);
  expect(() => makeCompatible(edges[0]!, Polyline([0, 0], [1, 0]) as never)).toThrow(
    'makeCompatible takes edges, not a Wire (pass wire.edges())',
  );
  expect(() => makeCompatible(edges[0]!)).toThrow('makeCompatible needs two or more edges, got 1');
});

describe('fitCurve', () => {
  const measured = (count: number, noise = 0) =>
    Array.from({ length: count }, (_, at) => {
      const t = at / (count - 1);
      // The waves along y get shorter as t grows, so an even spread of control points suits it
      // badly. The noise comes from a sine, which makes it the same in each run.
      return [100 * t, 20 * Math.sin(12 * t * t) + noise * Math.sin(at * 13), 5 * Math.cos(7 * t)];
    });

  test('comes within the tolerance of every point with few control points', () => {
    // The last number is the most control points allowed. For 5 points it is 7, what a cubic with
    // a knot at each point has: two more than the points.
    for (const [points, tolerance, most] of [
      [measured(1000), 0.1, 51],
      [measured(1000, 0.005), 0.01, 93],
      [onCircle(1000), 0.001, 13],
      [measured(5), 0.01, 7],
    ] as const) {
      const edge = fitCurve(points, { tolerance });
      expect(farthest(edge, points)).toBeLessThanOrEqual(tolerance);
      expect(polesOf(edge).length).toBeLessThanOrEqual(most);
    }
  });

  test('closes a loop smoothly, and bears repeated points', () => {
    // Each point comes twice in a row, which Spline would refuse as not distinct.
    const points = onCircle(200).flatMap((point) => [point, point]);
    const loop = fitCurve(points, { closed: true, tolerance: 0.01 });
    expect(offCircle(loop)).toBeLessThan(0.01);
    expect(loop.tangentAt(0).distanceTo(loop.tangentAt(1))).toBeLessThan(1e-6);
  });

  test('follows a direction at every point', () => {
    const points = onCircle(100);
    const edge = fitCurve(points, { tangents: points.map(([x, y]) => [-y!, x!]), tolerance: 0.01 });
    expect(farthest(edge, points)).toBeLessThanOrEqual(0.01);
    expect(polesOf(edge).length).toBeLessThanOrEqual(20);
    // The gap is at index 2, and the message counts from 1, so it names tangent 3.
    const missing = points.map((_, at) => (at === 2 ? null : [1, 0]));
    expect(() => fitCurve(points, { tangents: missing })).toThrow(
      'fitCurve: with a direction at every point, tangent 3 is null',
    );
  });
});

test('tells the values and slopes of the basis, also at the end of the range', () => {
  // The ends are repeated four times, as a clamped cubic needs, which leaves the spans 0 to 1, 1
  // to 2.5 and 2.5 to 4.
  const knots = [0, 0, 0, 0, 1, 2.5, 4, 4, 4, 4];
  const { spans, values, derivatives } = _spans(knots, 3, [0, 1.7, 4]);
  // A span is named by the index of the knot where it begins. 1.7 lies after knots[4] = 1, and the
  // end value 4 belongs to the last span that has a width, from knots[5] = 2.5.
  expect(spans).toEqual([3, 4, 5]);
  expect(values[2]).toEqual([0, 0, 0, 1]);
  for (const [at, u] of [0, 1.7, 4].entries()) {
    // The same values and slopes are worked out one parameter at a time, as a check on the table.
    const [row, slopes] = _basisDers(knots, 3, spans[at]!, u, 2);
    for (const j of [0, 1, 2, 3]) {
      expect(values[at]![j]).toBeCloseTo(row![j]!, 12);
      expect(derivatives[at]![j]).toBeCloseTo(slopes![j]!, 12);
    }
  }
});

test('knows where smooth points lead, and that rough ones lead nowhere', () => {
  const arc = onCircle(100) as [number, number, number][];
  // The circle starts at [10, 0, 0] and runs counterclockwise, so it leaves along +Y.
  expect(new Vector(_endDirection(arc, 3, 0.01)!).distanceTo([0, 1, 0])).toBeLessThan(1e-4);
  // Every other point is lifted by 1, while neighbours lie only about 0.63 apart, so the row
  // zigzags steeply.
  const rough = arc.map(([x, y], at) => [x, y, at % 2] as [number, number, number]);
  expect(_endDirection(rough, 3, 0.01)).toBeNull();
  // Three points are too few to tell a direction, however smooth they are.
  expect(_endDirection(arc.slice(0, 3), 3, 0.01)).toBeNull();
});
