/*
 * Compares projected drawings with lengths, sizes and points worked out by hand, using a real
 * OpenCascade build. Drawings are first taken apart into chains of curves, and then the curves are
 * measured or their ends are written as text. Some tests draw whole parts through
 * `drawProjection`, while others hand flat outlines straight to `drawLinesOnce`. The library and
 * the larger parts are built once, when the module loads, so a test must not use up a part that
 * another one needs.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Blueprint, Drawing, Point2D, Sketch } from 'replicad';
import { expect, test } from 'vitest';
import { outlinesOf } from './drawing-state.ts';
import { drawLinesOnce } from './drawings/repeated-lines.ts';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const {
  Blueprints,
  BlueprintSketcher,
  drawCircle,
  drawParametricFunction,
  drawProjection,
  drawRoundedRectangle,
} = library;
const { makeBaseBox, makeCylinder, makeSphere } = library;

const chainsOf = (drawing: Drawing) => {
  const shape = outlinesOf(drawing)!;
  return shape instanceof library.Blueprint ? [shape] : (shape.blueprints as Blueprint[]);
};

/** The lengths of a drawing's lines. */
const lengthsOf = (drawing: Drawing) =>
  chainsOf(drawing).flatMap(({ curves }) =>
    curves.map((curve) => {
      const { firstParameter: start, lastParameter: end } = curve;
      // A chord is slightly shorter than its arc, but 1000 of them are enough: a circle of radius
      // 40 comes out about 0.0004 short of 251.3, far within the tolerance of the sum.
      const places = Array.from({ length: 1001 }, (_, step) =>
        curve.value(start + (step / 1000) * (end - start)),
      );
      // Leaving out the first place shifts the index by one, so `places[at]` is the point before
      // `[x, y]`.
      return places
        .slice(1)
        .reduce((sum, [x, y], at) => sum + Math.hypot(x - places[at]![0], y - places[at]![1]), 0);
    }),
  );

const tube = (drawCircle(5).translate(35, 0).sketchOnPlane('XZ') as Sketch).revolve();
const knob = makeCylinder(15, 10).fillet(2);
const spoke = makeBaseBox(26, 6, 6)
  .translate(20.5, 0, 2)
  .fillet(1.5, (edges) => edges.inDirection('X'));
const rim = drawCircle(40).cut(drawCircle(32));
const ring = rim.sketchOnPlane('XY') as Sketch;
/**
 * Rotating uses up its receiver, so each turn needs a clone of the spoke.
 */
const wheel = [0, 90, 180, 270].reduce(
  (part, angle) => part.fuse(spoke.clone().rotate(angle)),
  ring.extrude(10).fillet(2).fuse(makeCylinder(9, 10)),
);
const band = drawRoundedRectangle(10, 20, 5).translate(30, 0).sketchOnPlane('XZ') as Sketch;
const bead = (rim.sketchOnPlane('XY') as Sketch).extrude(8).fillet(4);
const { PI, sqrt } = Math;
const wave = drawParametricFunction((part) => [100 * part, 3 * Math.sin(10 * PI * part)]);
const waveWire = (wave.sketchOnPlane('XY') as Sketch).wire;
// The spokes' sides, and where they begin to be round
const spokeLines = 8 * (sqrt(32 ** 2 - 9) - sqrt(81 - 9) + sqrt(32 ** 2 - 2.25) - sqrt(81 - 2.25));

// Expected lengths are added up from the visible lines. The knob from the front has two sides of
// 10 - 2 * 2 = 6, two flat ends of 26, two lines of 30 where the rounding begins, and four quarter
// arcs of radius 2, which make 4π. The wheel's spokes have sides at ±3 and rounding that begins at
// ±1.5, hence the squares 9 and 2.25.
test.for([
  ['a rounded knob from above', knob, 'XY', 2 * PI * (15 + 13)],
  ['a rounded knob from the front', knob, 'front', 2 * 6 + 2 * 26 + 2 * 30 + 4 * PI],
  ['a ball without hidden lines', makeSphere(10), 'XY', 2 * PI * 10],
  ['a round ring without hidden lines', tube, 'XY', 2 * PI * (40 + 30)],
  ['a round ring whose seam lies on its outline', tube, 'front', 4 * 35 + 2 * PI * 5],
  ['a wire that crosses its line in five waves', waveWire, 'XY', waveWire.length],
  ['a band from its side', band.revolve(), 'YZ', 2 * 60 + 2 * 10 + 2 * 5 * PI + 2 * 70],
  ['a ring whose rims are rounded until they meet', bead, 'XY', 2 * PI * (40 + 36 + 32) + 4 * 4],
  ['a wheel with rounded spokes', wheel, 'XY', 2 * PI * (40 + 38 + 34 + 32 + 9) + spokeLines],
] as const)('%s has each line once, and no seams', ([, part, side, length]) => {
  const lengths = lengthsOf(drawProjection(part, side).visible);
  // A line drawn twice or a seam would add its length here. One decimal allows a difference of
  // 0.05.
  expect(lengths.reduce((sum, one) => sum + one)).toBeCloseTo(length, 1);
  // Scraps shorter than that could slip through the sum, so they are ruled out one by one.
  expect(Math.min(...lengths)).toBeGreaterThan(0.05);
});

