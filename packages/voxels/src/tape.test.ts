/*
 * Checks on random bodies that a tape shortened by `focus` gives exactly the samples of the whole
 * tape throughout a cube around the point. A shared random generator builds nested bodies, then
 * picks a centre and a cube size for each round. Both tapes are evaluated on the same grid and
 * compared without tolerance. The same samples also test the bound by which `findSurfaceBlocks`
 * skips cubes.
 */
import { expect, test } from 'vitest';
import type { Point } from './arguments.ts';
import type { Body } from './body.ts';
import { bodyCentred, cubic, diamond, gyroid, octet, primitive } from './lattice.ts';
import { fromMesh } from './mesh-input/from-mesh.ts';
import { mirror, rotate, scale, translate } from './moves.ts';
import { createRandom } from './numerics.ts';
import {
  box,
  capsule,
  cylinder,
  intersect,
  offset,
  smoothUnion,
  sphere,
  subtract,
  union,
} from './shapes.ts';
import { type Axes, Evaluator, tapeOf } from './tape.ts';

const SIDE = 5;

test('what is left out of a tape around a point changes no sample there', () => {
  const random = createRandom(68);
  let shortened = 0;
  for (let round = 0; round < 400; round++) {
    const body = randomBody(random, 6);
    const tape = tapeOf(body);
    const centre = randomPoint(random);
    const half = 0.1 + random() * 3;
    // The way from the centre to a corner of the cube, with a little for rounding, so that no
    // sample lies beyond the reach.
    const reach = Math.sqrt(3) * half * 1.000_001;
    const focused = new Evaluator([1, 1, 1]).focus(
      tape,
      centre.map((value) => Float64Array.of(value)) as unknown as Axes,
      reach,
    );
    if (focused.tape.length < tape.length) shortened++;

    // With a centre at 5 and a half of 2, the places are 3, 4, 5, 6 and 7: the cube's faces and
    // corners are sampled too.
    const axes = centre.map((value) =>
      Float64Array.from({ length: SIDE }, (_, i) => value + half * (i / 2 - 1)),
    ) as unknown as Axes;
    // Each tape needs its own evaluator: `evaluate` returns its stack's own array, so with a
    // shared one both names would hold the same samples and the comparison could not fail.
    const whole = new Evaluator([SIDE, SIDE, SIDE]).evaluate(tape, axes);
    const part = new Evaluator([SIDE, SIDE, SIDE]).evaluate(focused.tape, axes);
    expect(part, `round ${round}`).toEqual(whole);
    // The promise by which empty space is skipped.
    for (const value of whole) expect(Math.abs(value - focused.value)).toBeLessThanOrEqual(reach);
  }
  // If `focus` returned every tape whole, the comparisons would pass without testing anything.
  expect(shortened).toBeGreaterThan(200);
});

/**
 * Joins down to depth 0, where a plain shape ends each branch. The choices are functions so that
 * only the picked one is built; otherwise each level would build the operands of all joins.
 */
function randomBody(random: () => number, depth: number): Body {
  const size = 0.5 + random() * 4;
  const next = () => randomBody(random, depth - 1);
  const shapes = [
    () => sphere(randomPoint(random), size),
    () => capsule(randomPoint(random), randomPoint(random), size / 2),
    () => cylinder(randomPoint(random), randomPoint(random), size / 2),
    () => pick(random, [gyroid, diamond, primitive])({ period: 4 * size, wall: size / 4 }),
    () => pick(random, [cubic, bodyCentred, octet])({ period: 4 * size, rod: size / 4 }),
    () => tetrahedron,
    () => {
      const [x, y, z] = randomPoint(random);
      return box([x, y, z], [x + size, y + 1, z + 2 * size]);
    },
  ];
  const joins = [
    () => union(next(), next(), next()),
    () => intersect(next(), next()),
    () => subtract(next(), next()),
    () => smoothUnion(size, next(), next(), next()),
    () => offset(next(), size / 2 - 1),
    () => translate(next(), randomPoint(random)),
    () => rotate(next(), random() * 360, { axis: randomPoint(random), centre: [1, 2, 3] }),
    () => scale(next(), size / 2),
    () => mirror(next(), randomPoint(random)),
  ];
  return pick(random, depth === 0 ? shapes : joins)();
}

const tetrahedron = fromMesh({
  vertices: [0, 0, 0, 8, 0, 0, 0, 8, 0, 0, 0, 8],
  triangles: [0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2],
});

function pick<Choice>(random: () => number, choices: readonly Choice[]): Choice {
  return choices[Math.floor(random() * choices.length)]!;
}

function randomPoint(random: () => number): Point {
  return [random() * 20 - 10, random() * 20 - 10, random() * 20 - 10];
}
