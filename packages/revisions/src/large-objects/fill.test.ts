/*
 * Drives a large object fill against a fake port whose downloads finish only when a test calls
 * `arrive`, so that requests, writes and progress can be checked step by step. `openFill` records
 * what the fill does in shared arrays: an entry in `requests` per fetch, and a path in `files` per
 * successful write. Writes go through a queue and finish later, so the tests poll for them.
 */
import { onAbort } from '@zorlen/core';
import { expect, onTestFinished, test } from 'vitest';
import type { FetchLargeObjectsOptions } from '../contract/port.ts';
import type { LfsPointer } from '../contract/tree.ts';
import { createLargeObjectFill } from './fill.ts';

const placeholder = (oid: string, size = 10) => ({
  object: { oid, size },
  content: Buffer.from(oid),
});

/** A fill whose objects arrive when the test says so. */
function openFill(unwritable = new Set<string>()) {
  const requests: { readonly oids: string[]; readonly isOver: () => boolean }[] = [];
  // An object can be asked for twice, by the run and by `hurry`, so each oid keeps a list of
  // resolvers and `arrive` releases them together.
  const waiting = new Map<string, (() => void)[]>();
  const files: string[] = [];
  const fill = createLargeObjectFill({
    port: {
      async fetchLargeObjectsByOid(
        objects: readonly LfsPointer[],
        { signal, onLargeObject }: FetchLargeObjectsOptions = {},
      ) {
        let isOver = false;
        requests.push({ oids: objects.map(({ oid }) => oid), isOver: () => isOver });
        const all = objects.map(({ oid }) => {
          const { promise, resolve, reject } = Promise.withResolvers<void>();
          // An abort rejects every object still open, which ends the request and sets `isOver`.
          onAbort(signal, reject);
          waiting.getOrInsertComputed(oid, () => []).push(resolve);
          return promise.then(() => onLargeObject?.(oid));
        });
        await Promise.all(all).finally(() => (isOver = true));
      },
    },
    withFence: (operation) => operation(),
    async put(path) {
      if (unwritable.has(path)) throw new Error(`${path} can't be written.`);
      files.push(path);
      return true;
    },
    filled: async () => undefined,
    changed: () => undefined,
    retryMilliseconds: [1_000_000],
  });
  onTestFinished(() => fill.close());
  const arrive = (...oids: readonly string[]) => {
    for (const oid of oids) waiting.get(oid)?.forEach((resolve) => resolve());
  };
  return { fill, requests, files, arrive };
}

test('the file that somebody waits for is asked for beside all others, and is there before them', async () => {
  const { fill, requests, files, arrive } = openFill();
  const found = new Map([
    ['huge', placeholder('1', 1000)],
    ['model', placeholder('2', 500)],
    ['small', placeholder('3')],
  ]);
  fill.expect(found);
  // Sorted by size: 10, 500, then 1000 bytes.
  expect(requests[0]?.oids).toEqual(['3', '2', '1']);
  // A path without a placeholder is passed over, and the second call adds no request because
  // object 2 is already marked as hurried.
  fill.hurry(['model', 'unknown']);
  fill.hurry(['model']);
  expect(requests.slice(1).map(({ oids }) => oids)).toEqual([['2']]);
  arrive('2');
  await expect.poll(() => files).toEqual(['model']);
  // The total still counts the finished object: 1000 + 500 + 10 = 1510.
  expect(fill.progress).toEqual({
    state: 'filling',
    files: 2,
    totalBytes: 1510,
    arrivedBytes: 500,
  });
  arrive('1', '3');
  await expect.poll(() => fill.progress).toBeUndefined();
  // Carries the very same content buffers, which the fill remembers as replaced, so nothing
  // becomes pending again.
  fill.expect(found); // by a look that began before
  expect(fill.progress).toBeUndefined();
});

test('what was under way for a branch that the person has left is given up', async () => {
  const { fill, requests, files, arrive } = openFill();
  fill.expect(new Map([['a', placeholder('1')]]));
  // Object 1 is no longer needed, so its run is aborted. The request for object 2 starts only once
  // that run has settled, hence the poll.
  fill.expect(new Map([['a', placeholder('2')]]));
  await expect.poll(() => requests.map(({ oids }) => oids)).toEqual([['1'], ['2']]);
  expect(requests[0]?.isOver()).toBe(true);
  arrive('2');
  await expect.poll(() => fill.progress).toBeUndefined();
  expect(files).toEqual(['a']);
});

test('a file that can’t be written keeps no other from its bytes, and is tried again when asked to', async () => {
  const unwritable = new Set(['a']);
  const { fill, files, arrive } = openFill(unwritable);
  // Both paths share one object, so a single arrival makes both ready.
  fill.expect(
    new Map([
      ['a', placeholder('1')],
      ['b', placeholder('1')],
    ]),
  );
  arrive('1');
  await expect
    .poll(() => fill.progress)
    .toMatchObject({ state: 'failed', files: 1, error: "a can't be written." });
  unwritable.clear();
  // Object 1 still counts as arrived, so this run fetches an empty list and its last flush writes
  // `a`.
  fill.retry();
  await expect.poll(() => fill.progress).toBeUndefined();
  expect(files).toEqual(['b', 'a']);
});
