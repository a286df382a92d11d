/*
 * Holds the curve functions against each other and against plain sampling. One block of tests runs
 * for each fixture curve and checks derivatives, nearest points, lengths, NURBS forms, trimming
 * and boxes; the tests after it use shapes whose results can be worked out by hand. Tolerances are
 * tight where two exact results meet, and wider where a sampled or stepped value stands on one
 * side.
 */
import { expect, test } from 'vitest';
import { distance, subtract, type Vector } from '../vectors.ts';
import { curvatureAt, inflections, tightestBends } from './bends.ts';
import { boxOfCurve } from './box.ts';
import { breaksBetween } from './breaks.ts';
import { closestOnCurve } from './closest.ts';
import type { Curve } from './data.ts';
import { reversed, trimmed } from './ends.ts';
import { derivativesOn, pointOn } from './evaluate.ts';
import { arc, everyCurve, ring, spline } from './fixtures/curves.ts';
import { elevate, joinCurves } from './join.ts';
import { lengthBetween, parameterAtLength } from './length.ts';
import { ellipseAround, lineBetween, splineOf } from './make.ts';
import { nurbsFormOf } from './nurbs-form.ts';
import { polylineOf } from './polyline.ts';

const COUNT = 200;
/**
 * Both ends are included, so a count of 4 over 0 to 1 gives the five parameters 0, 0.25, 0.5, 0.75
 * and 1.
 */
const places = ({ from, to }: Curve, count = COUNT) =>
  Array.from({ length: count + 1 }, (_, i) => from + ((to - from) * i) / count);
const towards = (point: Vector, expected: Vector) => distance(point, expected);

for (const [name, curve] of everyCurve) {
  const { from, to } = curve;

  test(`${name} has the derivatives that it grows by`, () => {
    const step = 1e-5;
    // Eight places without the first and last leave six, so a step to either side stays within the
    // curve's range.
    for (const t of places(curve, 7).slice(1, -1)) {
      const exact = derivativesOn(curve, t, 3);
      const before = derivativesOn(curve, t - step, 2);
      const after = derivativesOn(curve, t + step, 2);
      for (const order of [0, 1, 2]) {
        // The difference over both sides is off by about the step squared: for t³ it gives 3t² +
        // 1e-10. Each order is compared with the next higher one, which is why `exact` needs three
        // derivatives and its neighbours two.
        const growth = subtract(after[order]!, before[order]!).map((part) => part / (2 * step));
        expect(towards(growth as unknown as Vector, exact[order + 1]!)).toBeLessThan(1e-4);
      }
    }
  });

  test(`the nearest point of ${name} is nearer than all others of its stretch`, () => {
    const along = places(curve).map((t) => pointOn(curve, t));
    for (let i = 0; i < 60; i += 1) {
      // The remainders repeat after 11, 7 and 5 rounds, so the 60 points all differ, and they are
      // the same on each run. For i = 1 the point is [5, 3, 1.5].
      const point: Vector = [((i * 7) % 11) - 2, ((i * 5) % 7) - 2, ((i * 3) % 5) - 1.5];
      const found = closestOnCurve(curve, point);
      expect(found.t).toBeGreaterThanOrEqual(from);
      expect(found.t).toBeLessThanOrEqual(to);
      expect(found.distance).toBeCloseTo(distance(pointOn(curve, found.t), point), 12);
      // The best of 201 samples can't be nearer than the true nearest point, so a search that
      // stops at a wrong local minimum shows up as a greater distance.
      const sampled = Math.min(...along.map((sample) => distance(sample, point)));
      expect(found.distance).toBeLessThanOrEqual(sampled + 1e-12);
    }
  });

  test(`lengths along ${name} lead to their places and back`, () => {
    const whole = lengthBetween(curve, from, to);
    // The first point has no predecessor and adds 0. Dividing by the whole length below makes the
    // check relative, to within 0.00005.
    const chords = polylineOf(curve, 0.01).reduce(
      (sum, point, i, points) => sum + (i ? distance(point, points[i - 1]!) : 0),
      0,
    );
    expect(chords / whole).toBeCloseTo(1, 4);
    for (const share of [0, 0.1, 0.5, 0.93, 1]) {
      const t = parameterAtLength(curve, from, share * whole);
      expect(lengthBetween(curve, from, t)).toBeCloseTo(share * whole, 11);
    }
  });

  test(`the NURBS form of ${name} has the same points, also at a higher degree`, () => {
    const form = nurbsFormOf(curve);
    expect(form.knots).toHaveLength(form.poles.length + form.degree + 1);
    const higher = elevate(form, 5);
    for (const t of places(curve, 50)) {
      // The form must lie on the curve but may reach a place at another parameter, so the nearest
      // point is compared. Raising the degree must keep the parameter too, hence the same `t` on
      // both sides in the next check.
      expect(closestOnCurve(curve, pointOn(form, t)).distance).toBeLessThan(1e-13);
      expect(towards(pointOn(higher, t), pointOn(form, t))).toBeLessThan(1e-13);
    }
    expect(lengthBetween(form, from, to)).toBeCloseTo(lengthBetween(curve, from, to), 11);
  });

  test(`${name} that is reversed or trimmed stays in place`, () => {
    const back = reversed(curve);
    const middle = trimmed(curve, from + 0.25 * (to - from), from + 0.75 * (to - from));
    for (const share of [0, 0.2, 0.9, 1]) {
      const there = pointOn(curve, from + share * (to - from));
      // A place at a share of 0.2 from the start lies 0.2 before the end of the reversed curve,
      // whatever range that has.
      expect(towards(pointOn(back, back.to - share * (back.to - back.from)), there)).toBeLessThan(
        1e-13,
      );
    }
    // Exactly 0, not just near it: trimming must keep the shape and its parameters untouched and
    // change only the range.
    expect(towards(pointOn(middle, middle.from), pointOn(curve, middle.from))).toBe(0);
    expect(() => trimmed(curve, to, from)).toThrow('SM_ERR_INVALID_INPUT');
  });

  test(`the box of ${name} touches it on all sides`, () => {
    const [low, high] = boxOfCurve(curve);
    // The breaks are added because a corner can be the outermost point and fall between two
    // samples.
    const along = [...places(curve, 5000), ...breaksBetween(curve, from, to)].map((t) =>
      pointOn(curve, t),
    );
    for (const axis of [0, 1, 2] as const) {
      const parts = along.map((point) => point[axis]);
      // Samples can miss the outermost point by a little, so the box may exceed them slightly, but
      // they may leave it only by rounding.
      expect(Math.min(...parts) - low[axis]).toBeCloseTo(0, 5);
      expect(Math.min(...parts)).toBeGreaterThanOrEqual(low[axis] - 1e-12);
      expect(high[axis] - Math.max(...parts)).toBeCloseTo(0, 5);
      expect(Math.max(...parts)).toBeLessThanOrEqual(high[axis] + 1e-12);
    }
  });
}

