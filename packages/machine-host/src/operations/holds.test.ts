/*
 * Tests Holds with machines whose release is slow or fails. The first test keeps a release open to
 * see which calls of endAll wait for it; the second lets a short lease run out while the release
 * is rejected.
 */
import assert from 'node:assert/strict';
import type { MachineOperationReceipt, MachineReceipt } from '@zorlen/runtime/machines';
import { test } from 'vitest';
import { Holds } from './holds.ts';

test('a stop waits for the holds of its own machine only', async () => {
  const holds = new Holds({
    now: () => '2026-01-01T00:00:00.000Z',
    onError: assert.fail,
    isQuiescing: () => false,
    whileStarting: (start) => start(),
  });
  const answer = Promise.withResolvers<MachineReceipt>();
  holds.add({
    holdId: 'jog',
    machineId: 'slow mill',
    actor: { kind: 'user', id: 'me' },
    lease: 60_000,
    page: new AbortController().signal,
    running: { extend: async () => undefined, release: () => answer.promise },
    settle: async () => ({}) as MachineOperationReceipt,
  });
  // Isn't awaited, since the answer comes later. By the time end returns its promise, the hold has
  // already moved among those that are ending.
  const ended = holds.end('jog');
  await holds.endAll('printer');
  let isOver = false;
  const all = holds.endAll('slow mill').then(() => (isOver = true));
  // Lets the promise callbacks that are due run first, so that isOver would be true by now if
  // endAll didn't wait.
  await new Promise(setImmediate);
  assert.equal(isOver, false);
  answer.resolve({ status: 'unknown', reason: 'late', observedAt: '2026-01-01T00:00:01.000Z' });
  await Promise.all([ended, all]);
});

test('a control that nobody renews is let go of, and a lost answer doesn’t keep it', async () => {
  const errors: Error[] = [];
  const holds = new Holds({
    now: () => '2026-01-01T00:00:00.000Z',
    onError: (error) => errors.push(error),
    isQuiescing: () => false,
    whileStarting: (start) => start(),
  });
  const actor = { kind: 'user', id: 'me' } as const;
  const settled = Promise.withResolvers<string>();
  holds.add({
    holdId: 'jog',
    machineId: 'mill',
    actor,
    lease: 20,
    page: new AbortController().signal,
    running: {
      extend: async () => undefined,
      release: () => Promise.reject(new Error('The line is dead.')),
    },
    async settle(reply) {
      settled.resolve(reply.status === 'unknown' ? reply.reason : reply.status);
      return {} as MachineOperationReceipt;
    },
  });
  // A stranger's renewal returns before the timer is set anew, so the 20 milliseconds run on.
  assert.equal(await holds.renew('jog', { kind: 'agent', id: 'me' }), 'ended'); // it isn't theirs
  assert.match(await settled.promise, /stops by itself within its bound/);
  // The one error is the rejected release; settle was still called, with an unknown reply.
  assert.equal(errors.length, 1);
  assert.equal(await holds.renew('jog', actor), 'ended');
});
