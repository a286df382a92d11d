import { expect, test } from 'vitest';
import { type Part, fromFile, tessellate, toFile } from '../index.ts';
import { randomCut } from './fixtures/random-cuts.ts';

const FORMATS = ['step', 'brep', 'smb', 'usda'];

const cases = [
  ...Array.from({ length: 8 }, (_, seed) => ({ seed })),
  { seed: 1046 }, // the rim of a small ball passes through both of its poles
  // Drilled balls: files tell them by the rims of their holes, and each side of these could be the face.
  ...[2, 4, 19, 25, 61, 75, 1217].map((seed) => ({ seed, first: 'ball' as const })),
];
for (const { seed, first } of cases.map((one) => ({ first: undefined, ...one }))) {
  test(`${first ?? 'solid'} ${seed} with random cuts keeps its volume and stays whole in each exact format`, () => {
    const part = randomCut(seed, first);
    const found = FORMATS.map((format) => {
      const read = fromFile(toFile(part, `part.${format}`), `part.${format}`) as Part;
      const share = Number((read.volume / part.volume).toFixed(5));
      return { format, share, openEdges: tessellate(read)._openEdgeCount() };
    });
    expect(found).toEqual(FORMATS.map((format) => ({ format, share: 1, openEdges: 0 })));
  });
}