test('an ellipse is as long as its integral says', () => {
  const ellipse = ellipseAround([0, 0, 0], 3, 1);
  // The perimeter is 4 · 3 · E(m) with m = 1 - 1/9 = 8/9, a complete elliptic integral of the
  // second kind.
  expect(lengthBetween(ellipse, 0, 2 * Math.PI)).toBeCloseTo(13.364893220555258, 12);
});

test('joined curves keep their corners and their length', () => {
  const quarter = arc([0, 0, 0], 2, [0, Math.PI / 2]);
  const up = lineBetween([0, 2, 0], [0, 2, 3]);
  const joined = joinCurves([quarter, up, lineBetween([0, 2, 3], [5, 2, 3])]);
  // The quarter of radius 2 is π long, and the two lines add 3 and 5.
  expect(lengthBetween(joined, joined.from, joined.to)).toBeCloseTo(Math.PI + 8, 12);
  for (const point of [pointOn(quarter, 0.7), [0, 2, 3], [0, 2, 1.5], [2, 2, 3]] as Vector[]) {
    expect(closestOnCurve(joined, point).distance).toBeLessThan(1e-12);
  }
  // `up` ends at [0, 2, 3], away from the start of `quarter`. The two would meet only if turned
  // round or swapped, so the order and direction given must count.
  expect(() => joinCurves([up, quarter])).toThrow('SM_ERR_INVALID_INPUT: the curves do not meet');
});

const wave = spline([
  [0, 0, 0],
  [1, 3, 0],
  [2, -3, 0],
  [3, 3, 0],
  [4, -3, 0],
  [5, 3, 0],
  [6, 0, 0],
]);

test('curves tell where they bend most and where they change their side', () => {
  const bends = tightestBends(wave, wave.from, wave.to);
  const tightest = Math.max(...bends.map((t) => Math.hypot(...curvatureAt(wave, t))));
  const sampled = places(wave, 20_000).map((t) => Math.hypot(...curvatureAt(wave, t)));
  expect(tightest / Math.max(...sampled)).toBeCloseTo(1, 6);

  const changes = inflections(wave, wave.from, wave.to);
  // The control polygon turns at its five inner poles, right and left by turns, which makes four
  // changes of side.
  expect(changes).toHaveLength(4);
  for (const { t } of changes) expect(Math.hypot(...curvatureAt(wave, t))).toBeLessThan(1e-9);
  expect(inflections(ring, ring.from, ring.to)).toEqual([]);
});

test('a straight run between two bends is one change of sides', () => {
  // Poles 2 to 7, counted from 0, lie on y = 2. At degree 3 four poles shape a span, so three
  // spans are straight, from 2 to 5. The curve bends right before them and left after, and the
  // change is reported once, with its other end in `end`.
  const run = spline([
    [0, 0, 0],
    [0, 1, 0],
    [1, 2, 0],
    [2, 2, 0],
    [3, 2, 0],
    [4, 2, 0],
    [5, 2, 0],
    [6, 2, 0],
    [7, 3, 0],
    [7, 4, 0],
  ]);
  const [change, ...others] = inflections(run, run.from, run.to);
  expect(others).toEqual([]);
  expect(change!.t).toBeCloseTo(2, 9);
  expect(change!.end).toBeCloseTo(5, 9);
});

test('curves that are none are refused', () => {
  const poles: Vector[] = [
    [0, 0, 0],
    [1, 1, 0],
    [2, 0, 0],
  ];
  // Three poles of degree 2 need 3 + 2 + 1 = 6 knots, which [3, 3] gives. Each spline case spoils
  // one thing: a weight of 0, two weights for three poles, five knots, falling knots, a degree
  // that is not whole.
  const cases: (() => unknown)[] = [
    () => lineBetween([1, 1, 1], [1, 1, 1]),
    () => lineBetween([0, 0, 0], [NaN, 0, 0]),
    () => ellipseAround([0, 0, 0], 1, 0),
    () => splineOf(poles, [0, 1], [3, 3], [1, 0, 1], 2),
    () => splineOf(poles, [0, 1], [3, 3], [1, 1], 2),
    () => splineOf(poles, [0, 1], [3, 2], null, 2),
    () => splineOf(poles, [1, 0], [3, 3], null, 2),
    () => splineOf(poles, [0, 1], [3, 3], null, 2.5),
  ];
  for (const make of cases) expect(make).toThrow('SM_ERR_INVALID_INPUT');
});
