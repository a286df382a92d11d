/*
 * Checks `fillet`, `chamfer` and `filletPreview` on small bodies against volumes, areas and face
 * counts worked out by hand. A test usually builds a fresh body, picks edges by position or
 * direction, rounds them, and compares what was lost with a formula. The kernel runs for real
 * except in the last test, which replaces its call to show how a broken result is reported. Tables
 * of cases feed shared test bodies, so that a new case mostly needs a builder and its expected
 * number or message.
 */
import { describe, expect, test, vi } from 'vitest';
import {
  bend,
  Box,
  Cylinder,
  type Edge,
  fromSmb,
  type Part,
  Rectangle,
  toSmb,
  Vector,
} from '../index.ts';
import { brokenCylinder } from '../bodies/fixtures/broken-cylinder.ts';
import { ext } from '../kernel/module.ts';
import { _radiusLaw } from './radius-laws.ts';

const { PI } = Math;
/**
 * Centred on the origin: x and y run from -10 to 10, z from -5 to 5. Of its 12 edges, 8 are 20
 * long and 4 are 10 long, which gives the total of 200 in the formulas below.
 */
const block = () => Box(20, 20, 10);
/**
 * Finds an edge by its middle, so (10, 0, 5) is the upper edge at x = 10 that runs along y. The
 * result is undefined where no middle lies within 1e-6, and the `!` hides that from the compiler.
 */
const edgeAt = (part: Part, x: number, y: number, z: number): Edge =>
  part.edges().find((edge) => edge.center().isClose([x, y, z], 1e-6))!;
/**
 * Positive where material was cut away and negative where a concave edge was filled.
 */
const removed = (before: Part, after: Part) => before.volume - after.volume;

/** What a round of radius 1 takes from a right angle, for each length of the edge. */
const ROUND = 1 - PI / 4;