test('no line of a rounded part leads far away from it', () => {
  // The block spans 13 to 27 in X and overhangs the plate, which ends at 20. The whole is
  // therefore 27 + 20 = 47 wide.
  const block = makeBaseBox(14, 6, 12).translate(20, 5, 10);
  const part = makeBaseBox(40, 30, 10).fuse(block).fillet(1);
  const { width, height } = drawProjection(part, 'XY').visible.boundingBox;
  expect([width, height]).toEqual([expect.closeTo(47), expect.closeTo(30)]);
});

test('an outline that loses a line which leads far away is left open', () => {
  const pen = new BlueprintSketcher([0, 0]).lineTo([10, 0]).lineTo([10, 10]);
  // The arc rises to 900, far outside the frame of -5 to 15. Without it, two joined lines and the
  // closing one remain.
  const outline = pen.threePointsArcTo([0, 10], [5, 900]).close();
  const frame = [0, 1].map(() => [-5, 15] as const);
  const lengths = chainsOf(drawLinesOnce(library, new library.Drawing(outline), frame)).map(
    ({ curves }) => curves.length,
  );
  expect(lengths).toEqual([2, 1]);
});

test('nothing is drawn of a part that was cut away', () => {
  const nothing = makeBaseBox(5, 5, 5).cut(makeBaseBox(9, 9, 9).translate(0, 0, -1));
  expect(drawProjection(nothing, 'XY').visible.toSVGPaths()).toEqual([]);
});

const square = [
  [0, 0],
  [10, 0],
  [10, 10],
  [0, 10],
  [0, 0],
] as const;
/**
 * Its left side covers the lower half of the square's right side, from (10, 0) to (10, 5).
 */
const besideIt = square.map(([x, y]) => [x + 10, y / 2] as const);

test.for<[string, (readonly (readonly [number, number])[])[], string[]]>([
  [
    'a line is divided where another one met its double',
    [
      [
        [0, 0],
        [10, 0],
      ],
      [
        [0, 0],
        [4, 0],
        [4, 3],
      ],
    ],
    ['0,0 4,0 10,0', '4,0 4,3'],
  ],
  [
    'lines that lead back over one another are no outline',
    [
      [
        [0, 0],
        [10, 0],
        [0, 0],
      ],
    ],
    ['10,0 0,0'],
  ],
  [
    'an outline stays closed where a line lies on it',
    [
      [
        [2, 0],
        [8, 0],
      ],
      square,
    ],
    ['0,0 10,0 10,10 0,10 0,0'],
  ],
  [
    'outlines with a side in common stay closed',
    [square, besideIt],
    ['0,0 10,0 10,10 0,10 0,0', '10,0 20,0 20,5 10,5 10,0'],
  ],
])('%s', ([, paths, expected]) => {
  const chains = paths.map(([start, ...others]) =>
    others
      .reduce((pen, place) => pen.lineTo([...place]), new BlueprintSketcher([...start!]))
      .done(),
  );
  const drawn = drawLinesOnce(library, new library.Drawing(new Blueprints(chains)));
  // Rounding hides tiny errors of calculation, and `Number` turns "-0.000" into a plain 0 in the
  // text.
  const write = ([x, y]: Point2D) => `${Number(x.toFixed(3))},${Number(y.toFixed(3))}`;
  const texts = chainsOf(drawn).map(({ curves }) =>
    [curves[0]!.firstPoint, ...curves.map(({ lastPoint }) => lastPoint)].map(write).join(' '),
  );
  // Chains may come in any order, so the expected texts must be listed in sorted order.
  expect(texts.toSorted()).toEqual(expected);
});
