/*
 * Checks how the executions of an agent's turn are held, released and closed, using real lease and
 * mark files in a temporary folder. Each test writes one lease under the shared key and then
 * drives it through the executions object. What matters is the order of calls: closing waits for
 * held commands to be released, and nothing joins a closed turn.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { createTurnExecutions } from './executions.ts';
import { createLeases } from './leases.ts';
import { takeRunMark } from './run-marks.ts';

const key = { chatId: 'c', turnId: 't', runId: 'r', attempt: 1 };

/**
 * The lease names this session's own mark as its holder, without which `hold` would be refused.
 * The step hook does nothing.
 */
async function openLease() {
  const folder = temporaryFolder();
  const leases = createLeases(join(folder, 'leases'));
  const marks = await takeRunMark(join(folder, 'marks'));
  onTestFinished(() => marks.release());
  await leases.writeLease({ ...key, checkoutId: 'live', startedAt: 1, holder: marks.mark });
  const beginStep = async () => async () => undefined;
  const executions = createTurnExecutions(leases, marks, folder, beginStep);
  return { folder, leases, marks, executions };
}

test('a turn closes once its commands have let go, and starts none after that', async () => {
  const { executions } = await openLease();
  const one = { key, executionId: 'one' };
  expect(await executions.hold(one)).toEqual({ status: 'applied' });
  expect(await executions.hold(one)).toEqual({ status: 'replayed' });
  expect(await executions.close(key)).toBe('held');
  expect(await executions.release(one)).toEqual({ status: 'applied' });
  expect(await executions.leases()).toMatchObject([{ executionIds: [] }]);

  // Both calls start without waiting, the close first, so the hold has to lose although the lease
  // was still open when it was made.
  const [closed, late] = await Promise.all([executions.close(key), executions.hold(one)]);
  expect([closed, late]).toMatchObject(['closed', { code: 'REVISIONS_BUSY' }]);
  expect(await executions.release(one)).toEqual({ status: 'replayed' });
  // Noting a step after the close does not fail, but its path must not reach the lease.
  await executions.noteStep(key, ['late']);
  expect(await executions.leases()).not.toMatchObject([{ paths: ['late'] }]);
});

test('a file that the person renames right before the turn ends stays the agent’s', async () => {
  const { executions } = await openLease();
  await executions.noteStep(key, ['lid.scad']);
  // Neither move is awaited, so closing has to take in what is still under way. The second move
  // starts from the first one's target, and all three names must stay in the lease.
  void executions.noteMove('live', { from: 'lid.scad', to: 'cap.scad' });
  void executions.noteMove('live', { from: 'cap.scad', to: 'top.scad' });
  expect(await executions.close(key)).toBe('closed');
  const [lease] = await executions.leases();
  expect(lease!.paths).toEqual(['lid.scad', 'cap.scad', 'top.scad']);
});

test('refuses other attempts, runs of other hosts, and what it can’t read', async () => {
  const { executions, folder, leases, marks } = await openLease();
  // The lease is for attempt 1, so attempt 2 of the same run is unknown.
  const stale = { key: { ...key, attempt: 2 }, executionId: 'x' };
  expect(await executions.hold(stale)).toMatchObject({ code: 'TURN_UNKNOWN' });
  expect(await executions.hold({ key, executionId: '' })).toMatchObject({ code: 'TURN_UNKNOWN' });

  const other = await takeRunMark(join(folder, 'marks'));
  expect([marks.isAlone, other.isAlone]).toEqual([true, false]);
  // Overwrites the lease under the same key, now with a holder that is still alive.
  await leases.writeLease({ ...key, checkoutId: 'live', startedAt: 1, holder: other.mark });
  const mine = { key, executionId: 'x' };
  expect(await executions.hold(mine)).toMatchObject({
    message: 'Another session still owns this run.',
  });
  // Once the other mark is released, its lease no longer blocks, and the same request goes
  // through.
  await other.release();
  expect(await executions.hold(mine)).toEqual({ status: 'applied' });

  // One unreadable record is enough to refuse a hold on a lease that is itself intact. Closing
  // reports this as a status and does not throw.
  await writeFile(join(folder, 'leases/broken.json'), '{');
  expect(await executions.hold(mine)).toMatchObject({
    code: 'REVISIONS_UNAVAILABLE',
    message: 'The saved run record broken.json cannot be read safely.',
  });
  expect(await executions.close(key)).toBe('unavailable');
});
