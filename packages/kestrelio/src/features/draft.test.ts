/*
 * Tests `draft`, `draftAnalysis` and `partingLine` on small parts whose results can be worked out
 * by hand. Volumes are compared as ratios to closed formulas, and refusals by a piece of their
 * message. The helpers build a part anew at each call, so the faces handed to an edit often come
 * from a second call of the same helper.
 */
import { describe, expect, test } from 'vitest';
import {
  Box,
  Cone,
  Cylinder,
  type Face,
  type Part,
  Plane,
  type PointLike,
  Pos,
  Sphere,
} from '../index.ts';

const { PI } = Math;
const block = () => Box(20, 20, 10);
const faceAt = (part: Part, point: PointLike): Face =>
  part.faces().find((face) => face.distanceTo(point) < 1e-6)!;
/**
 * The block spans z from -5 to 5, so the limit of 4.9 leaves out its top and bottom and keeps the
 * walls.
 */
const sides = (part: Part) => part.faces().filter((face) => Math.abs(face.interiorPoint().z) < 4.9);
/**
 * The way a wall leans inward per unit of height at 5 degrees; over the height of 10 a wall shifts
 * by 10 * lean, and a width with two such walls changes by 20 * lean.
 */
const lean = Math.tan((5 * PI) / 180);
/**
 * The volume between two parallel squares with sides a and b. Multiplied by PI it serves for round
 * frustums, with radii in place of sides.
 */
const frustum = (a: number, b: number, height: number) => (height / 3) * (a * a + b * b + a * b);
const base = Plane.XY.offset(-5);

describe('draft', () => {
  const sound: [what: string, make: () => Part, volume: number][] = [
    ['a block', () => block().draft(sides(block()), 5, base), frustum(20, 20 - 20 * lean, 10)],
    [
      'about its middle',
      () => block().draft(sides(block()), 5, Plane.XY),
      frustum(20 + 10 * lean, 20 - 10 * lean, 10),
    ],
    ['outward', () => block().draft(sides(block()), -5, base), frustum(20, 20 + 20 * lean, 10)],
    [
      'a pin',
      () => Cylinder(5, 10).draft(sides(Cylinder(5, 10)), 5, base),
      PI * frustum(5, 5 - 10 * lean, 10),
    ],
    [
      'a hole, which widens to the top',
      () => {
        const part = block().cut(Cylinder(3, 20));
        return part.draft(faceAt(part, [3, 0, 0]), 5, base);
      },
      4000 - PI * frustum(3, 3 + 10 * lean, 10),
    ],
    [
      'walls with the rounds between them',
      () => {
        // The upright edges are 10 long in z and the others 0, so 9 tells them apart.
        const upright = block()
          .edges()
          .filter((edge) => Math.abs(edge.start.z - edge.end.z) > 9);
        // A rounded square has the area a * a - (4 - PI) * r * r. Size and radius both shrink
        // linearly with height, which is why the expected volume subtracts one frustum from
        // another.
        const part = block().fillet(upright, 3);
        return part.draft(sides(part), 5, base);
      },
      frustum(20, 20 - 20 * lean, 10) - (4 - PI) * frustum(3, 3 - 10 * lean, 10),
    ],
    [
      'the wall of a cavity',
      () => {
        // The drafted wall turns about the cavity's floor at z = -3 and has moved by 6 * lean at
        // its top. The cavity gains a wedge with a triangle of 0.5 * 36 * lean as its section and
        // a width of 6.
        const part = block().cut(Box(6, 6, 6));
        return part.draft(faceAt(part, [3, 0, 0]), 5, Plane.XY.offset(-3));
      },
      4000 - 216 - 6 * 0.5 * 36 * lean,
    ],
  ];
  test.each(sound)('%s', (_, make, volume) => {
    const part = make();
    expect(part.volume / volume).toBeCloseTo(1, 7);
    expect(part.check()).toEqual([]);
  });

  const refused: [what: string, make: () => Part, message: string][] = [
    [
      'an angle of 0',
      () => block().draft(sides(block()), 0, base),
      'draft: the angle is 0; nothing to do',
    ],
    [
      'an angle of 90',
      () => block().draft(sides(block()), 90, base),
      'draft: the angle must be between -90 and 90 degrees (got 90)',
    ],
    [
      'a text',
      () => block().draft(sides(block()), '5' as never, base),
      'draft: the angle must be a number of degrees',
    ],
    ['no faces', () => block().draft([], 5, base), 'draft: no faces selected'],
    [
      'a face along the neutral plane',
      () => block().draft(block().faces(), 5, base),
      'is parallel to the neutral plane',
    ],
    [
      'walls that meet below the top',
      () => block().draft(sides(block()), 60, base),
      'use a smaller angle',
    ],
  ];
  test.each(refused)('refuses %s', (_, make, message) => {
    expect(make).toThrow(message);
  });
});

describe('the draft of faces', () => {
  test('tells which faces a mould lets go', () => {
    const part = Cone(5, 3, 10).fuse(
      Pos(0, 0, 6).mul(Cylinder(3, 2)),
      Pos(0, 0, 8).mul(Cylinder(4, 2)),
    );
    // The cone's side leans by atan(2 / 10), about 11.3 degrees, which is under the 15 asked for.
    // Both cylinder walls are vertical, and the undercuts are the cone's bottom and the underside
    // of the wider cylinder. The pull of length 2 shows up as a unit vector in the text.
    const analysis = part.draftAnalysis([0, 0, 2], { minAngle: 15 });
    expect(String(analysis)).toBe(
      'DraftAnalysis(direction=(0, 0, 1), minAngle=15: 1 positive, 1 insufficient, 2 vertical, 2 undercut)',
    );
    expect(analysis.ok).toBe(false);
    const [slanted] = analysis.insufficient;
    expect(analysis.angles(slanted!)[0]).toBeCloseTo((Math.atan(0.2) * 180) / PI, 9);
    expect(String(analysis.faces[0])).toMatch(/^FaceDraft\(\w+, \S+ to \S+ degrees, \w+\)$/);
    expect(() => analysis.angles(block().faces()[0]!)).toThrow(
      'is not a face of the analysed part',
    );
  });

  test.each([90, -1, NaN])('refuses a least angle of %s', (minAngle) => {
    expect(() => block().draftAnalysis([0, 0, 1], { minAngle })).toThrow(
      'draftAnalysis: minAngle must be at least 0 and less than 90 degrees',
    );
  });

  test('finds the line where the halves of a mould meet, the longest first', () => {
    const [equator, ...others] = Sphere(5).partingLine([0, 0, 1]);
    expect(others).toEqual([]);
    expect(equator!.isClosed).toBe(true);
    expect(equator!.length).toBeCloseTo(10 * PI, 6);
    const ring = block().cut(Cylinder(3, 20)).partingLine([0, 0, 1]);
    // The outline of the block is 80 long and the hole's rim 6 * PI, about 18.85.
    expect(ring.map((wire) => Math.round(wire.length))).toEqual([80, 19]);
    const pebble = block().fillet(block().edges(), 2).partingLine([0, 0, 1]);
    expect(pebble.map(({ isClosed }) => isClosed)).toEqual([true]);
    // Seen from above, the rounded block has four straight stretches of 16 and four quarter
    // circles of radius 2.
    expect(pebble[0]!.length).toBeCloseTo(64 + 4 * PI, 6);
  });
});
