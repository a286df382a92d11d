/*
 * Checks corners that are rounded, bevelled or relieved on finished drawings, by pens and on
 * faces, mostly by comparing the measured area with one worked out by hand. Random polygons take
 * their expected values from formulas, while the fixed outlines after them cover curved sides,
 * mirrors and sides that are used up completely. The tests share one library and one list of
 * warnings, which is emptied before each of them, so what a test finds there is its own.
 */
import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing, Point2D, Sketch } from 'replicad';
import { beforeEach, expect, test } from 'vitest';
import { loadReplicadLibrary } from '../load-library.ts';
import { forgetWarnings, listWarnings } from '../warnings.ts';
import { cross, directionOf, dot, lengthOf, minus } from './vectors.ts';

/**
 * Awaited at the top of the module because a table further down already draws while the tests are
 * being collected. The empty handlers drop what OpenCascade prints.
 */
const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { draw, drawCircle, drawEllipse, drawRectangle, drawText, FaceSketcher } = library;
const areaOf = (drawing: Drawing) =>
  library.measureArea((drawing.sketchOnPlane() as Sketch).face());
const warnings = () => listWarnings().map(({ message }) => message);
beforeEach(forgetWarnings);

/** An outline of straight sides around [0, 0], and what its corners lose by a radius of 1. */
function createOutline(seed: number) {
  const random = createRandom(seed);
  const count = 3 + random(5);
  const around = Array.from({ length: count }, (_, index): Point2D => {
    // The random shift is a fraction of one step: with 4 corners, index 1 and a shift of 0.3, the
    // angle is 1.3 / 4 of a turn, or 117°.
    const angle = ((index + random(60) / 100) / count) * 2 * Math.PI;
    const reach = 10 + random(200) / 10;
    return [reach * Math.cos(angle), reach * Math.sin(angle)];
  });
  // Odd seeds run the other way round, so left and right turns both get tested.
  const corners = seed % 2 === 0 ? around : around.toReversed();
  const sides = corners.map((corner, index) => minus(corners[(index + 1) % count]!, corner));
  // A turn belongs to the corner where its side begins, between the side before it and its own.
  // For index 0, at(-1) wraps to the last side.
  const turns = sides.map((side, index) => {
    const before = sides.at(index - 1)!;
    return Math.atan2(cross(before, side), dot(before, side));
  });
  // The length that a radius of 1 takes from both sides of a corner: tan(45°) = 1 for a right
  // angle.
  const cuts = turns.map((turn) => Math.tan(Math.abs(turn) / 2));
  // Signs are kept until the end, so corners that bend inwards count against the others, and only
  // the total drops the sign of the direction.
  const sum = (valueOf: (index: number) => number) =>
    Math.abs([...corners.keys()].reduce((total, index) => total + valueOf(index), 0));
  // A side is shared by the corners at its two ends. In a square of 20 each takes 1 per unit of
  // radius, so the largest radius is 20 / (1 + 1) = 10. The bevel is expected to cut where the
  // fillet would touch: at a right angle it loses 1 / 2, the fillet 1 - π / 4.
  return {
    corners,
    largestRadius: Math.min(
      ...sides.map((side, index) => lengthOf(side) / (cuts[index]! + cuts[(index + 1) % count]!)),
    ),
    area: sum((index) => cross(corners[index]!, sides[index]!) / 2),
    losses: {
      fillet: sum((index) => Math.tan(turns[index]! / 2) - turns[index]! / 2),
      chamfer: sum((index) => (cuts[index]! ** 2 * Math.sin(turns[index]!)) / 2),
    },
  };
}

