/*
 * Tests edits that push faces around: `moveFaces` and `offsetFaces`, shells with walls of
 * different thickness, and `offset` of a whole part. Most cases are table rows with a function
 * that builds the part and either a volume worked out by hand or a piece of the expected message.
 * The helpers build a part anew at each call and pick faces by a point on them, so an edit often
 * gets a face from a second call of the same helper and has to find its counterpart in its own
 * part.
 */
import { describe, expect, test } from 'vitest';
import {
  Axis,
  Box,
  Cylinder,
  Ellipse,
  type Face,
  Location,
  Part,
  type PointLike,
  Pos,
  Sphere,
} from '../index.ts';

const { PI } = Math;
/** The face that a point lies on. */
const faceAt = (part: Part, point: PointLike): Face =>
  part.faces().find((face) => face.distanceTo(point) < 1e-6)!;

/**
 * Spans -10 to 10 in x and y and -5 to 5 in z, with a volume of 4000. The points and volumes below
 * rest on these numbers.
 */
const block = () => Box(20, 20, 10);
/**
 * The hole goes right through and takes away 9 * PI * 10 = 90 * PI. Tilted by 20 degrees, its
 * level section is stretched by 1 / cos(20°), and the volume it removes grows by the same factor.
 */
const drilled = () => block().cut(Cylinder(3, 20));
const hole = (part: Part) => faceAt(part, [3, 0, 0]);
/**
 * The point lies near a corner, clear of the hole of radius 3, so that it also finds the top of a
 * drilled or pocketed block.
 */
const top = (part: Part) => faceAt(part, [9, 9, 5]);
/**
 * The cylinder spans z from 0 to 10, which leaves a pocket 5 deep with its floor at z = 0. Sunk by
 * 2, it removes 9 * PI * 7 = 63 * PI; sunk by 8, it would end below the bottom at -5.
 */
const pocketed = () => block().cut(Pos(0, 0, 5).mul(Cylinder(3, 10)));
const upright = (part: Part) =>
  part.edges().filter((edge) => Math.abs(edge.start.z - edge.end.z) > 9);
const rounded = () => block().fillet(upright(block()), 3);
/**
 * Each rounded corner loses radius ** 2 * (1 - PI / 4) of the square, and there are four of them.
 */
const roundedArea = (size: number, radius: number) => size ** 2 - (4 - PI) * radius ** 2;
/**
 * The cavity is closed on all sides, with six walls of area 36 each; a limit of 37 therefore picks
 * them out from the faces of the block.
 */
const hollow = () => block().cut(Box(6, 6, 6));
/**
 * An offset goes away from the material, here into the cavity. A distance of 1 narrows it from 6
 * to 5 and leaves 5 * 36 of empty space.
 */
const cavityWall = (part: Part) => faceAt(part, [3, 0, 0]);

