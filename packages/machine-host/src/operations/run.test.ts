/*
 * Checks with a fake journal that a stop arriving while a command is being admitted keeps it from
 * being sent, and that a stop of another machine doesn't.
 */
import assert from 'node:assert/strict';
import { createKeyedQueue } from '@zorlen/core';
import { test, vi } from 'vitest';
import { OperationRunner } from './run.ts';

test('a stop overtakes a command that still waits, which is then not sent', async () => {
  const record = vi.fn(async () => undefined);
  const journal = {
    isUsable: true,
    // No id is ever known, so each run counts as new.
    get: () => undefined,
    begin: async (planned: object) => ({ planned }),
    record,
  };
  const runner = new OperationRunner({
    machine: () => ({ journal, record: { providerId: 'p', physicalId: 'x' } }) as never,
    queue: createKeyedQueue(),
    now: () => new Date().toISOString(),
    // A swallowed error would otherwise go unnoticed, as the runner only reports it.
    onError: (error) => assert.fail(error),
  });
  const send = vi.fn(
    async () => ({ status: 'accepted', observedAt: '2026-01-01T00:00:00Z' }) as const,
  );
  const run = (operationId: string, beforeSending: () => void) =>
    runner.run({
      operationId,
      machineId: 'mill',
      kind: 'action',
      intent: {},
      requestedBy: { kind: 'user', id: 'somebody' },
      caller: {
        signal: new AbortController().signal,
        admission: { assertCurrent: () => undefined },
      } as never,
      admit() {
        // Runs after the runner has noted the stop count and before it compares, so the count goes
        // from 0 to 1 in between.
        beforeSending();
        return { onAccepted: 'accepted', send };
      },
    });
  const late = await run('late', () => runner.stopping('mill'));
  assert(late.status === 'rejected');
  assert.match(late.message, /was stopped before/);
  assert.equal(send.mock.calls.length, 0);
  // The command that was called off still gets its result journaled.
  assert.deepEqual(record.mock.calls.length, 1);
  await run('next', () => runner.stopping('another'));
  assert.equal(send.mock.calls.length, 1);
});
