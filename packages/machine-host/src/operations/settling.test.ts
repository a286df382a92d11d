/*
 * Drives Settling with hand-made machines, each holding just the parts that a test touches. The
 * first test goes through settleAll, which starts visits and returns at once, so it has to give
 * them a turn to run. The second calls settle directly and swaps the snapshot that the directory
 * shows, because a stop is judged by that alone.
 */
import assert from 'node:assert/strict';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createKeyedQueue } from '@zorlen/core';
import { onTestFinished, test } from 'vitest';
import type { BoundMachine } from './bound-machine.ts';
import { createOperation } from './operation.ts';
import { Settling } from './settling.ts';

/**
 * The clock stands still here; the snapshots of the second test lie just before and just after
 * this moment.
 */
const now = () => '2026-01-01T00:00:00.000Z';
const planned = (operationId: string, kind: 'action' | 'stop') =>
  createOperation({
    version: 1,
    type: 'machine-operation-planned',
    machineId: 'mill',
    providerId: 'test',
    physicalMachineId: '1',
    operationId,
    kind,
    inputDigest: 'digest',
    intent: {},
    requestedBy: { kind: 'user', id: 'me' },
    plannedAt: now(),
  });

test('commands whose effect is awaited are looked at once for each report, however many there are', async () => {
  const operations = ['a', 'b', 'c'].map((operationId) => ({
    ...planned(operationId, 'action'),
    state: 'confirming' as const,
  }));
  const asked: string[] = [];
  const confirm = ({ operationId }: { readonly operationId: string }) => {
    asked.push(operationId);
    return { status: 'pending' };
  };
  const machine = {
    journal: { isUsable: true, unproven: new Set(operations) },
    connected: { session: { actions: { type: 'supported', confirm } } },
  } as unknown as BoundMachine;
  const settling = new Settling({
    machines: () => [machine],
    directory: { entry: () => undefined },
    queue: createKeyedQueue(),
    now,
    onError: assert.fail,
    isClosed: () => asked.length > 100, // else nothing would end what never comes to rest
  });
  onTestFinished(() => settling.close());
  // The first report starts a visit for each operation. The other two find those visits still open
  // and only set `again`, so both together cost one more round: six questions, not nine.
  for (let report = 0; report < 3; report += 1) settling.settleAll('none');
  await nextTurn();
  assert.deepEqual(asked, ['a', 'b', 'c', 'a', 'b', 'c']);
});

test('nobody is asked to look whether a machine that rests has heard a stop', async () => {
  const operation = { ...planned('stop', 'stop'), state: 'confirming' as const };
  const recorded: string[] = [];
  const record = async (_: unknown, { state }: { readonly state: string }) => recorded.push(state);
  const machine = { journal: { isUsable: true, record } } as unknown as BoundMachine;
  const snapshot = { connection: 'connected', state: { status: 'alarm' } };
  // The first snapshot is older than the stop and proves nothing, the second is newer but its run
  // is still live, and only the third is both newer and at rest. An alarm counts as rest.
  const snapshots = [
    { ...snapshot, observedAt: '2025-12-31T23:59:59.000Z' },
    { ...snapshot, observedAt: '2026-01-01T00:00:01.000Z', run: { state: 'running' } },
    { ...snapshot, observedAt: '2026-01-01T00:00:02.000Z', run: { state: 'cancelled' } },
  ];
  for (const shown of snapshots) {
    // Checked before each snapshot is tried, so the first two must have recorded nothing.
    assert.deepEqual(recorded, []);
    const settling = new Settling({
      machines: () => [machine],
      directory: { entry: () => ({ snapshot: shown }) as never },
      queue: createKeyedQueue(),
      now,
      onError: assert.fail,
      isClosed: () => false,
    });
    onTestFinished(() => settling.close());
    await settling.settle(machine, operation, false);
  }
  assert.deepEqual(recorded, ['accepted']);
});