describe('moved and offset faces', () => {
  const sound: [what: string, make: () => Part, volume: number][] = [
    ['a block grows taller', () => block().offsetFaces(top(block()), 2), 4800],
    ['and lower', () => block().offsetFaces(top(block()), -2), 3200],
    ['a hole moves', () => drilled().moveFaces(hole(drilled()), [5, 0, 0]), 4000 - 90 * PI],
    ['a hole gets narrower', () => drilled().offsetFaces(hole(drilled()), 1), 4000 - 40 * PI],
    [
      'a hole is turned about the block',
      () =>
        drilled().moveFaces(hole(drilled()), Location.about(new Axis([5, 0, 0], [0, 0, 1]), 90)),
      4000 - 90 * PI,
    ],
    [
      'a hole leans',
      () =>
        drilled().moveFaces(hole(drilled()), Location.about(new Axis([0, 0, 0], [1, 0, 0]), 20)),
      4000 - (90 * PI) / Math.cos((20 * PI) / 180),
    ],
    [
      'a floor sinks',
      () => pocketed().offsetFaces(faceAt(pocketed(), [0, 0, 0]), -2),
      4000 - 63 * PI,
    ],
    [
      'a wall moves with its rounds',
      () => {
        const part = rounded();
        const wall = faceAt(part, [10, 0, 0]);
        // The rounds are tangent to the wall and have to travel with it. The block becomes 5
        // longer over its width of 20, which adds 100 to the section. The selection may be nested,
        // as the inner array shows.
        return part.moveFaces(
          [wall, wall.neighbors().filter((face) => face.geomType === 'cylinder')],
          [5, 0, 0],
        );
      },
      10 * (roundedArea(20, 3) + 100),
    ],
    [
      'rounds between offset walls go along',
      () => {
        const part = rounded();
        const walls = part
          .faces()
          .filter((face) => face.isPlanar && Math.abs(face.interiorPoint().z) < 4);
        // Only the flat walls are selected. The rounds between them follow, from radius 3 to 4,
        // while the width goes from 20 to 22.
        return part.offsetFaces(walls, 1);
      },
      10 * roundedArea(22, 4),
    ],
    [
      'free-form faces go on to where they meet',
      () => {
        // As free-form surfaces the faces must still be extended: the hole's wall has to follow
        // the top from a height of 10 to 12, which makes 9 * PI * 12 = 108 * PI.
        const part = drilled().toNurbs();
        const lifted = part.offsetFaces(top(part), 2);
        return lifted.moveFaces(hole(lifted), [5, 0, 0]);
      },
      4800 - 108 * PI,
    ],
    [
      'a curved wall grows',
      () => {
        const part = Ellipse(10, 6).extrude(10);
        // A convex outline offset by d gains its perimeter times d plus PI * d ** 2. The ellipse
        // has an area of 60 * PI and a perimeter of about 51.054.
        return part.offsetFaces(
          part.faces().filter((face) => !face.isPlanar),
          1,
        );
      },
      10 * (60 * PI + 51.0539977 + PI),
    ],
    ['a cavity shrinks', () => hollow().offsetFaces(cavityWall(hollow()), 1), 4000 - 5 * 36],
    [
      'a cavity moves',
      () =>
        hollow().moveFaces(
          hollow()
            .faces()
            .filter((face) => face.area < 37),
          [2, 0, 0],
        ),
      4000 - 216,
    ],
  ];
  test.each(sound)('%s', (_, make, volume) => {
    const part = make();
    // The ratio makes the tolerance relative: the volume may be off by no more than 5e-8 of
    // itself, whatever the size of the part.
    expect(part.volume / volume).toBeCloseTo(1, 7);
    expect(part.check()).toEqual([]);
  });

  test('keep their tags, names and exact shapes, edit after edit', () => {
    const part = drilled().named('Plate').colored('red');
    const wall = hole(part);
    const once = part.moveFaces(wall, [5, 0, 0]);
    // `wall` belongs to `part`, not to `once`, so the second edit has to find the face that
    // descends from it.
    const twice = once.moveFaces(wall, [-5, 0, 0]);
    expect(twice.name).toBe('Plate');
    expect(twice.faces().derivedFrom(wall).one().equals(hole(twice))).toBe(true);
    // A surface rebuilt by approximation would miss this precision, and the kinds of edges
    // compared below would change with it.
    expect(hole(twice).radius).toBeCloseTo(3, 12);
    expect(
      twice
        .edges()
        .map((edge) => edge.geomType)
        .toSorted(),
    ).toEqual(
      part
        .edges()
        .map((edge) => edge.geomType)
        .toSorted(),
    );
    expect(twice.volume).toBeCloseTo(part.volume, 8);
  });

  test('come back as a copy where nothing moves', () => {
    const part = block();
    for (const copy of [part.moveFaces(top(part), [0, 0, 0]), part.offsetFaces(top(part), 0)]) {
      // Even without a change the caller gets a part with its own handle, while the volume is
      // exactly the same number.
      expect(copy._h).not.toBe(part._h);
      expect(copy.volume).toBe(part.volume);
    }
  });

  // Both matrices keep the faces' form but not their size or handedness. A move has to be rigid,
  // so a factor of 2 and a negated x axis are each refused.
  const scaled = new Location([2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1]);
  const mirrored = new Location([-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]);
  const refused: [what: string, make: () => Part, message: string][] = [
    ['a scale', () => block().moveFaces(top(block()), scaled), 'no scale, no mirror'],
    ['a mirror', () => block().moveFaces(top(block()), mirrored), 'no scale, no mirror'],
    [
      'a text',
      () => block().moveFaces(top(block()), 'up' as never),
      'moveFaces: by must be a Location or a vector, not string',
    ],
    [
      'an endless way',
      () => block().moveFaces(top(block()), [0, 0, Infinity]),
      'moveFaces: the vector must be finite',
    ],
    [
      'no distance',
      () => block().offsetFaces(top(block()), NaN),
      'offsetFaces: distance must be a finite number',
    ],
    ['no face', () => block().offsetFaces([], 1), 'offsetFaces: no faces selected'],
    [
      'a wall without its rounds',
      () => rounded().moveFaces(faceAt(rounded(), [10, 0, 0]), [5, 0, 0]),
      'tangentially, so it must be moved with it (the kernel keeps tangent faces together); add it to the faces',
    ],
    [
      'walls that move apart from their round',
      () => {
        const part = rounded();
        // The second point lies in the middle of a round: its axis is at (7, 7), and 7 + 3 *
        // cos(45°) is 9.1213203. The round also touches a wall that is not selected, from which it
        // would come apart.
        const [one, other] = [faceAt(part, [10, 0, 0]), faceAt(part, [9.1213203, 9.1213203, 0])];
        return part.offsetFaces([one, other], 1);
      },
      'tangentially',
    ],
    [
      'a hole that closes',
      () => drilled().offsetFaces(hole(drilled()), 3),
      'would shrink to nothing (its radius reaches 0)',
    ],
    [
      'a top below the bottom',
      () => block().offsetFaces(top(block()), -12),
      'do not close the part again',
    ],
    [
      'a hole that leaves the block',
      () => drilled().moveFaces(hole(drilled()), [9, 0, 0]),
      'do not close the part again',
    ],
    [
      'a floor that sinks through the bottom',
      () => pocketed().offsetFaces(faceAt(pocketed(), [0, 0, 0]), -8),
      'do not close the part again',
    ],
    ...[12, 25].map((distance): (typeof refused)[number] => [
      `a piece that grows ${distance} into the next one, flush with it`,
      () => {
        // The pieces end at x = 5 and start again at x = 15. Growing by 12 stops inside the second
        // piece and by 25 passes beyond its far side at 25, and since both have the same section,
        // their walls fall together.
        const pieces = Box(10, 10, 10).fuse(Pos(20, 0).mul(Box(10, 10, 10)));
        return pieces.offsetFaces(faceAt(pieces, [5, 0, 0]), distance);
      },
      'do not close the part again',
    ]),
    [
      'a pocket that ends in one from below, just as wide',
      () => {
        // The first slot reaches from the top down to z = -1, the second from the bottom up to z =
        // 1. Moved by 10 in x, the first comes to lie exactly over the second and overlaps it by 2
        // in height.
        const slots = [Pos(-5, 0, 5), Pos(5, 0, -5)].map((place) => place.mul(Box(4, 4, 12)));
        const part = block().cut(slots);
        // The bounds in x and z select the slot's floor and walls, and `z < 5` keeps the top of
        // the block out.
        const upper = part.faces().filter((face) => {
          const { x, z } = face.interiorPoint();
          return x < -2 && x > -8 && z > -2 && z < 5;
        });
        return part.moveFaces(upper, [10, 0, 0]);
      },
      'do not close the part again',
    ],
    ['a ball', () => Sphere(5).offsetFaces(Sphere(5).faces(), 1), 'meets no other face'],
    [
      'a top that meets a cavity',
      () => hollow().offsetFaces(top(hollow()), -3),
      'the offset faces reach a cavity of the part',
    ],
    [
      'a part with something in its cavity',
      () => {
        // The ball does not touch the walls of the cavity, so it remains a body of its own inside.
        const part = hollow().fuse(Sphere(1));
        return part.offsetFaces(top(part), 1);
      },
      'has a body inside a cavity',
    ],
  ];
  test.each(refused)('refuse %s', (_, make, message) => {
    expect(make).toThrow(message);
  });
});

