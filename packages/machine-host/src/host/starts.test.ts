/*
 * Holds one start open past its deadline and checks that two overlapping quiesce calls are counted
 * and given back apart.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { MachineHostStartInFlightError, Starts } from './starts.ts';

test('quitting gives up on a start that takes too long, and can be taken back once', async () => {
  const starts = new Starts();
  const started = Promise.withResolvers<void>();
  const start = starts.while(() => started.promise);
  const failure = await starts.quiesce(10).catch((error: unknown) => error);
  assert(failure instanceof MachineHostStartInFlightError);
  assert.equal(starts.isQuiescing, true);
  const other = starts.quiesce();
  failure.resume();
  // Does nothing, since a resume counts down just once: the count stays at 1 and doesn't fall to
  // 0.
  failure.resume();
  assert.equal(starts.isQuiescing, true); // the other one still counts
  started.resolve();
  await start;
  (await other)();
  assert.equal(starts.isQuiescing, false);
});