describe('fillet and chamfer', () => {
  // `volume` is what the step removes. With size 1 on all edges, both ends of the 12 edges lose 1
  // to the corners, so a length of 200 - 24 counts with the plain section. A rounded corner keeps
  // an eighth of a ball (PI / 6) of its unit cube, and a bevelled one keeps a tetrahedron of 1/6,
  // so 5/6 goes.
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
        // Radii pair with edges by position. The section grows with the square of the radius,
        // hence 1 + 9 for radii 1 and 3.
        const part = block();
        return [part, part.fillet([edgeAt(part, 10, 0, 5), edgeAt(part, -10, 0, 5)], [1, 3])];
      },
      ROUND * 20 * (1 + 9),
    ],
    [
      'fills an inner corner',
      () => {
        // The cut takes x from 0 to 10 and z from 0 to 5, which leaves a concave edge along y
        // through the origin. Its round adds material, so the expected volume is negative.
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
        // The section is a triangle with legs 3 and 1, so 1.5 * 20 = 30 is lost, whichever face
        // the 3 is measured on.
        const part = block();
        return [part, part.chamfer(edgeAt(part, 10, 0, 5), 3, { length2: 1 })];
      },
      30,
    ],
    [
      'bevels by an angle',
      () => {
        // `_chamferSetbacks` gets the second leg from the angle: 2 * sin 45° / sin(90° + 45°) = 2.
        // The triangle then has an area of 2, and 2 * 20 = 40.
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

  // The volume can't tell 3 by 1 from 1 by 3, so the area that the given face loses is compared
  // instead.
  test('two lengths are measured from the given face', () => {
    const part = block();
    const edge = edgeAt(part, 10, 0, 5);
    for (const face of edge.faces()) {
      const bevelled = part.chamfer(edge, 3, { length2: 1, face });
      // The slanted bevel has another normal than the flat faces, so the normal alone picks out
      // what remains of `face`.
      const left = bevelled.faces().find((one) => one.normalAt().isClose(face.normalAt(), 1e-9))!;
      expect(face.area - left.area).toBeCloseTo(3 * 20, 6);
    }
  });

  test('edges that continue a selected one are rounded with it, or named', () => {
    const part = block();
    // The four edges along z. Rounding them first turns the upper outline into four lines and four
    // arcs that run on smoothly, which are the 8 edges expected below.
    const upright = part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5);
    const rounded = part.fillet(upright, 3);
    const side = edgeAt(rounded, 10, 0, 5);
    const all = rounded.edges().filter((edge) => Math.abs(edge.center().z - 5) < 1e-6);
    expect(all).toHaveLength(8);
    // With `propagate` left at its default, selecting one side has to give the same body as
    // selecting the whole outline.
    expect(rounded.fillet(side, 1).volume).toBeCloseTo(rounded.fillet(all, 1).volume, 6);
    expect(side.tangentChain()).toHaveLength(8);
    expect(upright[0]!.tangentChain()).toHaveLength(1);
    // Without propagation the kernel refuses, and `rounding` replaces the hint by one that names
    // the places. The side ends 3 short of the old corners, at y = -7 and 7.
    expect(() => rounded.fillet(side, 1, { propagate: false })).toThrow(
      /runs on tangentially into an edge that is not selected at \(10, -7, 5\) and \(10, 7, 5\)/,
    );
  });

  test('faces and edges picked before a round serve after it', () => {
    const part = block();
    const [one, other] = [edgeAt(part, 10, 0, 5), edgeAt(part, -10, 0, 5)];
    // `other` was taken from `part`, but is used on the result of the first round, where it has to
    // be found again.
    const twice = part.fillet(one, 2).fillet(other, 2);
    expect(removed(part, twice)).toBeCloseTo(8 * ROUND * 20, 6);
  });

  // Rounds and bevels as large as the refusal of larger ones says, so that a face between them vanishes.
  const full: [what: string, make: (part: Part) => Part, volume: number][] = [
    [
      'rounds of half the thickness',
      (part) => part.fillet(part.edges(), 5),
      25 * ROUND * (200 - 5 * 24) + 125 * 8 * (1 - PI / 6),
    ],
    [
      'bevels of half the thickness',
      (part) => part.chamfer(part.edges(), 5),
      12.5 * (200 - 5 * 24) + (125 * 8 * 5) / 6,
    ],
    [
      'a round up to the next edge',
      (part) => part.fillet(edgeAt(part, 10, 0, 5), 10),
      100 * ROUND * 20,
    ],
  ];
  test.each(full)('makes %s', (_, make, volume) => {
    const part = block();
    const rounded = make(part);
    // Looser than above, because `orSmaller` may retry a full round a trace smaller. Radius 5 then
    // shrinks by max(5e-6, 8e-6) = 8e-6, which changes the volume by about 0.003, within the 0.005
    // allowed here.
    expect(removed(part, rounded)).toBeCloseTo(volume, 2);
    expect(rounded.check()).toEqual([]);
  });

  // In the rib's end, a strip stays between both edges, which the mesh must not lose.
  test.each([
    ['fillet', 2, 4 * ROUND],
    ['fillet', 1.999999, 4 * ROUND],
    ['chamfer', 2, 2],
    ['chamfer', 1.999994, 2],
  ] as const)('closes the mesh of a rib that a %s of %d takes whole', (round, size, section) => {
    // The rib is 4 wide and stands on the plate from z = 9 to 20, so two sizes of 2 use up its
    // end. At 1.999999 a strip of 2e-6 would stay, below `MESHABLE`, so `roundedWithin` tries
    // smaller rounds first. At 1.999994 the strip is 1.2e-5, and the sizes are tried as given.
    const plate = Rectangle(80, 50).extrude(9);
    const part = plate.fuse(Box(80, 4, 11).translate([0, 0, 14.5]));
    // The plate has upright edges too, with their middles at z = 4.5. The filter on z > 9 below
    // leaves the four of the rib.
    const upright = part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.9);
    const rounded = part[round](
      upright.filter((edge) => edge.center().z > 9),
      size,
    );
    const mesh = rounded.mesh(0.001);
    expect(mesh.isClosed()).toBe(true);
    // Plate and rib together, less four sections along the rib's height of 11. The comparison
    // allows 0.5, as a mesh only approximates round faces.
    expect(mesh.volume).toBeCloseTo(80 * (50 * 9 + 4 * 11) - 4 * section * 11, 0);
  });

  // The largest setback in the message depends on the neighbour. Where both edges are rounded they
  // share the room, so 10 apart gives 5; where the other edge stays sharp, the whole 10 is free.
  // Edges 20 apart don't trigger the first case, since 8 + 8 still fits between them.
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
      'a second radius that is a text',
      (part) => part.fillet(part.edges()[0]!, 1, { radius2: '3' as never }),
      /^fillet: the radius must be positive$/,
    ],
    [
      'a continuity that rounds have not',
      (part) => part.fillet(part.edges(), 1, { continuity: 3 }),
      /^fillet: continuity is 1 or 2, got 3$/,
    ],
    [
      'rounds that are too full to begin with the curvature of their faces',
      (part) => part.fillet(part.edges()[0]!, 1, { continuity: 2, fullness: 2 }),
      /; take a fullness of at most 1\.88$/,
    ],
    [
      'corners that are set back beyond the middle of an edge',
      (part) => part.fillet(part.edges(), 1, { setback: 4.1 }),
      /farther than the rounds between them are long; take a smaller setback$/,
    ],
    [
      'mitred corners that are set back',
      (part) => part.fillet(part.edges(), 1, { mitre: true, setback: 1 }),
      /; leave mitre out to have them blended$/,
    ],
    [
      'an edge of a smooth run',
      (part) => {
        const upright = part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5);
        const rounded = part.fillet(upright, 3);
        // The smooth edges are those where the new rounds pass into the flat faces. With no sharp
        // edge among them, nothing is left to round.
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

  describe('a radius that changes', () => {
    /** How far from a corner of the unrounded part the nearest vertex of the rounded one is: the radius there. */
    const radiusAt = (part: Part, corner: Vector) =>
      Math.min(...part.vertices().map((vertex) => vertex.distanceTo(corner)));

    test('goes from the start of an edge to its end', () => {
      const part = block();
      for (const edge of part.edges()) {
        // `radius2` makes a law from 1 at place 0 to 3 at place 1. Running through the edges of
        // the block checks that place 0 is `edge.start`, whichever way an edge points.
        const rounded = part.fillet(edge, 1, { radius2: 3 });
        expect(radiusAt(rounded, edge.start)).toBeCloseTo(1, 6);
        expect(radiusAt(rounded, edge.end)).toBeCloseTo(3, 6);
        expect(rounded.check()).toEqual([]);
      }
    });

    test('goes along a run of edges, the way of the one that was selected first', () => {
      const sharp = block();
      const part = sharp.fillet(edgeAt(sharp, 10, 10, 0), 5);
      // The upright edge at (10, 10) is rounded by 5, so the lines beside it are 15 long, with
      // middles at -2.5. Line, arc and line form one open run from (10, -10, 5) to (-10, 10, 5).
      const [first, last] = [edgeAt(part, 10, -2.5, 5), edgeAt(part, -2.5, 10, 5)];
      for (const edge of [first, last]) {
        const rounded = part.fillet(edge, { 0: 1, 1: 3 });
        const outer = [new Vector(10, -10, 5), new Vector(-10, 10, 5)];
        // The run takes its direction from the selected edge, so the end with radius 1 depends on
        // whether that edge points from `first` towards `last`.
        const isForward = edge.tangentAt(0).dot(last.center().sub(first.center())) > 0;
        const [from, to] = isForward ? outer : outer.toReversed();
        expect(radiusAt(rounded, from!)).toBeCloseTo(1, 3);
        expect(radiusAt(rounded, to!)).toBeCloseTo(3, 3);
        expect(rounded.check()).toEqual([]);
      }
    });

    test('goes around a closed edge, but not around a closed run', () => {
      const cylinder = Cylinder(10, 10);
      const rim = cylinder.edges()[0]!;
      // A single closed edge is the case that `lawFor` passes on as closed, so the law needn't
      // name the places 0 and 1.
      const rounded = cylinder.fillet(rim, { 0.25: 3, 0.75: 1 });
      const section = (radius: number) => removed(cylinder, cylinder.fillet(rim, radius));
      expect(removed(cylinder, rounded)).toBeGreaterThan(section(1));
      expect(removed(cylinder, rounded)).toBeLessThan(section(3));
      // More is gone where the radius is large.
      const side = rim.pointAt(0.25).sub(rim.arcCenter);
      // `side` points to the place of radius 3, so the centre of mass has to move the opposite
      // way. It is 10 long, so the limit of -0.01 stands for a shift of 0.001.
      expect(rounded.center().sub(cylinder.center()).dot(side)).toBeLessThan(-0.01);

      const part = block();
      const box = part.fillet(
        part.edges().filter((edge) => Math.abs(edge.direction.z) > 0.5),
        3,
      );
      // The 8 edges of the upper outline form a closed run. Radii 1 and 2 differ, so
      // `_checkRadiusLaw` is told that the law varies.
      expect(() => box.fillet(edgeAt(box, 10, 0, 5), 1, { radius2: 2 })).toThrow(
        /^fillet: a radius that varies around a closed run of 8 edges \(through \(10, -7, 5\)\) is not possible/,
      );
    });

    // A law comes out sorted and with radii at 0 and 1. On an open run a lone radius at 0.5 holds
    // to both ends; on a closed one both ends have to agree, as with 3 and 3 in the second case.
    const laws: [law: object, closed: boolean, at: number[], radii: number[]][] = [
      [{ 0.5: 2 }, false, [0, 0.5, 1], [2, 2, 2]],
      [{ 0.2: 1, 0.9: 3 }, true, [0, 0.2, 0.9, 1], [3, 1, 3, 3]],
      [{ 0: 2, 0.5: 4 }, true, [0, 0.5, 1], [2, 4, 2]],
      [
        new Map([
          [1, 3],
          [0, 1],
        ]),
        false,
        [0, 1],
        [1, 3],
      ],
    ];
    test.each(laws)('%j has a radius at both ends', (law, closed, at, radii) => {
      expect(_radiusLaw(law, closed)).toEqual({ at, radii });
    });

    const faults: [law: Record<number, number>, message: string][] = [
      [{}, 'fillet: a {position: radius} law needs at least one radius'],
      [{ 1.5: 1 }, 'from 0 (its start) to 1 (its end), not 1.5'],
      [{ 0.5: 0 }, 'fillet: the radius must be positive'],
      [
        { half: 1 } as Record<number, number>,
        'fillet: a radius law maps positions along the run (0 to 1) to radii',
      ],
    ];
    // `fillet` reads the law before it selects edges, so the fault of the law is what gets
    // reported, whether or not these edges could take one.
    test.each(faults)('is refused as %j', (law, message) => {
      expect(() => block().fillet(block().edges(), law)).toThrow(message);
    });
  });

  test('a preview shows the rounds alone', () => {
    const made = block();
    // The copy that was read back counts as imported, so its preview goes through
    // `_isolatedValue`, while that of `made` is called directly.
    for (const part of [made, fromSmb(toSmb(made)) as Part]) {
      const sheets = part.filletPreview([edgeAt(part, 10, 0, 5), edgeAt(part, -10, 0, 5)], 2);
      // A quarter of a circle of radius 2 is PI long, times 20 for the edge.
      expect(sheets.map((sheet) => sheet.area)).toEqual([
        expect.closeTo(PI * 20, 6),
        expect.closeTo(PI * 20, 6),
      ]);
      // The sheet begins where the round leaves the upper face, 2 inward from x = 10.
      expect(sheets[0]!.bbox().min.x).toBeCloseTo(8, 6);
      expect(part.volume).toBeCloseTo(4000, 6);
    }
    // NaN and Infinity have to fail the check for positive sizes as well, before the kernel gets
    // them.
    for (const radius of [0, -1, Number.NaN, Infinity]) {
      expect(() => made.filletPreview(made.edges(), radius)).toThrow(
        'fillet_preview: the radius must be positive',
      );
    }
  });

  describe('of another form', () => {
    /** How far a part lies from the edge that was rounded, seen at its middle. */
    const gapAt = (part: Part, edge: Edge) => part.distanceTo(edge.center());
    const joints = (part: Part) => part.edges().map((edge) => edge.continuity());

    test('pass the edge as near as arcs or nearer, and begin with the curvature of their faces', () => {
      const sharp = block();
      const edge = edgeAt(sharp, 10, 10, 0);
      const arc = gapAt(sharp.fillet(edge, 2), edge);
      expect(arc).toBeCloseTo(2 * Math.SQRT2 - 2, 6);
      // The gaps are about 0.828 for the arc, 1.414 - 1.5 * 0.586 = 0.536 for fullness 1.5, and
      // 1.414 / 2.414 = 0.586 for the conic.
      for (const [options, gap, level] of [
        [{ continuity: 2 }, arc, 'G2'],
        // The fuller, the farther the middle lies from the chord, at a distance of √2.
        [{ continuity: 2, fullness: 1.5 }, Math.SQRT2 - 1.5 * (Math.SQRT2 - arc), 'G2'],
        // The middle of a conic of weight w, here √2, divides the way to its corner by 1 : w.
        [{ fullness: 2 }, Math.SQRT2 / (1 + Math.SQRT2), 'G1'],
      ] as const) {
        const part = sharp.fillet(edge, 2, options);
        expect(part.check()).toEqual([]);
        expect(gapAt(part, edge)).toBeCloseTo(gap, 4);
        const smooth = joints(part).filter((joint) => joint.level !== 'G0');
        // The two smooth joints are the long sides of the round; its ends meet the flat faces at a
        // sharp edge.
        expect(smooth.map((joint) => joint.level)).toEqual([level, level]);
      }
    });

    test('follow rims, and end at each other and at other faces', () => {
      const pin = Cylinder(5, 10);
      const rims = pin.edges().filter((edge) => edge.isClosed);
      const round = pin.fillet(rims, 2, { continuity: 2 });
      // Two rounds with two borders each, one on the mantle and one on a flat end.
      expect(joints(round).map(({ level }) => level)).toEqual(['G2', 'G2', 'G2', 'G2']);
      const sharp = block();
      const upper = sharp.edges().filter((edge) => edge.center().z > 4.9);
      const lid = sharp.fillet(upper, 2, { fullness: 1.4 });
      // Six flat faces and four rounds make 10, so no extra faces appear where the rounds meet.
      expect([lid.check(), lid.faces().length]).toEqual([[], 10]);
    });

    test('are blended in corners, which may be set back', () => {
      const sharp = block();
      const top = sharp.faces().top().one();
      const all = [...sharp.edges()];
      // Each corner takes the kernel long, so most cases have only one.
      const one = all.filter((edge) =>
        edge.vertices().some((vertex) => vertex.distanceTo([10, 10, 5]) < 1e-6),
      );
      const usual = removed(sharp, sharp.fillet(one, 2));
      // Just off 1, so that `isUsual` no longer holds and the blended form is used, though its
      // shape should all but equal that of arcs.
      const nearly = sharp.fillet(one, 2, { fullness: 1 + 1e-9 });
      expect(removed(sharp, nearly) / usual).toBeCloseTo(1, 2);
      // `faces` counts 6 flat ones, the rounds and a blend for each rounded corner: 6 + 3 + 1 = 10
      // and 6 + 12 + 8 = 26. `sides` counts the edges of the upper face, where a setback adds one
      // across each rounded corner: 4 + 1 = 5 and 4 + 4 = 8.
      for (const [edges, options, faces, sides] of [
        [one, { continuity: 2 }, 10, 4],
        [one, { setback: 1 }, 10, 5],
        [all, { setback: 1, fullness: 1.3 }, 26, 8],
      ] as const) {
        const part = sharp.fillet(edges, 2, options);
        expect([part.check(), part.faces().length]).toEqual([[], faces]);
        const angles = joints(part).map(({ angle }) => angle);
        // Nine edges and the far ends of the rounds stay sharp where only one corner is rounded.
        const sharpAngles = edges === one ? Array.from({ length: 12 }, () => 90) : [];
        expect(angles.filter((angle) => angle > 0.1).map(Math.round)).toEqual(sharpAngles);
        // Finds what became of the old upper face by its origin, since its outline has changed.
        expect(part.faces().derivedFrom(top).one().edges()).toHaveLength(sides);
      }
    });
  });

  test('mitred rounds run on until they cut each other', () => {
    const part = block();
    const upper = part.edges().filter((edge) => edge.center().z > 4.9);
    // Four rounds along 80 take 4 * ROUND * 80. In each of the four corners, two of them overlap
    // by 2 ** 3 * (5 / 3 - PI / 2), which is subtracted once.
    const mitred = part.fillet(upper, 2, { mitre: true });
    // What two rounds both take away at a corner counts once.
    expect(removed(part, mitred)).toBeCloseTo(4 * ROUND * 80 - 4 * 8 * (5 / 3 - PI / 2), 5);
    expect(mitred.check()).toEqual([]);
    expect(mitred.faces()).toHaveLength(10);
    // Six flat faces and 12 rounds make 18. Blended corners would add 8 more.
    expect(
      part
        .fillet(
          part.edges(),
          [...part.edges()].map(() => 1),
          { mitre: true },
        )
        .faces(),
    ).toHaveLength(18);
    // The kernel can't combine the copies of bent parts in each order.
    const bent = bend(Box(60, 10, 5), 1);
    // The straight box gives the expected loss, as there is no simple formula for the bent one.
    // The bend is slight, so the ratio has to be 1 within 5e-5.
    const straight = Box(60, 10, 5);
    const [found, expected] = [bent, straight].map((one) =>
      removed(one, one.fillet(one.edges(), 0.5, { mitre: true })),
    );
    expect(found! / expected!).toBeCloseTo(1, 4);
  });

  test('a preview shows each round whole, also where they have no room together', () => {
    const part = block();
    expect(() => part.fillet(part.edges(), 6)).toThrow('fillet');
    // `filletPreview` doesn't call `_checkRoundSizes`, so radius 6 on a height of 10 passes here
    // though `fillet` refuses it. A quarter circle of radius 6 is 3 * PI long.
    const sheets = part.filletPreview(part.edges(), 6);
    expect(sheets.map(({ area }) => area)).toEqual(
      part.edges().map(({ length }) => expect.closeTo(3 * PI * length, 6)),
    );
  });

  test('imported parts are rounded in a worker, with their marks', () => {
    const part = fromSmb(toSmb(block())) as Part;
    const edge = edgeAt(part, 10, 0, 5);
    const rounded = part.fillet(edge, 2);
    expect(removed(part, rounded)).toBeCloseTo(4 * ROUND * 20, 6);
    // `_rounded` copies the flag to its result, so that a further round of it is isolated too.
    expect(rounded._h.imported).toBe(true);
    // Its other edges are known by those that were picked before.
    expect(removed(rounded, rounded.fillet(edgeAt(part, -10, 0, 5), 2))).toBeCloseTo(
      4 * ROUND * 20,
      6,
    );
    // The room is checked before `_rounded` runs, so this refusal comes without a call to the
    // worker.
    expect(() => part.fillet(edge, 25)).toThrow(/^fillet: the radius is too large/);
  });

  // The empty list needs its own check in `select`, because `every` holds for a list without
  // elements.
  test.each([0, -1, Number.NaN, Infinity, '1', null, []])('refuses a size of %j', (size) => {
    const part = block();
    expect(() => part.fillet(part.edges(), size as number)).toThrow('the radius must be positive');
    expect(() => part.chamfer(part.edges(), size as number)).toThrow('the length must be positive');
  });

  // The size argument is missing in these calls, so the test for a number in place of the edges
  // has to come before the one for a positive size, which would otherwise blame the size.
  test('a size without edges, as other libraries take it, is told that the edges come first', () => {
    const part = Box(20, 20, 20) as unknown as Record<string, (...given: unknown[]) => unknown>;
    for (const call of ['fillet', 'chamfer', 'filletPreview']) {
      expect(() => part[call]!(2)).toThrow(
        /the edges come first and the (radius|length) second.*, 2\)$/,
      );
    }
  });
});