describe('walls of their own thickness', () => {
  const bottom = (part: Part) => faceAt(part, [0, 0, -5]);
  const side = (part: Part) => faceAt(part, [10, 0, 0]);
  // Inward walls leave 4000 less the hollow, and outward ones the outer box less 4000. In the
  // first row a floor of 3 and an open top leave a height of 7, and walls of 1 leave 18 by 18. The
  // last row shows that a thickness of -1 counts as 1.
  const sound: [what: string, make: (part: Part) => Part, volume: number][] = [
    [
      'in an open box',
      (part) => part.shell(1, top(part), { walls: [[bottom(part), 3]] }),
      4000 - 18 * 18 * 7,
    ],
    [
      'outside an open box',
      (part) => part.shell(1, top(part), { outward: true, walls: new Map([[side(part), 2]]) }),
      23 * 22 * 11 - 4000,
    ],
    [
      'in a closed box',
      (part) => part.shell(1, [], { walls: [[[bottom(part), side(part)], 2]] }),
      4000 - 17 * 18 * 7,
    ],
    [
      'outside a closed box',
      (part) => part.shell(1, [], { outward: true, walls: [[side(part), 0.5]] }),
      21.5 * 22 * 12 - 4000,
    ],
    [
      'that are the common one',
      (part) => part.shell(1, [], { walls: [[side(part), -1]] }),
      4000 - 18 * 18 * 8,
    ],
  ];
  test.each(sound)('%s', (_, make, volume) => {
    const part = make(block());
    expect(part.volume / volume).toBeCloseTo(1, 7);
    expect(part.check()).toEqual([]);
  });

  // `walls` is typed as unknown so that the rows can also hold malformed values.
  const refused: [what: string, walls: (part: Part) => unknown, message: string][] = [
    [
      'two for one face',
      (part) => [
        [side(part), 3],
        [side(part), 2],
      ],
      'is given two wall thicknesses (3 and 2)',
    ],
    [
      'one for an opening',
      (part) => [[top(part), 3]],
      'shell: the plane face at (0, 0, 5) is an opening; it has no wall',
    ],
    ['none at all', (part) => [[side(part), 0]], "shell: a wall's thickness must not be zero"],
    [
      'something else',
      () => 3,
      'shell: walls takes [faces, thickness] pairs, or a Map of faces to thicknesses',
    ],
  ];
  test.each(refused)('refuses %s', (_, walls, message) => {
    const part = block();
    expect(() => part.shell(1, top(part), { walls: walls(part) as never })).toThrow(message);
  });
});

