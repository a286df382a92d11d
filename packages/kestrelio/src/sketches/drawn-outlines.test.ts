/*
 * Tests offsets and strokes on outlines as drawings deliver them, and the reading of outlines that
 * touch. Random plates and ellipses are placed at an angle, rounded to a few decimals and compared
 * with exact formulas for convex outlines. A fixed seed makes each run use the same shapes.
 */
import { expect, test } from 'vitest';
import {
  Circle,
  Line,
  Polygon,
  Polyline,
  Rectangle,
  type Sketch,
  Stroke,
  ThreePointArc,
  Wire,
  fromDxf,
  toDxf,
} from '../index.ts';
import { cis, cx } from '../planar/complex.ts';
import { createRandom } from '../planar/fixtures/random.ts';

/*
 * Outlines as drawings have them: rounded coordinates turn smooth joints by a hair, and curves come as hundreds of
 * short lines. Formulas tell what becomes of them.
 */

type Point = [x: number, y: number];

/**
 * One test shape, both as a wire and as a region, because offsets are tested on either and strokes
 * on the wire.
 */
interface Outline {
  readonly what: string;
  readonly wire: Wire;
  readonly sketch: Sketch;
  /** The smallest radius of its curves. */
  readonly radius: number;
}

/** Puts points anywhere in the plane, with as many decimals as a drawing has. */
function randomPlace(random: () => number, digits: number): (x: number, y: number) => Point {
  const [turn, shift] = [cis(Math.PI * random()), cx(200 * random(), 200 * random())];
  // Rounding comes last, after the turn and the shift. So the points are off by a hair in both
  // directions, and arcs no longer meet their lines quite tangentially.
  return (x, y) => {
    const { re, im } = cx(x, y).mul(turn).add(shift);
    return [Number(re.toFixed(digits)), Number(im.toFixed(digits))];
  };
}

function randomPlate(random: () => number, digits: number): Outline {
  // Half the width and half the height. The plate is centred on the origin until it is placed.
  const [x, y] = [5 + 45 * random(), 5 + 30 * random()];
  // At most 0.8 of the shorter half, so that a straight piece is left on each side between two
  // arcs.
  const radius = (0.2 + 0.6 * random()) * Math.min(x, y);
  const place = randomPlace(random, digits);
  // How far the middle of a quarter arc stays from the sharp corner along each axis: about 0.29 of
  // the radius.
  const bulge = radius * (1 - Math.SQRT1_2);
  const corners = [
    [place(x, y - radius), place(x - bulge, y - bulge), place(x - radius, y)],
    [place(radius - x, y), place(bulge - x, y - bulge), place(-x, y - radius)],
    [place(-x, radius - y), place(bulge - x, bulge - y), place(radius - x, -y)],
    [place(x - radius, -y), place(x - bulge, bulge - y), place(x, radius - y)],
  ] as const;
  // Each line ends at the very point where the next arc starts, and the last one at the first arc.
  // Sharing rounded points keeps the outline closed.
  const edges = corners.flatMap(([from, middle, to], i) => [
    ThreePointArc(from, middle, to),
    Line(to, corners[(i + 1) % 4]![0]),
  ]);
  const wire = new Wire(edges);
  const what = `a plate of ${x} × ${y}, rounded by ${radius}`;
  return { what, wire, sketch: wire.toSketch(), radius };
}

function randomEllipse(random: () => number, digits: number): Outline {
  // Between 60 and 199 points, so neighbouring lines meet at no more than a few degrees.
  const count = 60 + Math.floor(140 * random());
  const x = 20 + 40 * random();
  const y = x * (0.5 + 0.5 * random());
  const place = randomPlace(random, digits);
  const points = Array.from({ length: count }, (_, i) => {
    const { re, im } = cis((2 * Math.PI * i) / count);
    return place(x * re, y * im);
  });
  const what = `an ellipse of ${x} × ${y} by ${count} points`;
  const wire = Polyline(points, { close: true });
  // An ellipse bends most at the ends of its long axis, with a radius of y²/x: half axes of 40 and
  // 20 give 10.
  return { what, wire, sketch: Polygon(...points), radius: (y * y) / x };
}

/** The measure, or what went wrong. */
function measured(make: () => number): number | string {
  // An error becomes text, so that one bad shape is listed with the others and doesn't end the
  // run.
  try {
    return make();
  } catch (error) {
    return String(error);
  }
}