test('corners of random outlines are exact up to the largest radius, and warned of beyond it', () => {
  for (let seed = 1; seed <= 12; seed += 1) {
    const { corners, largestRadius, area, losses } = createOutline(seed);
    const [start, ...others] = corners as [Point2D, ...Point2D[]];
    for (const mode of ['fillet', 'chamfer'] as const) {
      const ways = {
        drawing: (radius: number) => {
          const pen = draw(start);
          for (const corner of others) pen.lineTo(corner);
          return pen.close()[mode](radius);
        },
        pen: (radius: number) => {
          // The corner at the start has no customCorner call of its own, so the pen goes back
          // there and closeWithCustomCorner makes it.
          const pen = draw(start);
          for (const corner of others) pen.lineTo(corner).customCorner(radius, mode);
          return pen.lineTo(start).closeWithCustomCorner(radius, mode);
        },
      };
      for (const [way, drawWith] of Object.entries(ways)) {
        const name = `${way}, ${mode}, seed ${seed}`;
        for (const part of [0.5, 1 - 1e-6, 1 - 1e-9, 1]) {
          const radius = part * largestRadius;
          // Losses grow with the square of the radius. At part 1 at least one side is used up
          // entirely.
          expect(areaOf(drawWith(radius)), name).toBeCloseTo(area - losses[mode] * radius ** 2, 5);
        }
        expect(warnings(), name).toEqual([]);
        for (const radius of [1.001 * largestRadius, Infinity]) {
          drawWith(radius);
          expect(warnings().join(), name).toMatch(/doesn't fit at .* sharp/);
          // Without this, the warnings would still be there when the next way checks that there
          // are none.
          forgetWarnings();
        }
      }
    }
  }
});

test.for<[string, () => Drawing, radius: number, arcs: number]>([
  ['half a disc', () => drawCircle(20).cut(drawRectangle(50, 50).translate(25, 0)), 5, 2],
  ['a disc with a bay', () => drawCircle(20).cut(drawCircle(12).translate(20, 0)), 2, 2],
  ['a disc with an oval bay', () => drawCircle(20).cut(drawEllipse(6, 9).translate(20, 0)), 2, 2],
  ['half an ellipse', () => draw().hLine(20).halfEllipseTo([0, 0], 4, true).close(), 1, 2],
  [
    'a leaf',
    () =>
      draw()
        .smoothSplineTo([20, 5], { endTangent: [1, 1] })
        .close(),
    0.3,
    2,
  ],
  // Its tip turns back by exactly 180°.
  ['a spike', () => draw().hLine(30).smoothSpline(-4, 20).hLine(-26).close(), 1, 3],
  ['a drop of one curve', () => draw().cubicBezierCurveTo([0, 0], [9, 20], [-9, 20]).done(), 1, 1],
  ['a letter', () => drawText('S', { fontSize: 40 }), 0.8, 4],
])('sides that bend run on into their corners: %s', ([, drawOutline, radius, arcs]) => {
  const outline = drawOutline();
  // The mirror image turns the opposite way at each corner.
  for (const drawing of [outline, outline.mirror([0, 1], [0, 0], 'plane')]) {
    const { curves } = drawing.fillet(radius).blueprint;
    const radii = curves
      .filter(({ geomType }) => geomType === 'CIRCLE')
      .map((arc) => arc.adaptor().Circle().Radius());
    // Only arcs of the asked radius count, since outlines such as the disc of 20 bring circles of
    // their own.
    expect(radii.filter((size) => Math.abs(size - radius) < 1e-6)).toHaveLength(arcs);
    for (const [index, curve] of curves.entries()) {
      const before = curves.at(index - 1)!;
      // The cross product of two unit vectors is the sine of the angle between them, so 1e-3
      // allows a kink of about 0.06°. Index 0 is compared with the last curve, which covers the
      // closing joint too.
      const bend = cross(directionOf(before.tangentAt(1)), directionOf(curve.tangentAt(0)));
      expect(Math.abs(bend)).toBeLessThan(1e-3);
      expect(lengthOf(minus(before.lastPoint, curve.firstPoint))).toBeLessThan(1e-6);
    }
  }
  expect(warnings()).toEqual([]);
});

const round = 1 - Math.PI / 4; // what a right corner loses by a radius of 1
// These drawings are made while the table is built, before warnings are cleared, so the test looks
// at shapes only. A radius of 2 at one right corner takes 4 * 0.2146, leaving about 199.14 of 200.
test.for<[string, Drawing, area: number]>([
  [
    'at the start, where the pen already is',
    draw().hLine(20).vLine(10).hLine(-20).vLine(-10).customCorner(2).close(),
    200 - 4 * round,
  ],
  [
    'on the axis of a mirror',
    draw().hLine(10).vLine(10).customCorner(2).closeWithMirror(),
    100 - 4 * round,
  ],
  [
    'before a mirror where nothing is left of a side',
    draw().hLine(20).customCorner(10).vLine(10).closeWithMirror(),
    200 - 2 * 10 ** 2 * round,
  ],
  [
    'after a side of which nothing is left',
    draw().hLine(40).customCorner(15).vLine(30).customCorner(15).hLine(-40).close(),
    1200 - 2 * 15 ** 2 * round,
  ],
])('a pen rounds the corner %s', ([, drawing, area]) => {
  expect(areaOf(drawing)).toBeCloseTo(area, 5);
  const lengths = drawing.blueprint.curves.map((curve) =>
    lengthOf(minus(curve.firstPoint, curve.lastPoint)),
  );
  // A side that is used up must vanish instead of staying behind as a tiny curve, which the area
  // alone wouldn't show.
  expect(Math.min(...lengths)).toBeGreaterThan(1);
});

test.for([90, 60, 130, -90, -60, -130])(
  'a round tool reaches a corner where the pen turns by %d°',
  (turn) => {
    // The first line runs along the x axis, so the angle of the second one equals the turn.
    const pen = draw().hLine(30).customCorner(3, 'dogbone').polarLine(30, turn);
    const arc = pen.done().blueprint.curves[1]!;
    expect(arc.adaptor().Circle().Radius()).toBeCloseTo(3, 9);
    expect(arc.distanceFrom([30, 0])).toBeCloseTo(0, 9);
  },
);

test('corners of sketches on faces are rounded until nothing is left of a side', () => {
  const top = library.makeBaseBox(40, 30, 5).faces.at(-1)!;
  const sketchWith = (radius: number) =>
    new FaceSketcher(top, [0, 0])
      .lineTo([1, 0])
      .customCorner(radius)
      .lineTo([1, 1])
      .customCorner(radius)
      .lineTo([0, 1])
      .close();
  // Places on the face run from 0 to 1, but the radius is in mm: two corners of 15 use up the side
  // of 30.
  expect(library.measureArea(sketchWith(15).face())).toBeCloseTo(1200 - 2 * 15 ** 2 * round, 5);
  const mirrored = new FaceSketcher(top, [0, 0]).lineTo([1, 0]).customCorner(5).lineTo([1, 1]);
  // Mirrored at the diagonal, the triangle of 600 becomes a kite of 1200 with two right corners
  // that are rounded.
  const kite = library.measureArea(mirrored.closeWithMirror().face());
  expect(kite).toBeCloseTo(1200 - 2 * 5 ** 2 * round, 5);
  expect(warnings()).toEqual([]);
  // The first corner takes 16 of the 30 mm, and the 14 left are too few for the second, so just
  // that one is reported.
  sketchWith(16);
  expect(warnings()).toEqual([
    "A fillet of 16 doesn't fit at the corner [1, 1], which stays sharp.",
  ]);
});
