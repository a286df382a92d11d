import { describe, expect, test } from 'vitest';
import { Box, Cylinder, type Edge, type Part } from '../index.ts';

const { PI } = Math;
const block = () => Box(20, 20, 10);
const edgeAt = (part: Part, x: number, y: number, z: number): Edge =>
  part.edges().find((edge) => edge.center().isClose([x, y, z], 1e-6))!;
const removed = (before: Part, after: Part) => before.volume - after.volume;

/** What a round of radius 1 takes from a right angle, for each length of the edge. */
const ROUND = 1 - PI / 4;

describe('fillet and chamfer', () => {
  const sound: [what: string, make: () => [Part, Part], volume: number][] = [
    [
      'rounds one edge',
      () => [block(), block().fillet(edgeAt(block(), 10, 0, 5), 2)],
      4 * ROUND * 20,
    ],
    [
      'rounds all edges and their corners',
      () => [block(), block().fillet(block().edges(), 1)],
      ROUND * (200 - 24) + 8 * (1 - PI / 6),
    ],
    [
      'rounds each edge by its own radius',
      () => {
        const part = block();
        return [part, part.fillet([edgeAt(part, 10, 0, 5), edgeAt(part, -10, 0, 5)], [1, 3])];
      },
      ROUND * 20 * (1 + 9),
    ],
    [
      'fills an inner corner',
      () => {
        const step = block().cut(Box(10, 20, 5).translate([5, 0, 2.5]));
        return [step, step.fillet(edgeAt(step, 0, 0, 0), 2)];
      },
      -4 * ROUND * 20,
    ],
    [
      'rounds the rim of a cylinder',
      () => [Cylinder(5, 10), Cylinder(5, 10).fillet(Cylinder(5, 10).edges()[0]!, 1)],
      // The section turns around the axis, where its centre of area is.
      2 * PI * (ROUND * 5 - (5 / 6 - PI / 4)),
    ],
    [
      'bevels all edges and their corners',
      () => [block(), block().chamfer(block().edges(), 1)],
      0.5 * (200 - 24) + (8 * 5) / 6,
    ],
    [
      'bevels by two lengths',
      () => {
        const part = block();
        return [part, part.chamfer(edgeAt(part, 10, 0, 5), 3, { length2: 1 })];
      },
      30,
    ],
    [
      'bevels by an angle',
      () => {
        const part = block();
        return [part, part.chamfer(edgeAt(part, 10, 0, 5), 2, { angle: 45 })];
      },
      40,
    ],
  ];
  test.each(sound)('%s', (_, make, volume) => {
    const [before, after] = make();
    expect(removed(before, after)).toBeCloseTo(volume, 6);
    expect(after.check()).toEqual([]);
  });

  test('two lengths are measured from the given face', () => {
    const part = block();
    const edge = edgeAt(part, 10, 0, 5);
    for (const face of edge.faces()) {
      const bevelled = part.chamfer(edge, 3, { length2: 1, face });
      const left = bevelled.faces().find((one) => one.normalAt().isClose(face.normalAt(), 1e-9))!;
      expect(face.area - left.area).toBeCloseTo(3 * 20, 6);
    }
  });

  test('edges that continue a selected one are rounded with it, or named', () => {
    const part = block();
    const upright = part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5);
    const rounded = part.fillet(upright, 3);
    const side = edgeAt(rounded, 10, 0, 5);
    const all = rounded.edges().filter((edge) => Math.abs(edge.center().z - 5) < 1e-6);
    expect(all).toHaveLength(8);
    expect(rounded.fillet(side, 1).volume).toBeCloseTo(rounded.fillet(all, 1).volume, 6);
    expect(() => rounded.fillet(side, 1, { propagate: false })).toThrow(
      /runs on tangentially into an edge that is not selected at \(10, -7, 5\) and \(10, 7, 5\)/,
    );
  });

  test('faces and edges picked before a round serve after it', () => {
    const part = block();
    const [one, other] = [edgeAt(part, 10, 0, 5), edgeAt(part, -10, 0, 5)];
    const twice = part.fillet(one, 2).fillet(other, 2);
    expect(removed(part, twice)).toBeCloseTo(8 * ROUND * 20, 6);
  });

  const refused: [what: string, make: (part: Part) => unknown, message: RegExp][] = [
    [
      'rounds that overlap, with the largest size',
      (part) => part.fillet(part.edges(), 8),
      /^fillet: the radius is too large; the rounds on edges 10 apart would overlap \(largest possible setback here: 5\)$/,
    ],
    [
      'a round beyond the next edge',
      (part) => part.chamfer(edgeAt(part, 10, 0, 5), 12),
      /^chamfer: the length is too large; .* edges 10 apart .* \(largest possible setback here: 10\)$/,
    ],
    [
      'a bevel that misses the other face',
      (part) => part.chamfer(edgeAt(part, 10, 0, 5), 1, { angle: 90 }),
      /^chamfer: a bevel at 90 degrees .* meets it at 90 degrees; use an angle below 90$/,
    ],
    [
      'a round for each of too few edges',
      (part) => part.fillet(part.edges(), [1, 2]),
      /^fillet: got 2 sizes for 12 edges/,
    ],
    [
      'rounds that are no circles',
      (part) => part.fillet(part.edges(), 1, { continuity: 2 }),
      /SM_ERR_NOT_SUPPORTED: .*; leave the option out/,
    ],
    [
      'an edge of a smooth run',
      (part) => {
        const upright = part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5);
        const rounded = part.fillet(upright, 3);
        return rounded.fillet(
          rounded.edges().filter((edge) => edge.convexity === 'smooth'),
          1,
        );
      },
      /^fillet: the selection holds only seam or smooth edges, nothing to fillet$/,
    ],
  ];
  test.each(refused)('refuses %s', (_, make, message) => {
    expect(() => make(block())).toThrow(message);
  });

  test.each([0, -1, Number.NaN, Infinity, '1', null, []])('refuses a size of %j', (size) => {
    const part = block();
    expect(() => part.fillet(part.edges(), size as number)).toThrow('the radius must be positive');
    expect(() => part.chamfer(part.edges(), size as number)).toThrow('the length must be positive');
  });
});