const disc = (x: number, radius: number) => Circle(radius).translate([x, 0, 0]);

test('convex outlines grow, shrink and are stroked as the formulas say', () => {
  const random = createRandom(79);
  const failed: string[] = [];
  for (let round = 0; round < 40; round += 1) {
    // Three to seven decimals. Steps of four and five have no common divisor, so 20 rounds bring
    // each shape together with each number of decimals.
    const digits = 3 + (round % 5);
    const create = round % 4 === 3 ? randomEllipse : randomPlate;
    const { what, wire, sketch, radius } = create(random, digits);
    // At most half the smallest radius, because the formula for shrinking fails once an arc has
    // shrunk to nothing.
    const by = Math.min([0.01, 0.1, 0.5, 2][Math.floor(4 * random())]!, radius / 2);
    const [area, length] = [sketch.area, wire.length];
    const rim = Math.PI * by * by;
    // A convex outline grown by d gains its length times d and a full disc of radius d, shared out
    // over its turns. Shrinking loses the strip but gets the disc back. A stroke of width d lies
    // half inside and half outside, so the discs cancel and length times d remains.
    const rows: [name: string, make: () => number, expected: number][] = [
      ['grown', () => sketch.offset(by).area, area + length * by + rim],
      ['shrunk', () => sketch.offset(-by).area, area - length * by + rim],
      ['stroked', () => Stroke(wire, by).area, length * by],
      ['moved as a wire', () => wire.offset(by).toSketch().area, area + length * by + rim],
    ];
    for (const [name, make, expected] of rows) {
      const result = measured(make);
      // Allows a thousandth of the strip that was added or removed, not of the whole area, so that
      // small steps are tested as strictly as large ones. Text from a failed call never passes.
      if (typeof result === 'number' && Math.abs(result - expected) < 1e-3 * length * by) continue;
      failed.push(`${what}, ${digits} decimals, ${name} by ${by}: ${result}, not ${expected}`);
    }
  }
  // Comparing the whole list shows all failed shapes at once.
  expect(failed).toEqual([]);
});

test('a rounded plate of a drawing is offset for the cutter, and stroked', () => {
  // 60 × 40 with corners of 8, turned by 17°, with four decimals.
  const vertices = [
    '10 25.1807 20 20.2468 42 0.4142',
    '10 15.1913 20 25.5583',
    '10 -26.8861 20 12.6939 42 0.4142',
    '10 -32.1976 20 2.7045',
    '10 -25.1807 20 -20.2468 42 0.4142',
    '10 -15.1913 20 -25.5583',
    '10 26.8861 20 -12.6939 42 0.4142',
    '10 32.1976 20 -2.7045',
  ];
  const drawing = `0 SECTION 2 ENTITIES 0 LWPOLYLINE 90 8 70 1 ${vertices.join(' ')} 0 ENDSEC 0 EOF`;
  // DXF puts each code and each value on a line of its own.
  const plate = fromDxf(drawing.replaceAll(' ', '\n'));
  // Each corner lacks 64·(1 - π/4) of the full rectangle, which leaves about 2345. Each also swaps
  // two sides of 8 for a quarter circle, so 200 becomes about 186.3.
  const [area, length] = [60 * 40 - (4 - Math.PI) * 64, 200 - (8 - 2 * Math.PI) * 8];
  const grown = plate.offset(0.1);
  expect(grown.area).toBeCloseTo(area + length * 0.1 + Math.PI * 0.01, 1);
  // Four lines and four arcs; the hair's turn at a joint must not add an edge.
  expect(grown.edges().length).toBe(8);
  expect(grown.extrude(2).check()).toEqual([]);
  expect(Stroke(plate.faces().one().outerWire(), 0.5).area).toBeCloseTo(length * 0.5, 1);
});

// The square's sides are at ±5. The discs reach one of them from 5 to 9, from 1 to 5, or all four
// at once. A disc outside adds its area, one inside becomes a hole.
test.each([
  ['from outside', disc(7, 2), 100 + 4 * Math.PI],
  ['from inside', disc(3, 2), 100 - 4 * Math.PI],
  ['on all sides', disc(0, 5), 100 - 25 * Math.PI],
])('a drawing may have outlines that touch %s', (_, circle, area) => {
  expect(fromDxf(toDxf([Rectangle(10, 10), circle])).area).toBeCloseTo(area, 9);
});
