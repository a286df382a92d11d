/*
 * Slices small solids and compares the printed lines of a single layer with the shape they should
 * fill. Two measures recur: the printed volume, which the layer height of 0.2 mm turns into an
 * area, and the part of a region that `layLines` finds uncovered. Regions are described from the
 * middle of the solids' bounds, whereas that middle lies at 128, 128 in the toolpath, so code that
 * compares places has to shift by 128.
 */
import { createRandom } from '@zorlen/core/testing';
import { assert, expect, test } from 'vitest';
import { isPrinted, linesOf, printedVolume, slice, type Line } from '../../fixtures/sliced.ts';
import { box, cylinder, inverted, prism } from '../../fixtures/solids.ts';
import type { TriangleMesh } from '../../mesh/triangle-model.ts';

const CELL = 0.05;
const HEIGHT = 2;

interface Wall {
  readonly solids: readonly TriangleMesh[];
  /** Whether the place, as seen from the middle of the solids' bounds, is in the wall. */
  readonly has: (x: number, y: number) => boolean;
}

/**
 * In each entry `solids` and `has` must describe the same shape, for `has` alone decides which
 * area the lines are measured against. At a thickness of 1 mm, the straight wall is 12 by 9 around
 * a cavity of 10 by 7, which leaves 38 mm².
 */
const walls: Readonly<Record<string, (thickness: number) => Wall>> = {
  straight: (thickness) => ({
    solids: [
      box([0, 0, 0], [12, 9, HEIGHT]),
      inverted(box([thickness, thickness, 0], [12 - thickness, 9 - thickness, HEIGHT])),
    ],
    has: (x, y) => isIn(x, y, 12, 9) && !isIn(x, y, 12 - 2 * thickness, 9 - 2 * thickness),
  }),
  round: (thickness) => ({
    solids: [cylinder(6, [0, HEIGHT]), inverted(cylinder(6 - thickness, [0, HEIGHT]))],
    has: (x, y) => Math.hypot(x, y) < 6 && Math.hypot(x, y) > 6 - thickness,
  }),
  tapering: (thickness) => ({
    solids: [
      prism(
        [
          [0, 0],
          [20, 0],
          [20, thickness],
          [0, 0.4],
        ],
        [0, HEIGHT],
      ),
    ],
    has: (x, y) => {
      // `along` runs from 0 at the narrow end to 1 at the wide one, and `from` is the distance
      // from the flat side. The bounds are as deep as the wide end only while `thickness` is at
      // least 0.4. At 1.2 mm, the wall is 0.4 + 0.8 * 0.5 = 0.8 mm deep in the middle.
      const along = x / 20 + 0.5;
      const from = y + thickness / 2;
      return isIn(x, 0, 20, 1) && from > 0 && from < 0.4 + (thickness - 0.4) * along;
    },
  }),
};

function isIn(x: number, y: number, width: number, depth: number): boolean {
  return Math.abs(x) < width / 2 && Math.abs(y) < depth / 2;
}

// Thicker walls have infill inside.
test.for(Object.entries(walls))('%s walls are as full as they are thick', async ([, wallOf]) => {
  const random = createRandom(80);
  for (let round = 0; round < 12; round += 1) {
    const thickness = (400 + random(1800)) / 1000;
    const { solids, has } = wallOf(thickness);
    const { toolpath, issues } = await slice(solids);
    assert.deepEqual(issues, []);
    const lines = linesOf(toolpath).filter((line) => line.layer === 4 && isPrinted(line));
    const { area, missed } = layLines(lines, has);
    const name = `${thickness} mm`;
    // For 38 mm² a full layer holds 7.6 mm³, so 6.46 to 8.74 mm³ pass. Volume alone would let
    // overlaps make up for gaps, hence the second check on what is missed.
    expect(printedVolume(lines) / (area * 0.2), name).within(0.85, 1.15);
    expect(missed / area, name).below(0.1);
  }
});

