/*
 * Samples helices and spirals at many places and holds the points against the exact formulas of
 * these curves. The formulas take the angle or the radius from the sampled point itself, not from
 * the parameter, so a curve passes however fast it runs along its path. Further checks pin down
 * how many turns go into each piece and which input is refused.
 */
import { expect, test } from 'vitest';
import { Helix, Plane, Spiral, Vector } from '../index.ts';
import { _pieceSizes } from './helix.ts';

const places = Array.from({ length: 400 }, (_, at) => at / 399);

test('winds evenly around its axis, however many turns', () => {
  // These make 5, 2/3, 120 and 150.5 turns: 120 is the most that goes into one curve of the
  // kernel, and 150.5 has to be joined from pieces.
  for (const [pitch, height, leftHanded] of [
    [2, 10, false],
    [3, 2, true],
    [0.5, 60, false],
    [0.5, 75.25, false],
  ] as const) {
    const helix = Helix(pitch, height, 8, { leftHanded });
    const turns = height / pitch;
    expect(helix.length).toBeCloseTo(turns * Math.hypot(2 * Math.PI * 8, pitch), 1);
    for (const t of places) {
      const { x, y, z } = helix.pointAt(t);
      const angle = ((leftHanded ? -1 : 1) * 2 * Math.PI * z) / pitch;
      expect(Math.hypot(x - 8 * Math.cos(angle), y - 8 * Math.sin(angle))).toBeLessThan(2e-4);
    }
    expect(helix.start.distanceTo([8, 0, 0])).toBeLessThan(1e-9);
    expect(helix.end.z).toBeCloseTo(height, 9);
  }
  // A rest below one turn goes onto the last piece: 200.5 gives 100 and 100.5, not a third piece
  // of 0.5.
  expect([150.5, 200.5, 320].map(_pieceSizes)).toEqual([
    [100, 50.5],
    [100, 100.5],
    [100, 100, 100, 20],
  ]);
});

test('rises in any direction, and narrows evenly', () => {
  const cone = Helix(0.5, 70, 20, { endRadius: 6, center: [1, 2, 3], direction: [0, 1, 0] });
  for (const t of places) {
    const { x, y, z } = cone.pointAt(t);
    expect(Math.hypot(x - 1, z - 3)).toBeCloseTo(20 - (14 * (y - 2)) / 70, 3);
  }
  expect(() => Helix(1, 0, 5)).toThrow('pitch, height and radius must be positive');
  expect(() => Helix(1, 9, 5, { endRadius: -2 })).toThrow('endRadius must not be negative');
});

test('draws flat spirals, also from the very middle', () => {
  const spiral = Spiral(2, 20, 5);
  expect(spiral.start.distanceTo([2, 0, 0])).toBeLessThan(1e-9);
  expect(spiral.end.distanceTo([20, 0, 0])).toBeLessThan(1e-9);
  for (const t of places) {
    const { x, y, z } = spiral.pointAt(t);
    const radius = Math.hypot(x, y);
    // The radius grows by (20 - 2) / 5 = 3.6 with each turn.
    const turns = (radius - 2) / 3.6;
    const on = new Vector(Math.cos(2 * Math.PI * turns), Math.sin(2 * Math.PI * turns), 0);
    expect(z).toBe(0);
    expect(on.mul(radius).distanceTo([x, y, 0])).toBeLessThan(1e-3);
  }
  expect(Spiral(0, 9, 2.5, Plane.XZ, { clockwise: true }).start.toArray()).toEqual([0, 0, 0]);
  // With more than 120 turns, this one is joined from pieces of 100 and 30 before its last pole is
  // set to the origin.
  expect(Spiral(20, 0, 130).end.length).toBe(0);
  for (const [make, message] of [
    [() => Spiral(-1, 5, 2), 'Spiral: the radii must not be negative'],
    [() => Spiral(5, 5, 2), 'Spiral: startRadius and endRadius must differ'],
    [() => Spiral(1, 5, 0), 'Spiral: turns must be positive'],
    [() => Spiral(1, 5, NaN), 'Spiral: turns must be a finite number'],
  ] as const) {
    expect(make).toThrow(message);
  }
});
