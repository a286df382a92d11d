/*
 * Checks how entries are grouped into tasks, and that an abort still leaves a receipt for each
 * entry.
 */
import type { BatchEntry } from '@zorlen/types';
import { expect, test } from 'vitest';
import { batchTasks, runBatch } from './run-batch.ts';

const data = new Uint8Array();

test('keeps the appends to one file together and lets the rest stand alone', () => {
  const entries: BatchEntry[] = [
    { op: 'append', path: 'log', data },
    { op: 'delete', path: 'a' },
    { op: 'append', path: 'log', data },
    { op: 'append', path: 'other', data },
  ];
  // A task takes the place of its first entry: index 2 joins the task that index 0 opened for
  // `log`, and so stands before index 1.
  expect(batchTasks(entries)).toEqual([[0, 2], [1], [3]]);
});

test('starts nothing after an abort and answers its reason', async () => {
  const abort = new AbortController();
  const reason = new Error('enough');
  const started: number[] = [];
  // One path makes all ten a single task, so they run one after another whatever the limit.
  const appends = Array.from({ length: 10 }, () => ({ op: 'append', path: 'log', data }) as const);
  const receipts = await runBatch(
    appends,
    async () => {
      started.push(started.length);
      // The signal is looked at before an entry starts, so the third, already running, keeps its
      // applied receipt.
      if (started.length === 3) abort.abort(reason);
      return { outcome: 'applied' };
    },
    { signal: abort.signal },
  );
  expect(started).toHaveLength(3);
  expect(receipts).toEqual([
    ...Array.from({ length: 3 }, () => ({ outcome: 'applied' })),
    ...Array.from({ length: 7 }, () => ({ outcome: 'failed', error: reason })),
  ]);
});
