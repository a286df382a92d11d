import { expect, test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import { enumerations } from '../records.ts';
import { createKernelModule } from '../index.ts';

const kernel = (await createKernelModule()) as unknown as KernelCalls;
const { UNION, INTERSECTION, DIFFERENCE } = enumerations.BooleanOp;

const volumeOf = (brep: number) =>
  kernel.brep_face_count(brep) > 0 ? kernel.brep_measure(brep, 1e-8).volume : 0;

/** Turns the body by an angle around x, then by the same around z, and shifts it. */
function place(brep: number, angle: number, shift: readonly number[]): number {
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
    const common = combine(INTERSECTION);
    expect(common).toBeGreaterThan(0);
    expect(combine(UNION) / (volumeOf(one) + volumeOf(other) - common)).toBeCloseTo(1, 5);
    expect(combine(DIFFERENCE) / (volumeOf(one) - common)).toBeCloseTo(1, 5);
  });
}
