/*
 * Drives the kernel through its numbered calls and compares what comes back with independent
 * arithmetic. Volumes of combined bodies must obey inclusion and exclusion, a body with turned
 * seams must keep its volume, and points must fall on the side of a ring that its distance formula
 * gives. The bodies of the first two tests are made afresh and placed askew.
 */
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import { enumerations } from '../records.ts';
import { createKernelModule } from '../index.ts';

const kernel = (await createKernelModule()) as unknown as KernelCalls;
const { UNION, INTERSECTION, DIFFERENCE } = enumerations.BooleanOp;

/**
 * A result without faces counts as zero and is not measured.
 */
const volumeOf = (brep: number) =>
  kernel.brep_face_count(brep) > 0 ? kernel.brep_measure(brep, 1e-8).volume : 0;

/** Turns the body by an angle around x, then by the same around z, and shifts it. */
function place(brep: number, angle: number, shift: readonly number[]): number {
  // The rows are the images of the three axes, followed by the shift. At 90 degrees cos is 0 and
  // sin is 1, so x goes to y, y to z and z to x.
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const x = [cos, sin, 0, 0];
  const y = [-sin * cos, cos * cos, sin, 0];
  const z = [sin * sin, -cos * sin, cos, 0];
  kernel.transform_brep(brep, [...x, ...y, ...z, ...shift, 1]);
  return brep;
}

const solids = {
  ring: () => kernel.create_torus([0, 0, 0], 3, 1),
  ball: () => kernel.create_sphere([0, 0, 0], 2.5),
  cylinder: () => kernel.create_cylinder([0, 0, -4], 1.5, 8),
};

for (const [name, otherName, turn] of [
  ['ring', 'cylinder', 1.1],
  ['ball', 'ball', 2.3],
] as const) {
  test(`a ${name} loses and gains what it has in common with a ${otherName}`, () => {
    const one = solids[name]();
    const other = place(solids[otherName](), turn, [1.5, 0.3, 0.7]);
    // Copies have their solid in common, so no operation may change it for the next.
    const combine = (operation: number) =>
      volumeOf(kernel.boolean(kernel.copy_brep(one), kernel.copy_brep(other), operation));
    // Bodies that merely lie apart would satisfy both equations below, so the overlap has to be
    // real.
    const common = combine(INTERSECTION);
    expect(common).toBeGreaterThan(0);
    // Ratios make the accuracy relative: five digits allow a deviation of 5e-6 from 1, whatever
    // the volume.
    expect(combine(UNION) / (volumeOf(one) + volumeOf(other) - common)).toBeCloseTo(1, 5);
    expect(combine(DIFFERENCE) / (volumeOf(one) - common)).toBeCloseTo(1, 5);
  });
}

test('seams of round bodies are turned about their axes, and the bodies stay as they are', () => {
  for (const make of Object.values(solids)) {
    const body = place(make(), 0.7, [3, -2, 5]);
    const turned = kernel.turn_seams(body, 90);
    const middles = [body, turned].map((brep) => {
      const edge = kernel.brep_edges(brep)[kernel.seam_edges(brep)[0]!]!;
      const [from, to] = kernel.edge_parameter_range(edge);
      return kernel.curve_evaluate(kernel.edge_curve(edge), (from + to) / 2);
    });
    // A quarter turn moves a place at the cylinder's radius of 1.5 by 1.5 times the root of 2,
    // about 2.12.
    expect(
      Math.hypot(...[0, 1, 2].map((at) => middles[0]![at]! - middles[1]![at]!)),
    ).toBeGreaterThan(1);
    // The new seam must still lie on the old body's surface.
    expect(kernel.classify_points(body, [middles[1]!], 1e-6)[0]![0]).toMatch(/face|edge/);
    expect(volumeOf(turned)).toBeCloseTo(volumeOf(body), 6);
  }
});

test('points close to rings lie on the side that the formula tells', () => {
  const random = createRandom(5);
  const share = () => random(2001) / 1000 - 1;
  for (let round = 0; round < 40; round += 1) {
    const minor = 0.5 + random(4) / 2;
    const major = minor + 0.5 + random(7) / 2;
    const ring = kernel.create_torus([0, 0, 0], major, minor);
    const reach = major + minor;
    const points = Array.from(
      { length: 250 },
      () => [share() * reach, share() * reach, share() * minor] as const,
    );
    const places = kernel.classify_points(ring, points, 1e-6).map(([place]) => place);
    // The ring holds what is nearer than minor to the circle of radius major. With 3 and 1, the
    // point (3.5, 0, 0.5) is about 0.71 from it, so inside.
    const expected = points.map(([x, y, z]) =>
      Math.hypot(Math.hypot(x, y) - major, z) < minor ? 'inside' : 'outside',
    );
    expect(places).toEqual(expected);
  }
});
