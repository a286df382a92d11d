/*
 * Holds the laws for sweeping to results that can be worked out by hand. Scales are sampled
 * densely and compared with their points, or must be refused with a telling message. The turns and
 * frames beneath are tested on exact angles, and the last case runs a whole frame law over samples
 * of a spline.
 */
import { expect, test } from 'vitest';
import { CenterArc, Polyline, Spline, Vector } from '../index.ts';
import { _freed } from '../topology/curves.ts';
import { _closingGain, _samplesOf, _turn } from './frames.ts';
import { _frameLaw, _scaleLaw } from './laws.ts';

const shares = Array.from({ length: 201 }, (_, at) => at / 200);

test('a scale through points goes no further than they do', () => {
  const points = [
    [0, 1],
    [0.1, 1.1],
    [0.5, 2],
    [0.9, 2],
    [1, 1],
  ];
  const law = _scaleLaw(points)!;
  for (const [at, size] of points) expect(law(at!)).toBeCloseTo(size!, 12);
  const sizes = shares.map(law);
  expect(Math.max(...sizes)).toBeLessThan(2 + 1e-12);
  const steps = sizes.slice(1).map((size, at) => size - sizes[at]!);
  // The 201 shares are 0.005 apart, so the first 100 steps end at 0.5, where the scale reaches 2.
  // The later steps may be flat up to 0.9, hence the allowance for rounding.
  expect(steps.slice(0, 100).every((step) => step >= 0)).toBe(true);
  expect(steps.slice(100).every((step) => step <= 1e-12)).toBe(true);
});

for (const [scale, message] of [
  [
    [
      [0, 1],
      [0.5, 2],
    ],
    /run from t = 0 to t = 1/,
  ],
  [[1, 2, 3], /got list/],
  ['big', /got string/],
  [[1, -1], /positive along the whole path; it is 0 at 0\.5 of its length/],
  [() => Number.NaN, /it is nan at 0/],
] as const) {
  // JSON.stringify gives undefined for a function, so that case needs the fallback title.
  test(`refuses the scale ${JSON.stringify(scale) ?? 'that is no number'}`, () => {
    // [1, -1] follows 1 - 2t and first fails at step 32 of 64, which is the 0.5 in its message.
    expect(() => _scaleLaw(scale)).toThrow(message);
  });
}

test('directions turn into each other, opposite ones by half a turn', () => {
  const [x, tilted] = [new Vector(1, 0, 0), new Vector(1, 2, 3).normalized()];
  for (const [from, to] of [
    [x, tilted],
    [x, x.neg()],
    [tilted, tilted.neg()],
    [x, x],
  ] as const) {
    const turn = _turn(from, to);
    expect(turn(from).distanceTo(to)).toBeLessThan(1e-12);
    const across = from.cross([0, 1, 5]);
    expect(turn(across).dot(to)).toBeCloseTo(0, 12);
    expect(turn(across).length).toBeCloseTo(across.length, 12);
  }
  // A half turn about Z takes Y to -Y, while one about Y would leave it, so this pins the axis
  // passed third.
  expect(_turn(x, x.neg(), [0, 0, 1])(new Vector(0, 1, 0)).y).toBeCloseTo(-1, 12);
});

test('a frame comes back to its start around a flat path, and turned around others', () => {
  const axes = [new Vector(0, 0, 1), new Vector(1, 0, 0), new Vector(0, 1, 0)] as const;
  const circle = CenterArc([0, 0, 0], 5, 0, 360);
  expect(_closingGain([[circle]], axes)).toBeCloseTo(0, 9);
  // The directions X, Y, Z and back to the start enclose five sixths of a half sphere.
  const edges = Polyline([0, 0, 0], [1, 0, 0], [1, 1, 0], [1, 1, 1], [0, 0, 0]).edges();
  const standing = [new Vector(0, 1, 0), new Vector(0, 0, 1), new Vector(1, 0, 0)] as const;
  // Five sixths of a half sphere is 5π/3, which is π/3 short of a full turn. The sign depends on
  // the sense of rotation, so only the size is compared.
  expect(Math.abs(_closingGain([edges], standing))).toBeCloseTo(Math.PI / 3, 9);
});

test('a profile that follows the bend of a path does not flip where the bend changes sides', () => {
  const path = Spline([0, 0, 0], [10, 5, 0], [20, 0, 0], [30, 5, 0]);
  const law = _frameLaw('frenet', 0, true, false)!;
  const samples = _freed([path._copyCurve()], ([curve]) => _samplesOf(curve!));
  const fractions = samples.parameters.map((_, at) => at / (samples.parameters.length - 1));
  // The path lies in the XY plane, so its bend normal is +Z or -Z; starting from +Z, each axis
  // must stay there.
  for (const axis of law.axesAlong(samples, fractions, new Vector(0, 0, 1))) {
    expect(axis.z).toBeCloseTo(1, 9);
  }
});
