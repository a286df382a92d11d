/*
 * Solids of known volume get a hole, boss, bevel or round that is then taken out, so volume and
 * face count tell whether the plain solid came back. Small builders make the solids and pick faces
 * and edges by position and shape, and a selection has to come from the part it is used on.
 * Refusals are matched by their message, which names the place of the face that failed.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import {
  Box,
  Cylinder,
  type Face,
  GridLocations,
  type Part,
  type PointLike,
  Pos,
  setGuardSeconds,
} from '../index.ts';
import { resetGuard } from '../guard/guard.ts';
import { ext } from '../kernel/module.ts';

const { PI } = Math;
const block = () => Box(20, 20, 10);
/**
 * The first match wins, so the point has to lie inside one face and not on an edge that two share.
 * A point off the surface gives undefined despite the assertion.
 */
const faceAt = (part: Part, point: PointLike): Face =>
  part.faces().find((face) => face.distanceTo(point) < 1e-6)!;
/**
 * The block is 10 high, so a vertical edge spans more than 9 in z, while level edges and full
 * circles span 0.
 */
const upright = (part: Part) =>
  part.edges().filter((edge) => Math.abs(edge.start.z - edge.end.z) > 9);
const curved = (part: Part) => part.faces().filter((face) => !face.isPlanar);
const rimmed = () => {
  const part = block().cut(Cylinder(3, 20));
  return part.fillet(
    part.edges().filter((edge) => edge.geomType === 'circle'),
    1,
  );
};

// One test cuts the time limit to a microsecond and spies on the kernel, and neither may reach the
// tests that follow.
afterEach(() => {
  resetGuard();
  vi.restoreAllMocks();
});

describe('removeFaces', () => {
  // Every row has to come back to the bare block. The bevel is found by the product of its
  // normal's x and y, about 0.5 at 45 degrees and 0 on the sides of a box. The slot's floor lies
  // at z = 0 and its walls at x = -2 and 2.
  const features: [what: string, make: () => Part, selection: (part: Part) => Iterable<Face>][] = [
    ['a hole', () => block().cut(Cylinder(3, 20)), curved],
    [
      'a blind hole by its wall alone',
      () => block().cut(Pos(0, 0, 5).mul(Cylinder(3, 10))),
      curved,
    ],
    ['a boss by its wall alone', () => block().fuse(Pos(0, 0, 5).mul(Cylinder(3, 10))), curved],
    [
      'two holes',
      () => block().cut(Pos(5, 0).mul(Cylinder(3, 20)), Pos(-5, 0, 5).mul(Cylinder(3, 4))),
      curved,
    ],
    [
      'a slot that is open at both ends',
      () => block().cut(Pos(0, 0, 5).mul(Box(4, 30, 10))),
      (part) =>
        [
          [-2, 0, 2],
          [2, 0, 2],
          [0, 0, 0],
        ].map((point) => faceAt(part, point)),
    ],
    [
      'a bevel',
      () => block().chamfer(upright(block()), 2),
      (part) =>
        part.faces().filter((face) => Math.abs(face.normalAt().x * face.normalAt().y) > 0.1),
    ],
    ['a round, which goes as one', () => block().fillet(upright(block()), 2), curved],
  ];
  test.each(features)('takes out %s', (_, make, selection) => {
    const part = make().named('Lid');
    const plain = part.removeFaces([...selection(part)]);
    expect(plain.volume).toBeCloseTo(4000, 6);
    // Volume alone would miss a leftover seam that splits a side in two.
    expect(plain.faces()).toHaveLength(6);
    expect(plain.check()).toEqual([]);
    expect(plain.name).toBe('Lid');
  });

  test('takes a boss out together with the hole through it, and never only one of them', () => {
    const boss = Pos(3, 3, 7).mul(Cylinder(3, 4));
    const hole = Pos(3, 3).mul(Cylinder(1, 40));
    // The wall reaches z = 20, above the boss top at 9, so taking the boss out leaves the height
    // of the part as it was.
    const wall = Pos(0, -9, 10).mul(Box(20, 2, 20));
    const plain = block().fuse(wall);
    const part = plain.fuse(boss).cut(hole);
    expect(part.removeFaces(curved(part)).volume).toBeCloseTo(plain.volume, 6);
    // Without the wall the boss is the highest point, and its removal would lower the top from 9
    // to 5, which is refused.
    const highest = block().fuse(boss).cut(hole);
    expect(() => highest.removeFaces(curved(highest))).toThrow('a part that shrank along Z');
  });

  test('leaves what cannot be removed where that is wished, and else tells why', () => {
    const part = block().cut(Pos(5, 0).mul(Cylinder(3, 20)));
    // The first face is an outer side of the block, the second the hole's wall at x = 5 + 3. With
    // partial the side stays and the hole is still filled.
    const selection = [faceAt(part, [-10, 0, 0]), faceAt(part, [8, 0, 0])];
    expect(() => part.removeFaces(selection)).toThrow(
      /^removeFaces: .+ at \(-10, 0, 0\); select every face of the feature/,
    );
    expect(part.removeFaces(selection, { partial: true }).volume).toBeCloseTo(4000, 6);
  });

  test('refuses nothing and everything', () => {
    expect(() => block().removeFaces([])).toThrow('removeFaces: no faces selected');
    expect(() => block().removeFaces(block().faces())).toThrow(
      'removeFaces: that is every face of the part; nothing would be left',
    );
    expect(() => block().removeFaces(Cylinder(3, 5).faces())).toThrow('is not a face of this part');
  });

  test('runs in the kernel of the probe worker', () => {
    // The spy sees calls in this process only, so silence shows that the removal ran elsewhere.
    const here = vi.spyOn(ext, 'defeature');
    const part = block().cut(Cylinder(3, 20));
    const top = faceAt(part, [9, 9, 5]);
    const plain = part.removeFaces(curved(part));
    expect(plain.faces().derivedFrom(top)).toHaveLength(1);
    // This comes after the removal that has to succeed, since no step could finish within the new
    // limit.
    setGuardSeconds(1e-6);
    expect(() => part.removeFaces(curved(part))).toThrow(
      'removeFaces: the kernel did not finish within 0.000001 s at (0, 0, 0)',
    );
    expect(here).not.toHaveBeenCalled();
  });
});