test('pins have a dot on each layer', async () => {
  // A rectangle turned by 45 degrees, about 0.28 by 0.57 mm, with an area of 0.16 mm².
  const slender = [
    [0, 0.2],
    [0.2, 0],
    [0.6, 0.4],
    [0.4, 0.6],
  ] as const;
  const pins = [prism(slender, [0, HEIGHT]), cylinder(0.25, [0, HEIGHT], [5, 0])];
  // The box is a single layer high, so that in layer 4 the pins are alone and two lines mean one
  // for each.
  const { toolpath } = await slice([...pins, box([10, 0, 0], [15, 5, 0.2])]);
  const lines = linesOf(toolpath).filter((line) => line.layer === 4 && isPrinted(line));
  assert.lengthOf(lines, 2);
  expect(printedVolume(lines) / 0.2).closeTo(0.16 + Math.PI * 0.25 ** 2, 0.01);
});

test.for([0.027, 0.0004])(
  'a sliver of %f mm, as flat slopes leave them, is left out',
  async (thickness) => {
    const corners = [
      [0, 0],
      [0, thickness],
      [-39.765, 0],
    ] as const;
    // Gives the layer something to print beside the sliver. It is 5 mm wide, so a line that is
    // longer in x can only come from the sliver.
    const base = box([0, 5, 0], [5, 10, HEIGHT]);
    const { toolpath } = await slice([prism(corners, [0, HEIGHT]), base]);
    const lines = linesOf(toolpath).filter((line) => line.layer === 4 && isPrinted(line));
    // `every` holds for an empty list, so without this a layer with no lines at all would pass.
    assert.isNotEmpty(lines);
    assert.isTrue(lines.every(({ from, to }) => Math.abs(from[0]! - to[0]!) <= 5));
  },
);

// The expected areas are those of the outlines, 0.395 and 0.224 mm² before rounding. The second
// line ends up 0.73 mm long in a shape 0.76 mm high.
test.for([
  [
    'as long',
    [
      [0.46, 1.14],
      [0, 1.14],
      [0, 0.62],
      [0.21, 0.62],
      [0.1, 0],
      [0.35, 0],
      [0.46, 0.6],
    ],
    { length: 1.14, area: 0.4 },
  ],
  [
    'shorter, since so long a line would be too thin,',
    [
      [0.38, 0.76],
      [0, 0.76],
      [0, 0.47],
      [0.08, 0.43],
      [0, 0],
      [0.26, 0],
    ],
    { length: 0.73, area: 0.22 },
  ],
] as const)('a comma is printed %s and as large as it is', async ([, comma, { length, area }]) => {
  const { toolpath } = await slice([prism(comma, [0, HEIGHT]), box([5, 0, 0], [10, 5, 0.2])]);
  const lines = linesOf(toolpath).filter((line) => line.layer === 4 && isPrinted(line));
  assert.lengthOf(lines, 1);
  const [{ from, to }] = lines as [Line];
  expect(Math.hypot(from[0]! - to[0]!, from[1]! - to[1]!)).closeTo(length, 0.02);
  expect(printedVolume(lines) / 0.2).closeTo(area, 0.05);
});

test('small holes stay open', async () => {
  const { toolpath } = await slice([box([-5, -5, 0], [5, 5, 1]), inverted(cylinder(0.3, [0, 1]))]);
  // Here the region is the hole, so what is missed is what stays open. It is taken 0.05 mm smaller
  // than the hole, which leaves about 80 cells, of which fewer than four may be covered.
  const { area, missed } = layLines(
    linesOf(toolpath).filter((line) => line.layer === 2 && isPrinted(line)),
    (x, y) => Math.hypot(x, y) < 0.25,
  );
  expect(missed / area).above(0.95);
});

