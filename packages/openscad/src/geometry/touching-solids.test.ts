/*
 * Checks the volume and area of combined random blocks against a count of unit cells. A step draws
 * three boxes and combines them in three ways, each written both as a model and as a test on
 * cells. Flat leftovers would add area but no volume, so the area shows them. Odd steps turn all
 * blocks alike, which changes neither number.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { renderModel } from '../fixtures/render-model.ts';

interface Box {
  readonly corner: readonly number[];
  readonly size: readonly number[];
}

const REACH = 7; // no box goes further

// Blocks on a grid often touch. How many cells and sides they have together can be counted.
test.for(trialSeeds(1, 2, 3))('blocks that touch leave no flat faces (seed %i)', async (seed) => {
  const random = createRandom(seed);
  const engine = new OpenScadEngine();
  const side = () => Array.from({ length: 3 }, () => random(4));
  for (let step = 0; step < 40; step += 1) {
    const boxes = Array.from({ length: 3 }, (): Box => ({
      corner: side(),
      size: side().map((length) => Math.max(1, length)),
    }));
    const [first, ...others] = boxes as [Box, Box, Box];
    const turn = step % 2 === 0 ? '' : 'rotate([12, 34, 56])'; // each by itself
    const [a, b, c] = boxes.map(
      ({ corner, size }) => `${turn} translate([${corner.join()}]) cube([${size.join()}]);`,
    );
    for (const [source, isPart] of [
      [`intersection() { ${a} ${b} }`, (cell) => isIn(first, cell) && isIn(others[0]!, cell)],
      [
        `intersection() { union() { ${b} ${c} } ${a} }`,
        (cell) => isIn(first, cell) && others.some((box) => isIn(box, cell)),
      ],
      [
        `difference() { ${a} ${b} ${c} }`,
        (cell) => isIn(first, cell) && !others.some((box) => isIn(box, cell)),
      ],
    ] as const satisfies readonly (readonly [string, (cell: readonly number[]) => boolean])[]) {
      const { volume, area } = await renderModel(source, {}, engine);
      const counted = countCells(isPart);
      // The source is compared with itself only so that a failure shows the model.
      expect([source, volume.toFixed(6), area.toFixed(6)]).toEqual([
        source,
        counted.volume.toFixed(6),
        counted.area.toFixed(6),
      ]);
    }
  }
});

function isIn({ corner, size }: Box, cell: readonly number[]): boolean {
  // The upper end is left out: corner 2 and size 3 hold cells 2, 3 and 4, so boxes that touch
  // share none.
  return cell.every((at, axis) => at >= corner[axis]! && at < corner[axis]! + size[axis]!);
}

function countCells(isPart: (cell: readonly number[]) => boolean): {
  volume: number;
  area: number;
} {
  let [volume, area] = [0, 0];
  // Starts a cell early, since a side is found from the cell before it. A lone cell at 0, 0, 0
  // gives three sides itself and one from each of three neighbours at -1: an area of 6.
  for (let x = -1; x < REACH; x += 1) {
    for (let y = -1; y < REACH; y += 1) {
      for (let z = -1; z < REACH; z += 1) {
        const isHere = isPart([x, y, z]);
        const next = [
          [x + 1, y, z],
          [x, y + 1, z],
          [x, y, z + 1],
        ];
        if (isHere) volume += 1;
        area += next.filter((cell) => isPart(cell) !== isHere).length;
      }
    }
  }
  return { volume, area };
}
