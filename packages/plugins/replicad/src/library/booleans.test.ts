import { createRandom } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import { createCrossing, createThread } from './fixtures/random-solids.ts';
import { findWrongResults } from './fixtures/wrong-results.ts';
import { loadReplicadLibrary } from './load-library.ts';

const library = await loadReplicadLibrary(
  await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} }),
);
const { makeBaseBox, makeCylinder, measureVolume } = library;

// OpenCascade by itself takes each of these pairs for solids that lie apart. `fixtures/try-booleans.ts` finds more.
test.for([
  ['thread', 2],
  ['thread', 19],
  ['crossing', 20],
  ['crossing', 23],
  ['crossing', 167],
  ['crossing', 257],
  ['crossing', 575],
] as const)('solids that cross are cut, joined and intersected (%s %i)', ([kind, seed]) => {
  const create = kind === 'thread' ? createThread : createCrossing;
  const pair = create(library, createRandom(seed));
  expect(findWrongResults(library, pair), pair.name).toEqual([]);
});

test('solids that only touch along a line stay as they are', () => {
  const box = () => makeBaseBox(20, 20, 10) as Shape3D;
  const rod = () => makeCylinder(3, 50, [-25, 0, 13], [1, 0, 0]);
  expect(measureVolume(box().cut(rod()))).toBeCloseTo(4000);
  expect(measureVolume(box().fuse(rod()))).toBeCloseTo(4000 + 450 * Math.PI);
  expect(measureVolume(box().intersect(rod()))).toBe(0);
});
