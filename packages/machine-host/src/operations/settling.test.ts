import assert from 'node:assert/strict';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createKeyedQueue } from '@zorlen/core';
import { onTestFinished, test } from 'vitest';
import type { BoundMachine } from './bound-machine.ts';
import { createOperation } from './operation.ts';
import { Settling } from './settling.ts';

test('commands whose effect is awaited are looked at once for each report, however many there are', async () => {
  const now = () => '2026-01-01T00:00:00.000Z';
  const operations = ['a', 'b', 'c'].map((operationId) => ({
    ...createOperation({
      version: 1,
      type: 'machine-operation-planned',
      machineId: 'mill',
      providerId: 'test',
      physicalMachineId: '1',
      operationId,
      kind: 'action',
      inputDigest: 'digest',
      intent: {},
      requestedBy: { kind: 'user', id: 'me' },
      plannedAt: now(),
    }),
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
    queue: createKeyedQueue(),
    now,
    onError: assert.fail,
    isClosed: () => asked.length > 100, // else nothing would end what never comes to rest
  });
  onTestFinished(() => settling.close());
  for (let report = 0; report < 3; report += 1) settling.settleAll('none');
  await nextTurn();
  assert.deepEqual(asked, ['a', 'b', 'c', 'a', 'b', 'c']);
});
