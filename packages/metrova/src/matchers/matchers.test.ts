import { expect, test } from 'vitest';
import { MeshEvidence } from '../evidence/mesh-evidence.ts';
import { matchers } from './matchers.ts';

const SIDES = 70;

/** An upright pin of radius 10 as a mesh that lies up to 0.01 mm within it, with a side to the right and to the left. */
function pinAt(x: number): MeshEvidence {
  const rim = Array.from({ length: SIDES }, (_, side) => (2 * Math.PI * (side + 0.5)) / SIDES);
  const points = [0, 5].flatMap((z) => [
    [x, 0, z],
    ...rim.map((angle) => [x + 10 * Math.cos(angle), 10 * Math.sin(angle), z]),
  ]);
  const top = SIDES + 1;
  const corners = rim.flatMap((_, side) => {
    const [one, next] = [side + 1, ((side + 1) % SIDES) + 1];
    const wall = [one, next, top + next, one, top + next, top + one];
    return [0, next, one, top, top + one, top + next, ...wall];
  });
  const triangles = {
    points: Float64Array.from(points.flat()),
    corners: Uint32Array.from(corners),
  };
  return new MeshEvidence(triangles, 0.01);
}

test.each([
  // The pins overlap by 0.005, and their meshes are 0.015 apart.
  [19.995, { atLeast: 0.002 }, 'inconclusive'],
  [19.995, { atLeast: 0, atMost: 0.5 }, 'passed'],
  [19.9, { atMost: 0 }, 'passed'],
  [20.2, { atLeast: 0.2 }, 'passed'],
  [20.2, { atLeast: 0.3 }, 'failed'],
])('of pins with axes %d apart, a gap of %j is %s', async (apart, claim, status) => {
  const [pin, other] = [pinAt(0), pinAt(apart)];
  const finding = await matchers.toHaveDistance.judge(pin, { to: {}, ...claim } as never, [other]);
  expect(finding.status).toBe(status);
});

/** A block of 80 × 50 × 20 mm as a mesh, whose foot is at this height. */
function blockAt(z: number): MeshEvidence {
  const points = [z, z + 20].flatMap((height) =>
    [-25, 25].flatMap((y) => [-40, 40].flatMap((x) => [x, y, height])),
  );
  const sides = [0, 2, 3, 1, 4, 5, 7, 6, 0, 1, 5, 4, 2, 6, 7, 3, 0, 4, 6, 2, 1, 3, 7, 5];
  const corners = [0, 4, 8, 12, 16, 20].flatMap((side) =>
    [0, 1, 2, 0, 2, 3].map((corner) => sides[side + corner]!),
  );
  const triangles = { points: Float64Array.from(points), corners: Uint32Array.from(corners) };
  return new MeshEvidence(triangles, 0);
}

test.each([
  // JSCAD puts a foot that belongs to 20 or 20.15 so far off.
  [19.99983, 'toHaveOverlap', { atMost: 0 }, 'passed'],
  [19.998, 'toHaveOverlap', { atMost: 0 }, 'failed'],
  [20.14989, 'toHaveDistance', { atLeast: 0.15 }, 'passed'],
  [20.148, 'toHaveDistance', { atLeast: 0.15 }, 'failed'],
] as const)(
  'of blocks of which one stands at %d, %s with %j is %s',
  async (z, name, claim, status) => {
    const [block, other] = [blockAt(0), blockAt(z)];
    const expected = { ...claim, with: {}, to: {} } as never;
    expect((await matchers[name].judge(block, expected, [other])).status).toBe(status);
  },
);