test.for([24, 16])('a small gear with %i teeth is whole', async (teeth) => {
  const module = 0.5;
  const { toolpath } = await slice([prism(gearOutline(module, teeth), [0, HEIGHT])]);
  const lines = linesOf(toolpath).filter((line) => line.layer === 2 && isPrinted(line));
  const tip = (module * teeth) / 2 + module;
  // Lists the teeth whose tips no line reaches, by the same angles at which `gearOutline` places
  // their middles. Both counts of teeth are multiples of four, so a tooth points along each axis
  // and the middle of the bounds is the gear's centre.
  const cut = Array.from({ length: teeth }, (_, tooth) => (2 * Math.PI * tooth) / teeth).filter(
    (angle) => {
      const place = [Math.cos(angle), Math.sin(angle)].map((share) => 128 + (tip - 0.15) * share);
      return lines.every((line) => distanceTo(line, place) > line.width / 2);
    },
  );
  assert.deepEqual(cut, []);
  // The radius at the foot of the teeth: with 24 teeth, 6.5 - 1.125 = 5.375 mm.
  const isInBody = (x: number, y: number) => Math.hypot(x, y) < tip - 2.25 * module;
  const { area, missed } = layLines(lines, isInBody);
  expect(missed / area).below(0.06);
});

function distanceTo({ from, to }: Line, place: readonly number[]): number {
  const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!];
  const [x, y] = [place[0]! - from[0]!, place[1]! - from[1]!];
  // The nearest point of the line, clamped to its ends, which must differ. From (0, 0) to (4, 0),
  // the place (6, 1) gives 24 / 16, cut to 1, and so a distance of 2.24.
  const share = Math.min(1, Math.max(0, (x * dx + y * dy) / (dx ** 2 + dy ** 2)));
  return Math.hypot(x - share * dx, y - share * dy);
}

test.for([
  ['a narrow bar', 5, 0],
  ['a thick body', 25, 0],
  ['a body, near its corner', 12, 18.5],
] as const)('the line of a fin ends at the wall of %s', async ([, depth, place]) => {
  const body = [
    [-20, 0],
    [20, 0],
    [20, depth],
    [place + 0.25, depth],
    [place + 0.25, depth + 8],
    [place - 0.25, depth + 8],
    [place - 0.25, depth],
    [-20, depth],
  ] as const;
  const { toolpath } = await slice([prism(body, [0, HEIGHT])]);
  // Takes the middle of each outer wall line and its depth inside the body, negative outside. The
  // fin adds 8 mm to the bounds on one side, which puts the body's middle at y = -4. A piece of
  // the fin's line whose middle lay deeper than the body's own wall would raise the maximum.
  const depths = linesOf(toolpath)
    .filter((line) => line.layer === 4 && isPrinted(line) && line.kind === 'outer-wall')
    .map(({ from, to }) => [0, 1].map((axis) => (from[axis]! + to[axis]!) / 2 - 128))
    .map(([x, y]) => Math.min(20 - Math.abs(x!), depth / 2 - Math.abs(y! + 4)));
  expect(Math.max(...depths)).within(0.2, 0.3); // half a line
});

test('the lines of a ceiling lie on the walls around its opening', async () => {
  const { toolpath } = await slice([
    box([-20, -15, 0], [20, 15, 14]),
    inverted(box([-15, -15, 0], [1, 15, 10])),
    inverted(cylinder(6, [0, 3], [11, 0])),
  ]);
  // Both functions give the distance into the solid from the opening's wall, negative within the
  // opening. The tunnel runs from x = -15 to 1, hence its middle at -7 and its half width of 8.
  const fromBore = (x: number, y: number) => Math.hypot(x - 11, y) - 6;
  const fromTunnel = (x: number) => Math.abs(x + 7) - 8;
  for (const [height, distance] of [
    [3.2, fromBore],
    [10.2, fromTunnel],
  ] as const) {
    const ofLayer = linesOf(toolpath).filter(
      (line) => isPrinted(line) && Math.abs(line.to[2]! - height) < 0.01,
    );
    const isOnWall = (x: number, y: number) =>
      Math.abs(y) < 14 && distance(x, y) > 0 && distance(x, y) < 0.6;
    // The strips reach x = -15.6 and 17.6, beyond the usual 11.
    const { area, missed } = layLines(ofLayer, isOnWall, 20);
    expect(missed / area, `${height} mm`).below(0.02);
  }
});

