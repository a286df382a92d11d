import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  Box,
  Circle,
  Cone,
  Cylinder,
  Helix,
  Mesh,
  Sphere,
  Spline,
  sweep,
  tessellate,
} from '../index.ts';

/*
 * Sweeps, cones and balls of random sizes. Their meshes are closed and have the body's volume, and keep both when they
 * are thinned, or repaired after a file has rounded each triangle for itself.
 */

const random = createRandom(79);
const between = (low: number, high: number): number => low + ((high - low) * random(1000)) / 1000;

const makers = {
  spring() {
    const radius = between(8, 20);
    const wire = radius * between(0.1, 0.2);
    const pitch = wire * between(2.5, 5);
    return sweep(Circle(wire), Helix(pitch, pitch * between(1, 6), radius));
  },
  'spring with a flat end'() {
    const spring = sweep(Circle(2), Helix(8, 8, between(10, 14)));
    return spring.cut(Box(40, 40, 20).translate([0, 0, between(12, 16)]));
  },
  hose() {
    const bends = [1, 2, 3].map((at) => [20 * at, between(-8, 8), between(-8, 8)] as const);
    return sweep(Circle(between(1, 3)), Spline([[0, 0, 0], ...bends] as never));
  },
  cone: () => Cone(between(5, 12), between(0, 4), between(10, 30)),
  'drilled ball'() {
    const drill = Cylinder(between(0.5, 3), 60).translate([between(0, 6), 0, 0]);
    return Sphere(between(9, 15)).cut(drill);
  },
};

const cases = Object.entries(makers).flatMap(([name, make]) =>
  Array.from({ length: 4 }, (_, at) => [`${name} ${at + 1}`, make()] as const),
);

test.each(cases)('the mesh of %s keeps its volume, thinned and repaired', (_, part) => {
  const mesh = tessellate(part);
  const expectWhole = (found: Mesh, accuracy: number) => {
    expect(found._openEdgeCount()).toBe(0);
    expect(Math.abs(found.volume / part.volume - 1)).toBeLessThan(accuracy);
  };
  expectWhole(mesh, 0.03);
  for (const share of [0.3, 0.5, 0.7]) expectWhole(mesh.decimate(share), 0.04);
  expectWhole(roundedByFile(mesh).repaired(), 0.03);
});

/** Each triangle has corners of its own, which differ from its neighbours' in the last digits. */
function roundedByFile({ vertices, triangles }: Mesh): Mesh {
  const corners = Array.from(triangles, (point) => vertices.subarray(3 * point, 3 * point + 3));
  return new Mesh(
    corners.flatMap((corner) => Array.from(corner, (value) => value + between(-1e-6, 1e-6))),
    triangles.map((__, at) => at),
  );
}
