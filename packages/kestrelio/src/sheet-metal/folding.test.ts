/*
 * Checks folding, unfolding and flat patterns against sizes worked out by hand. Most cases start
 * from one small plate, fold it at a known line and compare volume, bounds, bends or the outline
 * that comes back. Refusals are matched by a piece of their message, so rewording an error in the
 * sheet metal code can fail a test here. The helpers build a new part at each call, so the cases
 * share no shapes.
 */
import { describe, expect, test } from 'vitest';
import {
  Axis,
  type Bend,
  bendAllowance,
  Box,
  Cylinder,
  flange,
  flatPattern,
  fold,
  fromStep,
  Line,
  Location,
  type Part,
  Pos,
  Rot,
  Sphere,
  toStep,
  unfold,
  X,
  Y,
  Z,
} from '../index.ts';

const { PI } = Math;
/**
 * Centred on the origin: x from -30 to 30, y from -15 to 15, z from -1 to 1. The coordinates in
 * the tests below rely on this.
 */
const plate = () => Box(60, 30, 2);
/**
 * Runs along +Y on the top face, so the side towards -x turns up. With z = -1 it lies on the
 * underside, where left and right swap: the side towards +x turns, and it turns down.
 */
const across = (x: number, z = 1) => new Axis([x, 0, z], [0, 1, 0]);

/** The top of a part, and an edge of it that lies lowest or highest along an axis. */
const rimOf = (part: Part, axis: Axis, at: 0 | -1) =>
  part
    .faces()
    .facing(Z)
    .sortBy((face) => face._measure())
    .at(-1)!
    .edges()
    .sortBy(axis)
    .at(at)!;

describe('fold', () => {
  test('turns what lies on the left of the line, and changes the volume as the bend does', () => {
    const folded = fold(plate(), across(10), 90, { radius: 2, kFactor: 0.25 });
    // The strip that becomes the bend is wider than the bend's middle by this much.
    expect(folded.volume).toBeCloseTo(plate().volume + (PI / 2) * 30 * 4 * 0.25, 6);
    const { min, max } = folded.bbox();
    // The arc at the K-factor's depth: a quarter turn at radius 2 + 0.25 * 2 = 2.5, about 3.927.
    const allowance = (PI / 2) * 2.5;
    expect(max.x).toBeCloseTo(30, 9);
    // The strip is centred on the line, so the still side ends at 10 + allowance / 2. From there
    // the outside of the bend reaches back by radius plus thickness, 2 + 2 = 4, to about 7.96.
    expect(min.x).toBeCloseTo(10 + allowance / 2 - 4, 6);
    // The bend's outside rises 4 from the underside at -1, to 3. The wall adds the 40 that lay
    // left of the line, less the half of the strip taken from it.
    expect(max.z).toBeCloseTo(1 + 2 + 40 - allowance / 2, 6);
    expect(folded.faces()).toHaveLength(10); // each side of the sheet is one face
    expect(folded.bends().map(String)).toEqual([
      'Bend(angle=90, radius=2, thickness=2, kFactor=0.25, length=30, allowance=3.92699)',
    ]);
    // Options given as texts must count as numbers; joined as texts, they would spoil the sums.
    const texts = { radius: '2' as never, kFactor: '0.25' as never };
    expect(fold(plate(), across(10), 90, texts).bends()).toEqual(folded.bends());
    expect(() => folded.bends({ kfactor: 0.3 } as never)).toThrow("did you mean 'kFactor'?");
  });

  test('keeps the volume at a K-factor of a half, and folds down from the other face', () => {
    const folded = fold(plate(), across(0, -1), 45, { radius: 3, kFactor: 0.5 });
    // At a half, the strip is as long as the arc in the middle of the sheet, and so bending leaves
    // the volume alone.
    expect(folded.volume).toBeCloseTo(plate().volume, 6);
    expect(folded.bbox().min.z).toBeLessThan(-15);
    expect(folded.bbox().max.z).toBeCloseTo(1, 9);
  });

  test('takes only a tab along, where the sheet is cut free beside it', () => {
    // The slots are 1 wide around y = 5 and y = -5 and open at the left end, which leaves a tab
    // from -4.5 to 4.5, 9 wide.
    const tab = plate().cut(Box(20, 1, 5).moved(Pos(-20, 5)), Box(20, 1, 5).moved(Pos(-20, -5)));
    const line = Line([-20, 4.5, 1], [-20, -4.5, 1]);
    // Reversed, the line runs along +Y and has the free end of the tab on its left. As drawn, it
    // would turn the other side.
    const folded = fold(tab, line.reversed(), 90, { radius: 1 });
    expect(folded.bends().map(({ length }) => length)).toEqual([9]);
    expect(unfold(folded).volume).toBeCloseTo(tab.volume, 6);
    expect(() => fold(plate(), line, 90)).toThrow(/hang together beside it.*relief cuts/);
  });

  test('raises a tab within a window only where slots cut it free', () => {
    const framed = plate().cut(Box(20, 20, 4));
    const raised = (part: Part) => {
      const root = part.edges().find((edge) => edge.center().isClose([-10, 0, 1], 1e-6))!;
      return flange(part, root, 8, { radius: 1 });
    };
    expect(() => raised(framed)).toThrow(/hang together beside it.*relief cuts/);
    // The slots reach from x = -13 to -7, past the window's edge at -10 into the frame. They take
    // 1 from each end of the 20 long root, which leaves 18.
    const slots = [9.5, -9.5].map((y) => Pos(-10, y).mul(Box(6, 1, 4)));
    expect(
      raised(framed.cut(slots))
        .bends()
        .map(({ length }) => length),
    ).toEqual([18]);
  });

  test('refuses a fold that runs into another wall, and makes one that passes it', () => {
    const wall = fold(plate(), across(-15), 90, { radius: 2 });
    // This line runs along -Y, so the side towards +x turns up and faces the first wall. At 90
    // degrees the two stand side by side; at 170 the second leans back across the first.
    const onto = (angle: number) =>
      fold(wall, new Axis([0, 0, 1], [0, -1, 0]), angle, { radius: 2 });
    expect(onto(90).bends()).toHaveLength(2);
    expect(() => onto(170)).toThrow('fold: the folded side runs into the rest of the part');
  });

  // The attempts are functions, so that their errors arise within the assertion and not while the
  // table is built.
  const refusals: [message: string, attempt: () => unknown][] = [
    ['fold: expected a Part, got list', () => fold([] as never, across(0), 90)],
    [
      'fold: the bend line must be straight (an Axis or a Line), not a circle',
      () => fold(plate(), Cylinder(1, 1).edges()[0]!, 90),
    ],
    [
      'fold: the bend line must be an Axis or a straight Edge, not a list',
      () => fold(plate(), [0, 0, 1] as never, 90),
    ],
    [
      'fold: the bend line does not lie on a face of the sheet',
      () => fold(plate(), across(0, 0), 90),
    ],
    [
      'fold: the angle must be above 0 and at most 180 degrees (got 0)',
      () => fold(plate(), across(0), 0),
    ],
    ['and the sheet ends within it', () => fold(plate(), across(29), 90)],
  ];
  test.each(refusals)('refuses: %s', (message, attempt) => {
    expect(attempt).toThrow(message);
  });
});

