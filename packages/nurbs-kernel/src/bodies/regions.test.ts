/*
 * Checks how bodies divide space into regions, on boxes whose places are known. Each body is
 * paired with a function that names the space around a point from the boxes alone, so the kernel's
 * answer is compared with one found independently. One test steps off both sides of each face, and
 * the last compares the volumes of the solids made from the shells. The bodies are built once and
 * shared, so a test must leave them as they are.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { type KernelCalls } from '../contract.ts';
import { type BrepId, enumerations, type Point } from '../records.ts';
import { createKernelModule } from '../module.ts';
import { add, cross, dot, scaled, subtract, unit } from '../vectors.ts';
import type { BrepDump } from './dump.ts';

const k = (await createKernelModule()) as unknown as KernelCalls;
const { UNION, DIFFERENCE, MERGE } = enumerations.BooleanOp;

type Box = readonly [low: Point, size: Point];
const big: Box = [
  [0, 0, 0],
  [10, 10, 10],
];
/**
 * Reaches from 2 to 8 on each axis, as the second triple is a size: 6³ = 216.
 */
const cavity: Box = [
  [2, 2, 2],
  [6, 6, 6],
];
const floating: Box = [
  [4, 4, 4],
  [2, 2, 2],
];
const half: Box = [
  [5, 0, 0],
  [10, 10, 10],
];

const solid = ([low, size]: Box) => k.create_box(low, ...size);
/**
 * Points on a border are not inside. Where boxes are nested, the innermost is asked first, since
 * its points lie in the outer ones too.
 */
const isIn = ([low, size]: Box, point: Point) =>
  point.every((at, axis) => at > low[axis]! && at < low[axis]! + size[axis]!);

/** A body, and the name of the space in which a point lies. */
const bodies: Record<string, readonly [BrepId, (point: Point) => string]> = {
  'a box': [solid(big), (point) => (isIn(big, point) ? 'cell' : 'outside')],
  'a box with a cavity': [
    k.boolean(solid(big), solid(cavity), DIFFERENCE),
    (point) => (isIn(cavity, point) ? 'void' : isIn(big, point) ? 'cell' : 'outside'),
  ],
  'a box that floats in a cavity': [
    k.boolean(k.boolean(solid(big), solid(cavity), DIFFERENCE), solid(floating), UNION),
    (point) =>
      isIn(floating, point)
        ? 'cell'
        : isIn(cavity, point)
          ? 'void'
          : isIn(big, point)
            ? 'cell'
            : 'outside',
  ],
  'two boxes as cells': [
    k.boolean(solid(big), solid(half), MERGE),
    (point) => (isIn(big, point) || isIn(half, point) ? 'cell' : 'outside'),
  ],
  'a sheet': [k.copy_faces(k.brep_faces(solid(big)).slice(0, 1)), () => 'outside'],
};

const nameOf = ({ infinite, void: isVoid }: BrepDump['regions'][number]) =>
  infinite ? 'outside' : isVoid ? 'void' : 'cell';

for (const [name, [body, spaceAt]] of Object.entries(bodies)) {
  test(`each side of the faces of ${name} knows the space before it`, () => {
    const dump = k.brep_dump(body, true);
    for (const [index, { uses, surface }] of dump.faces.entries()) {
      // One use for each side, even on a sheet or a wall between two cells.
      assert.equal(uses.length, 2);
      for (const { shell, same, loops } of uses) {
        const region = dump.regions.find(({ shells }) => shells.includes(shell!));
        // The face is on the left of its loops, for someone who stands on this side.
        const corners = loops[0]!.edges.map(([edge, forward]) => {
          const { v0, v1 } = dump.edges[edge]!;
          return dump.vertices[forward ? v0 : v1]!;
        });
        // Three corners suffice, as these faces are flat and convex: (0, 0, 0), (10, 0, 0), (10,
        // 10, 0) give a normal along +z.
        const [a, b, c] = corners as [Point, Point, Point];
        const normal = unit(cross(subtract(b, a), subtract(c, b)));
        const place = k.face_interior_point(k.brep_faces(body)[index]!);
        // A step of 0.01 can't cross into another space, because the walls and gaps are at least 2
        // thick.
        assert.equal(spaceAt(add(place, scaled(normal, 0.01))), nameOf(region!));
        assert.ok(surface?.kind === 'plane');
        const { x_dir, y_dir } = surface.placement;
        assert.equal(dot(cross(x_dir, y_dir), normal) > 0, same);
      }
    }
  });
}

test('cavities come as the solids that fill them, with what floats in them', () => {
  const volumes = (ids: readonly BrepId[]) =>
    ids.map((id) => Math.round(k.brep_measure(id, 1e-9).volume));
  const fillings = (name: string) => k.void_shells(bodies[name]![0]).map(volumes);
  assert.deepEqual(fillings('a box'), []);
  assert.deepEqual(fillings('a box with a cavity'), [[216]]);
  // The filling comes before the floating box, whose volume is 2³ = 8.
  assert.deepEqual(fillings('a box that floats in a cavity'), [[216, 8]]);
  // The boxes overlap from 5 to 10 along x, which leaves three cells of 5 × 10 × 10.
  assert.deepEqual(k.region_shells(bodies['two boxes as cells']![0]).map(volumes), [
    [500],
    [500],
    [500],
  ]);
});
