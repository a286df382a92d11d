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
    expect(printedVolume(lines) / (area * 0.2), name).within(0.85, 1.15);
    expect(missed / area, name).below(0.1);
  }
});

test('pins have a dot on each layer', async () => {
  const slender = [
    [0, 0.2],
    [0.2, 0],
    [0.6, 0.4],
    [0.4, 0.6],
  ] as const;
  const pins = [prism(slender, [0, HEIGHT]), cylinder(0.25, [0, HEIGHT], [5, 0])];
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
    const base = box([0, 5, 0], [5, 10, HEIGHT]);
    const { toolpath } = await slice([prism(corners, [0, HEIGHT]), base]);
    const lines = linesOf(toolpath).filter((line) => line.layer === 4 && isPrinted(line));
    assert.isNotEmpty(lines);
    assert.isTrue(lines.every(({ from, to }) => Math.abs(from[0]! - to[0]!) <= 5));
  },
);

test('small holes stay open', async () => {
  const { toolpath } = await slice([box([-5, -5, 0], [5, 5, 1]), inverted(cylinder(0.3, [0, 1]))]);
  const { area, missed } = layLines(
    linesOf(toolpath).filter((line) => line.layer === 2 && isPrinted(line)),
    (x, y) => Math.hypot(x, y) < 0.25,
  );
  expect(missed / area).above(0.95);
});

/** Square millimetres of the wall, and of it those that no line covers. */
function layLines(lines: readonly Line[], has: Wall['has']): { area: number; missed: number } {
  const covered = new Set<string>();
  const cellAt = (x: number, y: number) => `${Math.floor(x / CELL)},${Math.floor(y / CELL)}`;
  for (const { from, to, width } of lines) {
    const [x, y] = [from[0]! - 128, from[1]! - 128];
    const [dx, dy] = [to[0]! - from[0]!, to[1]! - from[1]!];
    const length = Math.hypot(dx, dy);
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
  for (let x = -11 + CELL / 2; x < 11; x += CELL) {
    for (let y = -11 + CELL / 2; y < 11; y += CELL) {
      if (!has(x, y)) continue;
      cells += 1;
      if (!covered.has(cellAt(x, y))) missed += 1;
    }
  }
  return { area: cells * CELL ** 2, missed: missed * CELL ** 2 };
}
