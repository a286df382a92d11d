/*
 * Checks `shell` against volumes worked out by hand and against the messages of its refusals. One
 * table pairs makers of parts with expected volumes, the other pairs them with a piece of the
 * error text. The helpers build a new part at each call, so an opening is often picked on one copy
 * and used on another. Two tests at the end cover a wall just below the limit of a bend and the
 * error left when cutting fails.
 */
import { describe, expect, test, vi } from 'vitest';
import { Box, Cone, Cylinder, Ellipse, type Face, ModelingError, type Part } from '../index.ts';

const { PI } = Math;
/**
 * Looks for a face with an inner point at the part's greatest z, which suits flat tops; a part
 * that ends in a tip has no such face, and the `!` would hide the undefined.
 */
const topOf = (part: Part): Face =>
  part.faces().find((face) => Math.abs(face.interiorPoint().z - part.bbox().max.z) < 1e-9)!;
const bottomOf = (part: Part): Face =>
  part.faces().find((face) => Math.abs(face.interiorPoint().z - part.bbox().min.z) < 1e-9)!;
const block = () => Box(20, 20, 10);
const rounded = () => block().fillet(block().edges(), 2);
const housing = () => {
  const box = Box(40, 30, 20);
  // Picks the four vertical edges only, so the rims at top and bottom stay sharp.
  const upright = box.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5);
  return box.fillet(upright, 2);
};
/**
 * The pieces are 10 wide and 30 apart from centre to centre, so a gap of 20 keeps them separate
 * within one part.
 */
const pair = () => Box(10, 10, 10).fuse(Box(10, 10, 10).translate([30, 0, 0]));
/**
 * The lug reaches y = 11 + 4 = 15, flush with the block's side, and z = 4 + 4 = 8, which is 2
 * above the block's top at 6.
 */
const lug = () => Box(40, 30, 12).fuse(Box(20, 8, 8).translate([0, 11, 4]));
const notched = () => Box(40, 30, 12).cut(Box(10, 10, 4).translate([0, 10, 4]));
const drilled = () => Box(30, 30, 5).cut(Cylinder(2, 10));

/** A box with rounded edges: a smaller one, grown by the radius. */
const roundedVolume = (a: number, b: number, c: number, r: number) => {
  // The terms below are the inner box, a slab of thickness r on its six sides, quarter cylinders
  // along twelve edges that add up to three whole ones, and eight corners that add up to one ball.
  const [x, y, z] = [a - 2 * r, b - 2 * r, c - 2 * r];
  return (
    x * y * z + 2 * r * (x * y + y * z + z * x) + PI * r ** 2 * (x + y + z) + (4 / 3) * PI * r ** 3
  );
};