test('tops are closed up to the walls of bevelled corners', async () => {
  const corners = [
    [-20, -10],
    [-15, -15],
    [20, -15],
    [20, 8.3],
    [13.3, 15],
    [-20, 15],
  ] as const;
  const { toolpath } = await slice([prism(corners, [0, HEIGHT])]);
  // In this layer, the infill's lines run as the bevels do.
  const lines = linesOf(toolpath).filter((line) => line.layer === 1 && isPrinted(line));
  const isAtBevel = (x: number, y: number) => {
    // The bevels lie on x + y = -30 and x + y = 28.3, and dividing by the root of 2 makes the sums
    // distances. The place (-17, -11) is 2 / 1.41 = 1.41 mm inside and counts.
    const inwards = Math.min(x + y + 30, 28.3 - x - y) / Math.SQRT2;
    return inwards > 0.7 && inwards < 1.5 && Math.min(20 - Math.abs(x), 15 - Math.abs(y)) > 2;
  };
  // Square millimetres, not a share: fewer than 40 cells may be open.
  expect(layLines(lines, isAtBevel, 20).missed).below(0.1);
});

/** With involute flanks, as seen from above. */
function gearOutline(module: number, teeth: number): [number, number][] {
  const pitch = (module * teeth) / 2;
  const pressure = Math.PI / 9;
  const base = pitch * Math.cos(pressure);
  const involute = (angle: number) => Math.tan(angle) - angle;
  const flank = Array.from({ length: 9 }, (_, at) => at / 8).map((share) => {
    // An involute exists only outside its base circle, so the flank starts there if the root lies
    // deeper, as it does with 24 teeth: 5.64 against 5.375. This also keeps `base / radius` from
    // exceeding 1 in `acos`.
    const radius = Math.max(base, pitch - 1.25 * module) * (1 - share) + (pitch + module) * share;
    // Zero on the pitch circle, where a tooth takes half of its spacing, positive below it and
    // negative above, so that teeth narrow outwards.
    const turn = involute(pressure) - involute(Math.acos(base / radius));
    return [radius, Math.PI / 2 / teeth + turn] as const;
  });
  const root = [pitch - 1.25 * module, flank[0]![1]] as const;
  const sides = [root, ...flank];
  // Each tooth goes up one flank and down its mirror image, which keeps the outline
  // counterclockwise. `toReversed` copies, as `sides` serves the next tooth too.
  return Array.from({ length: teeth }, (_, tooth) => (2 * Math.PI * tooth) / teeth).flatMap(
    (middle) =>
      [
        ...sides.map(([radius, angle]) => [radius, middle - angle] as const),
        ...sides.toReversed().map(([radius, angle]) => [radius, middle + angle] as const),
      ].map(([radius, angle]): [number, number] => [
        radius * Math.cos(angle),
        radius * Math.sin(angle),
      ]),
  );
}

/** Square millimetres of the wall, and of it those that no line covers. */
function layLines(
  lines: readonly Line[],
  has: Wall['has'],
  reach = 11,
): { area: number; missed: number } {
  const covered = new Set<string>();
  const cellAt = (x: number, y: number) => `${Math.floor(x / CELL)},${Math.floor(y / CELL)}`;
  for (const { from, to, width } of lines) {
    const [x, y] = [from[0]! - 128, from[1]! - 128];
    const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!];
    const length = Math.hypot(dx, dy);
    // Steps of half a cell in both directions hit every cell that lies well inside the line, at
    // any angle. The line counts as a rectangle, without rounded ends.
    for (let along = 0; along <= length; along += CELL / 2) {
      for (let across = -width / 2; across <= width / 2; across += CELL / 2) {
        covered.add(
          cellAt(x + (dx * along - dy * across) / length, y + (dy * along + dx * across) / length),
        );
      }
    }
  }
  let cells = 0;
  let missed = 0;
  // Asks at the middles of cells, and only up to `reach`: a region that extends further would be
  // counted too small.
  for (let x = -reach + CELL / 2; x < reach; x += CELL) {
    for (let y = -reach + CELL / 2; y < reach; y += CELL) {
      if (!has(x, y)) continue;
      cells += 1;
      if (!covered.has(cellAt(x, y))) missed += 1;
    }
  }
  return { area: cells * CELL ** 2, missed: missed * CELL ** 2 };
}
