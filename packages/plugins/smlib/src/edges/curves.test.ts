/*
 * Checks the curve arithmetic on shapes whose answers are known: where NURBS evaluation and span
 * search land, how densely curves are sampled, and which turning angle a body's size gives. A
 * semicircle of radius 5 serves for evaluation and sampling alike, as each point's distance from
 * the origin shows the error.
 */
import { expect, test } from 'vitest';
import { fallbackTurn, finestFallbackTurn } from './fallback-turn.ts';
import { evaluateNurbs, findSpan, type NurbsCurve, type Point } from './nurbs-curve.ts';
import { minimumCurveSegments, sampleCurve, sampleNurbs } from './sample-curve.ts';

const half = Math.SQRT1_2;
const bezier: NurbsCurve = {
  degree: 3,
  poles: [
    [0, 0, 0],
    [1, 2, 0],
    [3, -2, 1],
    [4, 0, 0.1],
  ],
  knots: [0, 0, 0, 0, 1, 1, 1, 1],
};
/**
 * Two quarter circles that meet at the double knot 1. The middle pole of each has the weight cos
 * 45°, which makes the arc exact.
 */
const semicircle: NurbsCurve = {
  degree: 2,
  poles: [
    [5, 0, 0],
    [5, 5, 0],
    [0, 5, 0],
    [-5, 5, 0],
    [-5, 0, 0],
  ],
  knots: [0, 0, 0, 1, 1, 2, 2, 2],
  weights: [1, half, 1, half, 1],
};

test('a curve passes its ends exactly, and a rational arc keeps its radius', () => {
  expect([0, 1].map((at) => evaluateNurbs(bezier, at))).toEqual([bezier.poles[0], bezier.poles[3]]);
  expect(findSpan(bezier, 1)).toBe(3);
  // Parameters outside the knots are clamped to the first or last span. At the double knot 1, the
  // later index 4 is found, so the span has a width.
  expect([-1, 0, 0.5, 1, 1.5, 2, 3].map((at) => findSpan(semicircle, at))).toEqual([
    2, 2, 2, 4, 4, 4, 4,
  ]);
  for (const at of [0.3, 0.5, 1, 1.7, 2]) {
    expect(Math.hypot(...evaluateNurbs(semicircle, at))).toBeCloseTo(5, 12);
  }
});

test('curves are sampled as finely as they bend, in the direction asked for', () => {
  const tolerances = { linearTolerance: 0.01, angularTolerance: 30 };
  const line = sampleCurve((t) => [t, 0, 0], [3, 7], tolerances);
  expect(line).toHaveLength(minimumCurveSegments + 1);
  expect([line[0], line.at(-1)]).toEqual([
    [3, 0, 0],
    [7, 0, 0],
  ]);

  const points = sampleNurbs(semicircle, [2, 0], tolerances);
  expect([points[0], points.at(-1)]).toEqual([
    [-5, 0, 0],
    [5, 0, 0],
  ]);
  // Sampling from 2 down to 0 starts at (-5, 0, 0), so the angles must fall from π to 0.
  const turns = points.map(([x, y]) => Math.atan2(y, x));
  expect(turns).toEqual(turns.toSorted((a, b) => b - a));
  for (const [index, [x, y]] of points.slice(1).entries()) {
    const [px, py] = points[index]!;
    expect(5 - Math.hypot((x + px) / 2, (y + py) / 2)).toBeLessThan(0.01);
  }
  // Its middle lies on the chord, as that of a straight line.
  const wave = sampleCurve((t) => [t, Math.sin(t), 0], [0, 2 * Math.PI], tolerances);
  expect(wave.length).toBeGreaterThan(8);
  // A cusp ends too.
  const cusp = (t: number): Point => [Math.abs(t) ** 0.1, t, 0];
  // The first pieces begin at -1, -0.425, 0.15 and 0.725, so the cusp at 0 lies within one, and
  // only the depth limit stops its halving.
  expect(sampleCurve(cusp, [-1, 1.3], tolerances).length).toBeLessThan(1000);
});

test('edges are sampled by the largest arc that a body can have', () => {
  const turn = (size: number, linearTolerance: number) =>
    fallbackTurn({ linearTolerance, angularTolerance: 20 }, { vertices: [0, 0, 0, size, 0, 0] });
  const degrees = turn(200, 0.5);
  expect(100 * (1 - Math.cos((degrees * Math.PI) / 360))).toBeCloseTo(0.5, 9);
  // Radius 0.05 is below the tolerance, and radius 1 would allow 120°: both give 20. Radius 500000
  // would give about 0.07°, which is raised to 1.
  expect([turn(0.1, 0.5), turn(2, 0.5), turn(1e6, 0.1)]).toEqual([20, 20, finestFallbackTurn]);
});