describe('shell', () => {
  // Inward rows subtract the hollow from the part: a closed block with walls of 1 has a hollow of
  // 18 × 18 × 8, and an open top adds the missing wall to the height, giving 9. Outward rows
  // subtract the original part from the grown one. For the cone, the largest ball has the radius
  // 200 / (10 + √500), about 6.18, so a wall of 1 scales the whole cone by 1 + 1 / 6.18.
  const sound: [what: string, make: () => Part, volume: number][] = [
    ['leaves an opening', () => block().shell(1, topOf(block())), 4000 - 18 * 18 * 9],
    ['hollows a closed part', () => block().shell(1), 4000 - 18 * 18 * 8],
    [
      'grows walls outside',
      () => block().shell(1, topOf(block()), { outward: true }),
      22 * 22 * 11 - 4000,
    ],
    [
      'rounds the corners of walls outside',
      () => block().shell(1, [], { outward: true, corners: 'round' }),
      roundedVolume(22, 22, 12, 1) - 4000,
    ],
    [
      'grows walls around the tip of a cone',
      () => Cone(10, 0, 20).shell(1, [], { outward: true }),
      // Both cones have their largest ball in the same place.
      Cone(10, 0, 20).volume * ((1 + (10 + Math.hypot(10, 20)) / 200) ** 3 - 1),
    ],
    [
      'makes a cup',
      () => Cylinder(10, 30).shell(1, topOf(Cylinder(10, 30))),
      PI * (100 * 30 - 81 * 29),
    ],
    [
      'keeps the wall around a hole',
      () => drilled().shell(1, topOf(drilled())),
      4500 - 20 * PI - (28 * 28 * 4 - 36 * PI),
    ],
    [
      'opens a face whose rim runs smoothly into rounds',
      () => rounded().shell(1, topOf(rounded())),
      roundedVolume(20, 20, 10, 2) - roundedVolume(18, 18, 8, 1) - 16 * 16,
    ],
    [
      'hollows a part with a lug that is flush with one side',
      () => lug().shell(1, bottomOf(lug())),
      40 * 30 * 12 + 20 * 8 * 2 - 38 * 28 * 11 - 18 * 6 * 2,
    ],
    [
      'hollows a part with a notch in an edge',
      () => notched().shell(1, bottomOf(notched())),
      40 * 30 * 12 - 10 * 10 * 4 - (38 * 28 * 11 - 12 * 10 * 4),
    ],
    ['hollows each piece', () => pair().shell(1), 2 * (1000 - 8 ** 3)],
    [
      'opens each piece where it has openings',
      () => pair().shell(1, pair().faces().facing([0, 0, 1])),
      2 * (1000 - 8 * 8 * 9),
    ],
    [
      'gives each piece the walls of its own faces',
      () => {
        const part = pair();
        // Sorting by x puts the right piece last. Its one thicker wall narrows that hollow from 8
        // to 7, while the left piece keeps 8 × 8 × 8.
        const [, right] = part.faces().facing([1, 0, 0]).sortBy('x');
        return part.shell(1, [], { walls: [[right!, 2]] });
      },
      1000 - 8 ** 3 + 1000 - 7 * 8 * 8,
    ],
    [
      'leaves sharp edges behind rounds as wide as the wall',
      () => housing().shell(2, topOf(housing())),
      40 * 30 * 20 - 36 * 26 * 18 - (4 - PI) * 2 ** 2 * 20,
    ],
    [
      'gives parts with such rounds the walls of their own faces',
      () => {
        const part = housing();
        // The floor of 5 under an open top leaves a hollow 20 − 5 = 15 high. The key is a whole
        // selection, and `entries()` can be run through just once, so `shell` has to manage with a
        // single pass.
        const walls = new Map([[part.faces().facing([0, 0, -1]), 5]]);
        return part.shell(2, topOf(part), { walls: walls.entries() });
      },
      40 * 30 * 20 - 36 * 26 * 15 - (4 - PI) * 2 ** 2 * 20,
    ],
    [
      'leaves sharp edges behind rounds that are narrower than the wall',
      () => rounded().shell(2.5),
      roundedVolume(20, 20, 10, 2) - 15 * 15 * 5,
    ],
  ];
  test.each(sound)('%s', (what, make, volume) => {
    const part = make();
    // Comparing the ratio with 1 makes the tolerance relative, so small and large parts are held
    // to the same precision.
    expect(part.volume / volume).toBeCloseTo(1, 6);
    expect(part.check()).toEqual([]);
    // The expected corner style is read from the row's name, so a row that asks for round corners
    // must have a name starting with "rounds".
    expect(part.info().corners).toBe(what.startsWith('rounds') ? 'round' : 'sharp');
  });

  // Each message is matched as a substring, which lets rows leave out coordinates or the start of
  // the text. The ellipse of 30 by 8 bends most sharply at the ends of its long axis, with a
  // radius of 8² / 30 = 2.13, so a wall of 2.2 is too thick there.
  const refused: [what: string, make: () => unknown, message: string][] = [
    [
      'two walls that fill the part',
      () => Box(10, 10, 10).shell(5),
      'shell: two walls of 5 do not fit into the part, which is 10 thick along X; use a thinner wall',
    ],
    [
      'a wall as deep as the part',
      () => Box(30, 30, 10).shell(10, topOf(Box(30, 30, 10))),
      'shell: a wall of 10 does not fit into the part, which is 10 deep along Z from the opening; use a thinner wall',
    ],
    [
      'walls that fill one leg of the part',
      () => {
        // Both legs are 40 − 30 = 10 thick, and two walls of 5.1 need 10.2.
        const angle = Box(40, 40, 10).cut(Box(30, 30, 10).translate([5, 5, 0]));
        return angle.shell(5.1, topOf(angle));
      },
      'shell: two walls of 5.1 do not fit into the part, which is 10 thick across the face at',
    ],
    [
      'walls outside that close a hole',
      () => drilled().shell(3, [], { outward: true }),
      'has a radius of 2, less than the wall of 3, and the outer wall would close it',
    ],
    [
      'walls inside that are thicker than a pin',
      () => Box(20, 20, 10).fuse(Cylinder(2, 30)).shell(2.5),
      'has a radius of 2, less than the wall of 2.5, which leaves no round inside',
    ],
    [
      'walls inside that fold over themselves where the part bends',
      () => Ellipse(30, 8).extrude(20).shell(2.2),
      'the part bends with a radius of 2.13 at (30, 0, ',
    ],
    [
      'walls inside that are thicker than the rounds of an oval edge',
      () => {
        // The outline's own tightest radius is 25² / 40 = 15.6, ample for a wall of 2.5, so it is
        // the round of 2 along the bottom edge that causes the refusal.
        const part = Ellipse(40, 25).extrude(20);
        return part.fillet(bottomOf(part).edges(), 2).shell(2.5);
      },
      ', 0), less than the wall of 2.5, which would fold over itself inside',
    ],
    [
      'walls outside that fold over themselves in an oval hole',
      () =>
        Box(80, 40, 10)
          .cut(Ellipse(30, 8).extrude(20).translate([0, 0, -10]))
          .shell(2.5, [], { outward: true }),
      'less than the wall of 2.5, which would fold over itself outside',
    ],
    [
      'a part without any wall',
      () => block().shell(1, block().faces()),
      'shell: leave at least one face closed',
    ],
  ];
  test.each(refused)('refuses %s', (_, make, message) => {
    expect(make).toThrow(message);
  });

  // The string '1' would pass a bare `> 0` because JavaScript converts it, so this row needs a
  // check of the type as well.
  test.each([0, -1, Number.NaN, '1', null])('refuses a thickness of %j', (thickness) => {
    expect(() => block().shell(thickness as number)).toThrow('the thickness must be positive');
  });
});

test('makes walls that just fit into the tightest bend', () => {
  const part = Ellipse(30, 8).extrude(20);
  // The wall of 2.1 stays just under the bend's radius of 2.13. The top of the extruded ellipse
  // has a single edge, whose length the formula below needs.
  const [rim] = part.faces().top().one().edges();
  // A line inside an ellipse, always as far from it, encloses its area − length · wall + π · wall².
  const hollow = PI * 240 - rim!.length * 2.1 + PI * 2.1 ** 2;
  // The hollow is 20 − 2.1 = 17.9 high, since the top is open and only the floor takes up height.
  expect(part.shell(2.1, topOf(part)).volume / (part.volume - hollow * 17.9)).toBeCloseTo(1, 5);
});

test('tells of the walls where no other way to hollow a part helps either', () => {
  const part = lug();
  // Replaces `cut` on this one part. The same lug with the same wall and opening succeeds in the
  // table above, so the error here comes from the failing cut, and it must still be reported under
  // the name of `shell`.
  vi.spyOn(part, 'cut').mockImplementation(() => {
    throw new ModelingError('cut: no result');
  });
  expect(() => part.shell(1, bottomOf(part))).toThrow(/^shell: .*make the inside as a body/);
});