describe('removeFillets', () => {
  test('makes edges and corners sharp again', () => {
    const part = block().fillet(block().edges(), 2);
    // 12 edges and 8 corners.
    expect(part.faces().fillets()).toHaveLength(20);
    const sharp = part.removeFillets(part.faces());
    expect(sharp.volume).toBeCloseTo(4000, 6);
    expect(sharp.faces()).toHaveLength(6);
  });

  test('takes out rounds that were made along others', () => {
    const part = block().fillet(upright(block()), 3);
    const both = part.fillet(part.edges().top(), 1);
    expect(both.removeFillets(both.faces()).volume).toBeCloseTo(4000, 6);
    // The rims of radius 1 lie between z = 4 and 5, and the upright rounds end below them.
    const rims = both.faces().filter((face) => !face.isPlanar && face.interiorPoint().z > 4);
    expect(both.removeFaces(rims).volume).toBeCloseTo(part.volume, 6);
  });

  test('takes one of two rims, and all rims of a plate', () => {
    const part = rimmed();
    const [rim] = part.faces().fillets();
    const one = part.removeFillets(rim!);
    expect(one.faces().fillets()).toHaveLength(1);
    // The hole without its rims takes 9π · 10 = 90π from the block.
    expect(one.removeFillets(one.faces()).volume).toBeCloseTo(4000 - 90 * PI, 6);

    const holes = GridLocations(10, 10, 6, 5).mul(Cylinder(3, 20));
    const plate = Box(70, 60, 5).cut(holes);
    const rounded = plate.fillet(
      plate.edges().filter((edge) => edge.geomType === 'circle'),
      0.5,
    );
    expect(rounded.removeFillets(rounded.faces()).volume).toBeCloseTo(plate.volume, 5);
  });

  test('refuses to end a round in the middle of its run', () => {
    const part = block().fillet(block().edges(), 2);
    const [one] = part.faces().fillets();
    expect(() => part.removeFillets(one!)).toThrow(
      /^removeFillets: the kernel .+ at \(.+\); select every fillet/,
    );
    // Nothing could be removed, so the part comes back as it was.
    expect(part.removeFillets(one!, { partial: true }).volume).toBeCloseTo(part.volume, 9);
    expect(() => part.removeFillets(faceAt(part, [0, 0, 5]))).toThrow(
      'removeFillets: the faces are no fillets',
    );
  });
});

describe('fillets', () => {
  test('are told by their radius', () => {
    const part = block().fillet(upright(block()), 3);
    const both = part.fillet(part.edges().top(), 1);
    expect(both.faces().fillets(1)).toHaveLength(4); // corners belong to the larger round that they run along, too
    // 4 upright rounds, 4 straight ones along the top and 4 at its corners.
    expect(both.faces().fillets()).toHaveLength(12);
    expect(() => both.faces().fillets(0)).toThrow('fillets: maxRadius must be positive');
  });

  test('are no holes, ends of slots or walls between rounds', () => {
    expect(rimmed().faces().fillets()).toHaveLength(2);
    // The flat walls run smoothly into the half cylinders at the ends, much as they would into a
    // fillet.
    const slot = Box(4, 10, 10).fuse(
      Pos(0, 5).mul(Cylinder(2, 10)),
      Pos(0, -5).mul(Cylinder(2, 10)),
    );
    expect(block().cut(slot).faces().fillets()).toHaveLength(0);
  });
});