test('rounds edges beside a curved face', () => {
  const bar = Cylinder(10, 40).intersect(Box(40, 40, 40).translate([0, 20, 0]));
  // The bar is half a cylinder, cut flat at y = 0. Its flat face is bordered by two lines of 40
  // and two of 20, and the length keeps the long ones.
  const long = bar.edges().filter((edge) => edge.geomType === 'line' && edge.length > 30);
  // A round of radius 1 that touches the flat face and the mantle from inside has its centre at
  // height 1 and 9 from the axis, so the sine of its angle is 1 / 9.
  const lead = Math.asin(1 / 9);
  // The section lost is the cylinder's sector up to that angle (50 * lead), less the triangle from
  // the axis to the round's centre (legs sqrt(80) and 1) and the round's own sector of lead + PI /
  // 2.
  const lost = 50 * lead - Math.sqrt(80) / 2 - (lead + Math.PI / 2) / 2;
  expect(bar.volume - bar.fillet(long, 1).volume).toBeCloseTo(2 * 40 * lost, 6);
});

test("names the round, and not the part, where the kernel's result can't be measured", () => {
  const box = Box(10, 10, 10);
  // A null status counts as success, so `_roundEdges` hands back the copy untouched and the flow
  // goes on to the tests of the result.
  vi.spyOn(ext, 'round_edges').mockReturnValue({ status: null });
  // `_rounded` wraps the body with `_like`, so this puts a broken part in front of `findProblem`.
  // The message has to begin with the operation.
  vi.spyOn(box, '_like').mockImplementation(brokenCylinder);
  expect(() => box.fillet(box.edges(), 1)).toThrow(/^fillet: kernel result is broken/);
  // `ext` is shared by the whole module, so the replaced call has to be put back for whatever runs
  // next.
  vi.restoreAllMocks();
});
