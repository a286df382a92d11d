/*
 * Checks which scenes and models are let go, and in what order. Scenes are plain texts here, and
 * releasing one adds it to a list, so that a comparison of the list shows order, omissions and
 * double releases at once.
 */
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { loadReplicadLibrary } from '../library/load-library.ts';
import { createLiveTier } from './live-tier.ts';
import { canonicalParameters, createSceneTable } from './scene-table.ts';

test('a table keeps the scenes that were used last, and releases each other one once', () => {
  const released: string[] = [];
  const table = createSceneTable<string>(2, (scene) => released.push(scene));
  table.admit('code', { size: 1 }, 'one');
  table.admit('code', { size: 2 }, 'two');
  expect(table.lookup('code', { size: 1 })).toBe('one');
  expect(table.lookup('other code', { size: 1 })).toBeUndefined();
  // The table holds two. The lookup above made 'one' the last used, so 'two' has to go, although
  // it was admitted later.
  table.admit('code', { size: 3 }, 'three');
  expect([released, table.size]).toEqual([['two'], 2]);
  // Another scene under the same key: the old one is released, and the new one counts as used
  // last, after 'three'.
  table.admit('code', { size: 1 }, 'one again');
  expect(table.lookup('code', { size: 1 })).toBe('one again');
  table.dispose();
  expect([released, table.size]).toEqual([['two', 'one', 'three', 'one again'], 0]);
});

test('parameters are one key in any order, but with the sign of a zero', () => {
  // Keys are sorted at each depth, and undefined is written as u to differ from null.
  expect(canonicalParameters({ b: [0, null, undefined], a: { d: 'x', c: true } })).toBe(
    '{"a":{"c":true,"d":"x"},"b":[0,null,u]}',
  );
  expect(canonicalParameters(-0)).toBe('-0');
});

test('only the models that were built last keep what they can use again', async () => {
  const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} });
  const released: string[] = [];
  const tier = createLiveTier<string>({
    library: await loadReplicadLibrary(oc),
    releaseScene: (scene) => released.push(scene),
  });
  const paths = ['a', 'b', 'c', 'd'];
  for (const path of paths) tier.forEntry(path).scenes.admit('code', {}, path);
  // Asking for 'a' again makes the order b, c, d, a. With 'e' there are five for the default cap
  // of four, so 'b' goes.
  tier.forEntry('a');
  tier.forEntry('e');
  expect([released, tier.documents]).toEqual([['b'], 4]);
  expect(tier.forEntry('a').scenes.lookup('code', {})).toBe('a');
  tier.dispose();
  // The rest goes in order of last use; 'e' held no scene.
  expect([released, tier.documents]).toEqual([['b', 'c', 'd', 'a'], 0]);
});