describe('a part that grows on all sides', () => {
  // A convex body grown by 1 gains a slab on each face (two of 400 and four of 200), a quarter
  // cylinder along its edges, 200 * PI / 4 = 50 * PI in all, and an eighth of a ball at each of
  // the eight corners, which together make one ball.
  const grown = 4000 + 2 * 400 + 4 * 200 + PI * 50 + (4 / 3) * PI;
  // A grown part gets smaller holes and cavities: the radius goes from 3 to 2 and the cavity from
  // 6 to 4 wide. The two pieces stand 1 apart and close the gap as each grows by 1, giving a
  // length of 41 + 2 = 43.
  const sound: [what: string, make: () => Part, volume: number][] = [
    ['rounds its corners', () => block().offset(1), grown],
    ['or keeps them sharp', () => block().offset(1, { corners: 'sharp' }), 22 * 22 * 12],
    ['and shrinks', () => block().offset(-1), 18 * 18 * 8],
    ['with its holes', () => drilled().offset(1, { corners: 'sharp' }), (22 * 22 - 4 * PI) * 12],
    ['into its cavity', () => hollow().offset(1, { corners: 'sharp' }), 22 * 22 * 12 - 4 ** 3],
    [
      'in pieces that meet',
      () =>
        block()
          .fuse(block().translate([21, 0, 0]))
          .offset(1, { corners: 'sharp' }),
      43 * 22 * 12,
    ],
  ];
  test.each(sound)('%s', (_, make, volume) => {
    expect(make().volume / volume).toBeCloseTo(1, 7);
  });

  test('hands names, colours and descent of its faces on, but not to rounds around its edges', () => {
    const bare = drilled().translate([1, 0, 0]);
    // After the shift by 1 the bore no longer passes through the point that `hole` looks for, so
    // it is found as the one face that is not flat.
    const bore = bare.faces().find((face) => !face.isPlanar)!;
    const part = bare.named('Bore', { faces: bore }).colored('red', { faces: top(bare) });
    for (const [distance, corners] of [
      [1, 'round'],
      [1, 'sharp'],
      [-1, 'round'],
    ] as const) {
      const faces = part.offset(distance, { corners }).faces();
      const named = faces.filter((face) => face.name === 'Bore');
      // Material that grows by 1 narrows the bore to 2, and material that shrinks by 1 widens it
      // to 4.
      expect(named.map(({ radius }) => radius)).toEqual([expect.closeTo(3 - distance)]);
      const [red, ...others] = faces.filter((face) => face.color !== null);
      expect([others.length, red!.center().z]).toEqual([0, expect.closeTo(5 + distance)]);
      expect(faces.derivedFrom(top(part)).one().equals(red!)).toBe(true);
      // Rounded corners add faces, but these descend from no face, so the count stays that of the
      // original part.
      expect(faces.derivedFrom(part).length).toBe(part.faces().length);
    }
  });

  test('refuses to shrink to nothing', () => {
    expect(() => block().offset(-6)).toThrow(/^offset: /);
    // The walls are 1 thick and lose 0.6 from either side, so nothing of them would remain.
    expect(() => block().shell(1).offset(-0.6, { corners: 'sharp' })).toThrow(/^offset: /);
    expect(() => block().offset(NaN)).toThrow('offset: distance must be a finite number');
  });
});
