/*
 * Checks the timing of bridge calls with a fake clock and a captured `console.warn`. The helper
 * starts a call, moves the clock, and only then settles it, so durations are exact. The slow-call
 * records belong to the module and outlive each test: the first test needs them empty at its
 * start, and the last one counts on older ones being pushed out.
 */
import { CodedError } from '@zorlen/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileSystemBridgeActivity, type FileSystemBridgeActivity } from './activity.ts';
import { slowFileSystemBridgeCalls, timeFileSystemBridgeCall } from './slow-calls.ts';

const lines: string[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation((line: string) => void lines.push(line));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Empties the array in place, since the spy keeps pushing to this same one.
  lines.length = 0;
});

/** Runs a call for so many milliseconds. */
async function call(method: string, duration: number, failure?: Error): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const timed = timeFileSystemBridgeCall('one', method, () => promise);
  timed.catch(() => undefined);
  // From 2000 on, the pending timer fires in here, before the call settles.
  await vi.advanceTimersByTimeAsync(duration);
  if (failure) reject(failure);
  else resolve();
  await timed;
}

test('a slow call is told while it is waited for and when it settles, and has one record', async () => {
  const settled = vi.fn<(activity: FileSystemBridgeActivity) => void>();
  const unsubscribe = fileSystemBridgeActivity.subscribe(settled);
  // One millisecond below the threshold: the activity is emitted, but no line is written.
  await call('stat', 1999);
  expect([lines, settled.mock.lastCall]).toMatchObject([[], [{ method: 'stat', duration: 1999 }]]);
  unsubscribe();

  await call('grep', 2500);
  const told = lines.map((line) => JSON.parse(line.replace('[filesystem-bridge] ', '')));
  const { callId, startedAt } = told[0];
  const record = { callId, connectionId: 'one', method: 'grep', startedAt };
  const resolved = { ...record, duration: 2500, outcome: 'resolved' };
  expect(told).toEqual([
    { ...record, duration: 2000, outcome: 'pending', phase: 'round-trip' },
    { ...resolved, phase: 'round-trip' },
  ]);
  // The settled record replaced the pending one under the same id. `phase` is added only to the
  // printed line.
  expect(slowFileSystemBridgeCalls()).toEqual([resolved]);
});

test('a failed call keeps its failure and has its code on record, and old records go', async () => {
  await expect(call('grep', 3000, new CodedError('EIO', 'no'))).rejects.toThrow('no');
  expect(slowFileSystemBridgeCalls().at(-1)).toMatchObject({
    outcome: 'rejected',
    errorCode: 'EIO',
  });
  await expect(call('grep', 3000, new Error('no'))).rejects.toThrow('no');
  expect(slowFileSystemBridgeCalls().at(-1)).not.toHaveProperty('errorCode');
  for (let count = 0; count < 60; count += 1) await call(`call ${count}`, 2000);
  const methods = slowFileSystemBridgeCalls().map(({ method }) => method);
  // Three records from before and these 60 make 63, so 13 are dropped: the three, and calls 0 to
  // 9.
  expect([methods.length, methods.at(-1)]).toEqual([50, 'call 59']);
});
