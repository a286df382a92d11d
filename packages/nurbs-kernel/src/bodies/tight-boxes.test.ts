/*
 * Compares the tight boxes of curved bodies with bounds worked out by hand. The bodies are made
 * once, while the module loads, and the expected numbers stand beside them. The looser box, asked
 * for with `false`, has no expected numbers of its own: it only has to enclose the tight one.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import { enumerations, type BrepId } from '../records.ts';
import { createKernelModule } from '../module.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;
const { SQRT1_2 } = Math;

/** The body under a linear map, given by columns. */
function mapped(body: BrepId, [a, b, c, d, e, f, g, h, i]: readonly number[]): BrepId {
  k.transform_brep(body, [a!, b!, c!, 0, d!, e!, f!, 0, g!, h!, i!, 0, 0, 0, 0, 1]);
  return body;
}
/**
 * An eighth of a turn about x: y goes to (0, √½, √½) and z to (0, −√½, √½).
 */
const tilt = [1, 0, 0, 0, SQRT1_2, SQRT1_2, 0, -SQRT1_2, SQRT1_2];

/**
 * Bounds are the three least coordinates, then the three greatest. For the tilted cylinder, the
 * far end of the axis reaches 2·√½ in z and the radius adds √½, which makes 3·√½.
 */
const bodies: Record<string, readonly [BrepId, readonly number[]]> = {
  'a ball': [k.create_sphere([1, 2, 3], 2), [-1, 0, 1, 3, 4, 5]],
  'a quarter of a ball': [k.create_partial_sphere([0, 0, 0], 2, 0, 90), [0, 0, -2, 2, 2, 2]],
  'a tilted ring': [
    mapped(k.create_torus([0, 0, 0], 5, 1), tilt),
    [-6, -5 * SQRT1_2 - 1, -5 * SQRT1_2 - 1, 6, 5 * SQRT1_2 + 1, 5 * SQRT1_2 + 1],
  ],
  'a tilted cylinder': [
    mapped(k.create_cylinder([0, 0, 0], 1, 2), tilt),
    [-1, -3 * SQRT1_2, -SQRT1_2, 1, SQRT1_2, 3 * SQRT1_2],
  ],
  'an egg': [
    mapped(k.create_sphere([0, 0, 0], 1), [1, 0, 0, 0, 2, 0, 0, 0, 3]),
    [-1, -2, -3, 1, 2, 3],
  ],
  'a tilted egg': [
    mapped(mapped(k.create_sphere([0, 0, 0], 1), [1, 0, 0, 0, 1, 0, 0, 0, 3]), tilt),
    [-1, -Math.sqrt(5), -Math.sqrt(5), 1, Math.sqrt(5), Math.sqrt(5)],
  ],
  'a ball without its corner': [
    // The cut takes off where the ball would reach farthest along x and y.
    k.boolean(
      k.create_sphere([0, 0, 0], 1),
      mapped(k.create_box([-5, 0.1, -5], 10, 10, 10), [
        SQRT1_2,
        -SQRT1_2,
        0,
        SQRT1_2,
        SQRT1_2,
        0,
        0,
        0,
        1,
      ]),
      enumerations.BooleanOp.DIFFERENCE,
    ),
    cornerlessBall(0.1),
  ],
};

/** Its farthest point along x lies on the rim of the cut: a circle around `depth` along the diagonal. */
function cornerlessBall(depth: number): number[] {
  // The rim's centre lies at `depth` along the diagonal and its radius is √(1 − depth²); both are
  // projected onto x by √½. A depth of 0.1 gives 0.0707 + 0.7036, about 0.774, instead of the
  // whole ball's 1.
  const reach = depth * SQRT1_2 + Math.sqrt(1 - depth * depth) * SQRT1_2;
  return [-1, -1, -1, reach, reach, 1];
}

for (const [name, [body, expected]] of Object.entries(bodies)) {
  test(`the box of ${name} touches it on all sides`, () => {
    const box = k.brep_bounding_box(body, true);
    for (const [at, bound] of box.entries()) {
      assert.ok(Math.abs(bound - expected[at]!) < 1e-9, `${box.join()}, not ${expected.join()}`);
    }
    for (const [at, bound] of k.brep_bounding_box(body, false).entries()) {
      // The first three are lower bounds, which may only lie lower, and the rest upper ones, which
      // may only lie higher.
      assert.ok(at < 3 ? bound <= box[at]! + 1e-9 : bound >= box[at]! - 1e-9);
    }
  });
}
