/*
 * Checks on each sample surface that a curve of constant u or v meets the surface at equal
 * parameters, so a curve of the right shape but another pace fails too. The samples need finite
 * ranges, since places are taken as shares of them.
 */
import { expect, test } from 'vitest';
import { pointOn } from '../curves/evaluate.ts';
import { distance } from '../vectors.ts';
import { pointOnSurface } from './evaluate.ts';
import { everySurface } from './fixtures/surfaces.ts';
import { isoCurveOf } from './iso-curve.ts';

for (const [name, surface] of everySurface) {
  test(`${name} has curves of constant u and v with its own parameters`, () => {
    const within = ([from, to]: readonly [number, number], share: number) =>
      from + share * (to - from);
    for (const constantU of [true, false]) {
      const [fixed, free] = constantU ? [surface.u, surface.v] : [surface.v, surface.u];
      const at = within(fixed, 0.3);
      // The shares checked below include both ends of this range.
      const curve = isoCurveOf(surface, constantU, at, [within(free, 0.1), within(free, 0.8)]);
      for (const share of [0.1, 0.25, 0.6, 0.8]) {
        const along = within(free, share);
        const expected = constantU
          ? pointOnSurface(surface, at, along)
          : pointOnSurface(surface, along, at);
        expect(distance(pointOn(curve, along), expected)).toBeLessThan(1e-9);
      }
    }
  });
}
