/*
 * Holds every fixture surface against something computed another way: derivatives against
 * differences of nearby values, nearest points against a dense grid of samples, and NURBS forms
 * against their distance from the surface. Places are given as shares from 0 to 1, which `at`
 * turns into u and v, so one list serves all surfaces. A last test takes up points where a
 * derivative vanishes.
 */
import { expect, test } from 'vitest';
import { cross, distance, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { closestOnSurface } from './closest.ts';
import type { Surface } from './data.ts';
import { evaluateSurface, normalOfSurface, pointOnSurface } from './evaluate.ts';
import { everySurface } from './fixtures/surfaces.ts';
import { nurbsSurfaceOf } from './nurbs-form.ts';

/**
 * The ranges must be finite, as a share of an endless one is no usable number.
 */
const at = ({ u, v }: Surface, alongU: number, alongV: number) =>
  [u[0] + alongU * (u[1] - u[0]), v[0] + alongV * (v[1] - v[0])] as const;

const places: readonly (readonly [number, number])[] = [
  [0.13, 0.21],
  [0.42, 0.77],
  [0.9, 0.45],
];

/**
 * Both ends are included, so `grid(6)` has 49 places and `grid(60)` has 3,721.
 */
const grid = (count: number) =>
  Array.from({ length: (count + 1) ** 2 }, (_, i) => [
    Math.floor(i / (count + 1)) / count,
    (i % (count + 1)) / count,
  ]) as [number, number][];

for (const [name, surface] of everySurface) {
  test(`${name} has the derivatives that it grows by`, () => {
    const step = 1e-5;
    for (const shares of places) {
      const [u, v] = at(surface, ...shares);
      const exact = evaluateSurface(surface, u, v, 2);
      // Differences to both sides cancel the error of first order, and what remains shrinks with
      // the square of the step. A much smaller step would lose more digits to rounding than it
      // gains.
      const growth = (key: 'point' | 'u' | 'v', du: number, dv: number) => {
        const before = evaluateSurface(surface, u - du, v - dv, 1)[key];
        const after = evaluateSurface(surface, u + du, v + dv, 1)[key];
        return scaled(subtract(after, before), 0.5 / step);
      };
      // The mixed derivative is checked twice, as the change of u's derivative along v and the
      // other way round.
      const pairs: [Vector, Vector][] = [
        [exact.u, growth('point', step, 0)],
        [exact.v, growth('point', 0, step)],
        [exact.uu, growth('u', step, 0)],
        [exact.uv, growth('u', 0, step)],
        [exact.uv, growth('v', step, 0)],
        [exact.vv, growth('v', 0, step)],
      ];
      for (const [derivative, grown] of pairs) {
        // The allowance grows with the derivative: one of length 99 may be off by 1e-3.
        expect(distance(derivative, grown)).toBeLessThan(1e-5 * (1 + distance(grown, [0, 0, 0])));
      }
      const normal = normalOfSurface(surface, u, v);
      expect(distance(normal, unit(cross(exact.u, exact.v)))).toBeLessThan(1e-12);
    }
  });

  test(`the nearest point of ${name} is nearer than all others`, () => {
    const samples = grid(60).map((shares) => pointOnSurface(surface, ...at(surface, ...shares)));
    for (let i = 0; i < 60; i += 1) {
      // The remainders by 11, 7 and 5 repeat together only after 385 steps, so the 60 points all
      // differ, without random numbers that would change between runs.
      const point: Vector = [((i * 7) % 11) - 4, ((i * 5) % 7) - 2, ((i * 3) % 5) - 1.5];
      const found = closestOnSurface(surface, point);
      // Exactly 0 is meant: the point must be the very one that evaluation gives at the returned u
      // and v.
      expect(distance(found.point, pointOnSurface(surface, found.u, found.v))).toBe(0);
      const sampled = Math.min(...samples.map((sample) => distance(sample, point)));
      // The check goes one way, since samples may well lie farther off than the true nearest
      // point.
      expect(found.distance).toBeLessThanOrEqual(sampled + 1e-12);
    }
  });

  test(`the NURBS form of ${name} lies on it`, () => {
    const form = nurbsSurfaceOf(surface);
    if (surface.kind === 'offset') {
      expect(form).toBeNull();
      return;
    }
    const { u_degree, v_degree, u_knots, v_knots, poles, weights } = form!;
    expect(poles).toHaveLength((u_knots.length - u_degree - 1) * (v_knots.length - v_degree - 1));
    const spline: Surface = {
      kind: 'bspline',
      degreeU: u_degree,
      degreeV: v_degree,
      knotsU: u_knots,
      knotsV: v_knots,
      poles,
      weights,
      periodicU: false,
      periodicV: false,
      u: surface.u,
      v: surface.v,
    };
    for (const shares of grid(6)) {
      const point = pointOnSurface(spline, ...at(spline, ...shares));
      // Only the distance from the surface counts, not equal points at equal u and v, because
      // rational arcs run unevenly along their angle.
      expect(closestOnSurface(surface, point).distance).toBeLessThan(1e-12);
    }
  });
}

test('normals are known where a surface shrinks to a point', () => {
  const frame = { origin: [0, 0, 0], x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] } as const;
  const u = [0, 2 * Math.PI] as const;
  const ball: Surface = { kind: 'sphere', frame, radius: 2, u, v: [-Math.PI / 2, Math.PI / 2] };
  // At the pole the derivative along u is zero, so the cross product of the derivatives gives no
  // direction there.
  expect(distance(normalOfSurface(ball, 1, Math.PI / 2), [0, 0, 1])).toBeLessThan(1e-15);
  const cone: Surface = { kind: 'cone', frame, radius: 0, halfAngle: 0.3, u, v: [0, 5] };
  // With radius 0 the tip lies at v = 0. A cone's normal stays the same along a straight side, so
  // the one at v = 3 tells what to expect.
  const tip = normalOfSurface(cone, 1, 0);
  expect(distance(tip, normalOfSurface(cone, 1, 3))).toBeLessThan(1e-12);
});