describe('unfold', () => {
  test('lays a box with six bends out flat, with the K-factors that it was folded with', () => {
    let box: Part = Box(100, 60, 2);
    for (const [axis, at] of [
      [X, 0],
      [X, -1],
      [Y, 0],
      [Y, -1],
    ] as const) {
      // The rim is looked up again on each round, because every flange makes a new part.
      box = flange(box, rimOf(box, axis, at), 20, { radius: 2, kFactor: 0.3 });
    }
    // The walls at both ends in x get a lip along their top edge, which makes bends five and six.
    for (const side of [1, -1]) {
      const wall = box
        .faces()
        .facing([side, 0, 0])
        .sortBy(X)
        .at(side === 1 ? -1 : 0)!;
      box = flange(box, wall.edges().sortBy(Z).at(-1)!, 10, { radius: 2, kFactor: 0.3 });
    }
    const pattern = flatPattern(box);
    const allowance = (PI / 2) * 2.6;
    // Along X lie the base of 100, two walls of 20, two lips of 10 and four bends; along Y the
    // base of 60, two walls and two bends. With 4.084 for a bend that gives 176.336 and 108.168.
    const [length, width] = [100 + 4 * allowance + 60, 60 + 2 * allowance + 40];
    expect(pattern.size.x).toBeCloseTo(length, 6);
    expect(pattern.size.y).toBeCloseTo(width, 6);
    // The flat shape is a cross, which has 12 sides. Its area is the full length at 60 wide, plus
    // the two side walls at 100 long.
    expect(pattern.outline.edges()).toHaveLength(12);
    expect(pattern.outline.area).toBeCloseTo(length * 60 + (width - 60) * 100, 6);
    expect(String(pattern)).toBe(
      'FlatPattern(176.336 x 108.168, thickness=2, 6 bends, kFactor=0.3)',
    );
    expect(pattern.bendLines).toHaveLength(6);
    // Exactly 0, not merely close: the height of the line ends is dropped, not computed.
    expect(pattern.bendLines.bbox().max.z).toBe(0);
  });

  const folded = (sheet: Part) => fold(sheet, across(-10), 90, { radius: 3 });
  const tabs = () => {
    // The slit, 30 long and 2 wide, runs in from the left end to x = 0 and takes 60 off the area.
    // Each tab beside it is then folded by a line of its own width.
    const slit = plate().cut(Box(30, 2, 5).translate([-15, 0, 0]));
    const first = fold(slit, Line([-10, -15, 1], [-10, -1, 1]), 90, { radius: 2 });
    return fold(first, Line([-10, 1, 1], [-10, 15, 1]), 45, { radius: 2 });
  };
  const rounded = () =>
    plate().fillet(
      plate()
        .edges()
        .filter((edge) => edge.length === 2),
      5,
    );
  const zigzag = () => {
    const once = fold(plate(), across(-10), 45, { radius: 3 });
    const [{ allowance }] = once.bends() as [Bend];
    // The second strip begins where the first one ends.
    const line = new Axis(
      [-10 + (allowance + bendAllowance(30, { radius: 2, thickness: 2 })) / 2, 0, -1],
      [0, -1, 0],
    );
    // Lying on the underside and running along -Y, the line turns the end that is already bent
    // back down, hence 'up' and then 'down' in the table.
    return fold(once, line, 30, { radius: 2 });
  };
  const tube = () => {
    const rod = (length: number, width: number, height: number, radius: number) => {
      const box = Box(length, width, height);
      const upright = box
        .edges()
        .filter((edge) => edge.geomType === 'line' && edge.direction.isParallel(Z.direction));
      return box.fillet(upright, radius);
    };
    // A wall 2 thick all round, with corners of radius 2 inside and 4 outside. It has no free end
    // from which it could be laid flat.
    return rod(30, 20, 40, 4).cut(rod(26, 16, 50, 2));
  };
  // The hole spans x from -15 to -7, across the bend at -10. Since it is punched before folding,
  // it must come back as one true circle.
  const punched = () => plate().cut(Cylinder(4, 10).translate([-11, 3, 0]));
  // Moved first and turned after, the box cuts off the corner at (-30, 15) along a line that
  // crosses the bend, so the outline has five sides.
  const slanted = () => plate().cut(Box(80, 20, 10).moved(Rot(0, 0, 30).mul(Pos(0, 25))));

  test.each([
    ['a flat plate', plate(), 1800, ['line', 'line', 'line', 'line'], []],
    [
      'a hem',
      fold(plate(), across(-10), 180, { radius: 0.5 }),
      1800,
      ['line', 'line', 'line', 'line'],
      ['up'],
    ],
    [
      'an S without a flat stretch',
      zigzag(),
      1800,
      ['line', 'line', 'line', 'line'],
      ['up', 'down'],
    ],
    [
      'a plate with round corners',
      folded(rounded()),
      1800 - (4 - PI) * 25,
      Array.from({ length: 8 }, (_, at) => (at % 2 ? 'circle' : 'line')),
      ['up'],
    ],
    [
      'a hole across a bend',
      folded(punched()),
      1800 - 16 * PI,
      ['line', 'line', 'line', 'line', 'circle'],
      ['up'],
    ],
    [
      'a slanted side',
      folded(slanted()),
      slanted().volume / 2,
      ['line', 'line', 'line', 'line', 'line'],
      ['up'],
    ],
    [
      'a part from a file',
      fromStep(toStep(folded(punched()))) as Part,
      1800 - 16 * PI,
      ['line', 'line', 'line', 'line', 'circle'],
      ['up'],
    ],
    [
      'tabs of two angles',
      tabs(),
      1800 - 60,
      Array.from({ length: 8 }, () => 'line'),
      ['up', 'up'],
    ],
  ] as const)('gives %s its outline back', (_, part, area, kinds, directions) => {
    const pattern = flatPattern(part);
    expect(pattern.outline.area).toBeCloseTo(area, 4);
    // The order counts as well as the kinds: round corners must alternate with straight sides.
    expect(pattern.outline.edges().map(({ geomType }) => geomType)).toEqual(kinds);
    expect(pattern.bends.map(({ direction }) => direction)).toEqual(directions);
  });

  test('tells bends of both ways and K-factors apart, and keeps a given face', () => {
    const once = fold(plate(), across(-10), 90, { radius: 3 });
    const twice = fold(once, across(10, -1), 60, { radius: 1, kFactor: 0.3 });
    const pattern = flatPattern(twice);
    expect(new Set(pattern.bends.map(({ direction }) => direction))).toEqual(
      new Set(['up', 'down']),
    );
    expect(pattern.kFactor).toBeNull();
    expect(String(pattern)).toMatch(/2 bends, kFactor=per bend\)$/);
    // The table is read by radius over thickness. The bend of radius 3 has 1.5 and gets 0.6; the
    // one of radius 1 has 0.5 and gets 0.3 + 0.3 * 0.5 / 1.5 = 0.4. Neither was folded with that,
    // so the plate's 3600 does not return.
    expect(
      unfold(twice, {
        kFactor: [
          [0, 0.3],
          [1.5, 0.6],
        ],
      }).volume,
    ).not.toBeCloseTo(3600, 1);
    // The outer face of the upright wall. With it fixed, the whole sheet unfolds into the wall's
    // plane: 2 thick in x and 60 high.
    const wall = once.faces().sortBy(X)[0]!;
    const upright = unfold(once, { fixed: wall }).bbox().size;
    expect(upright.x).toBeCloseTo(2, 6);
    expect(upright.z).toBeCloseTo(60, 6);
  });

  test('lays out a hole that was drilled through a bend, which no flat cut can make', () => {
    const bent = folded(plate());
    const drill = Cylinder(2, 40)
      .moved(Location.about(new Axis([-7, 0, 4], [0, 1, 0]), 45))
      .translate([-9, 0, -4]);
    const drilled = bent.cut(drill);
    // Makes sure that the drill really goes through the sheet, since a miss would leave nothing to
    // test.
    expect(drilled.volume).toBeLessThan(bent.volume - 20);
    expect(unfold(drilled).isValid()).toBe(true);
    expect(() => flatPattern(drilled)).toThrow(/the part is not a flat sheet$/);
    const wall = flange(plate(), rimOf(plate(), X, -1), 20, { radius: 2 });
    const grooved = wall.cut(
      Pos(30, 0, 2.5)
        .mul(Rot(0, 45, 0))
        .mul(Cylinder(2, 20)),
    );
    expect(unfold(grooved).isValid()).toBe(true);
  });

  test('refuses a sheet whose walls would lie on each other in the flat', () => {
    const corner = [X, Y].reduce(
      (part, axis) => flange(part, rimOf(part, axis, -1), 60, { radius: 1 }),
      Box(20, 20, 1) as Part,
    );
    // One block widens the wall at +x between heights 40 and 60, the other the wall at +y between
    // 20 and 38. They pass each other while folded, but cross once both walls lie flat, so only
    // the two together are refused.
    const upper = corner.fuse(Pos(11.5, 40, 50).mul(Box(1, 60, 20)));
    const both = upper.fuse(Pos(40, 11.5, 29).mul(Box(60, 1, 18)));
    expect(unfold(upper).isValid()).toBe(true);
    expect(() => unfold(both)).toThrow('the flat sheet would overlap itself');
  });

  test('takes neither holes nor rounds nor stepped holes for bends', () => {
    // Two of the holes share an axis with radii 3 and 5, much like the inside and outside of a
    // bend.
    const stepped = Box(40, 40, 6)
      .cut(Cylinder(3, 10))
      .cut(Cylinder(5, 10).translate([0, 0, 6]))
      .cut(Cylinder(2, 10).translate([10, 10, 0]));
    const upright = stepped.edges().filter((edge) => edge.length === 6 && edge.geomType === 'line');
    expect(stepped.fillet(upright, 4).bends()).toEqual([]);
  });

  test.each([
    ['the sheet is closed around its bends', tube],
    ['coaxial cylinder faces of 3 radii (2, 4, 6)', () => pipes([2, 4, 6])],
    [
      'the bends of the part have different thicknesses (2 and 2.5)',
      () => pipes([2, 4]).fuse(pipes([2, 4.5]).translate([20, 0, 0])),
    ],
    ['across the fixed face', () => pipes([2, 4])],
    ['some of it is not a bend', () => plate().fuse(Box(5, 5, 20))],
    ['unfold: the part has no planar face', () => Sphere(5)],
    ['unfold: expected a Part, got list', () => [] as never],
  ])('refuses: %s', (message, make) => {
    expect(() => unfold(make())).toThrow(message);
  });
});

/** Half pipes around one axis, of the odd radii each within the next. */
function pipes([inside, outside, ...rod]: number[]): Part {
  const pipe = Cylinder(outside!, 10).cut(Cylinder(inside!, 20));
  // Further radii become discs 2 high around the same axis.
  const all = rod.reduce((sum, radius) => sum.fuse(Cylinder(radius, 2)), pipe);
  // Takes away the half with positive y. The box reaches 10 to each side, so the radii must stay
  // below that.
  return all.cut(Box(20, 20, 20).translate([0, 10, 0]));
}
