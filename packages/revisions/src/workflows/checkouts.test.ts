/*
 * Plays sequences of events through the registry's decisions and checks what it tells, which steps
 * it starts and what state remains. No step really runs: `play` hands each decision's state on to
 * the next event, and the tests pass in the `done` and `failed` events themselves. An event placed
 * between the start of a step and its end therefore shows what the registry does while it is busy.
 */
import { expect, test } from 'vitest';
import {
  decideRegistry,
  openRegistry,
  type CheckoutOperation,
  type RegistryEvent,
} from './checkouts.ts';
import type { CheckoutRecord } from './facts.ts';

/**
 * The id decides the kind: `live` alone is not a linked folder, so an add for its branch would
 * still run the step.
 */
const checkout = (id: string, branch: string, ...leaseRunIds: string[]): CheckoutRecord => ({
  id,
  branch,
  projectId: 'p',
  root: `/${id}`,
  kind: id === 'live' ? 'live' : 'linked',
  leaseRunIds,
  leaseChatIds: [],
});
const done = (step: string, output?: object) => ({ type: 'done', step, output }) as RegistryEvent;
const ask = (operation: CheckoutOperation): RegistryEvent => ({ type: 'operation', operation });
const ended = (runId: string): RegistryEvent => ({
  type: 'turnEnded',
  key: { chatId: 'c', turnId: 't', runId, attempt: 1 },
});
const lease = (runId: string): RegistryEvent => ({
  type: 'leaseWritten',
  key: { chatId: 'c', turnId: 't', runId, attempt: 1 },
  checkoutId: 'live',
});

function play(checkouts: readonly CheckoutRecord[], ...events: readonly RegistryEvent[]) {
  let decision = openRegistry();
  const told: string[] = [];
  for (const event of [done('readRegistry', { checkouts }), ...events]) {
    decision = decideRegistry(decision.state, event);
    for (const effect of decision.effects) {
      if (effect.type === 'run') told.push(`run ${effect.step}`);
      else if (effect.fact.type === 'checkoutFailed') told.push(effect.fact.reason);
      else told.push(effect.fact.type);
    }
  }
  // The first fact is the `registryChanged` that follows the opening read, the same in each play,
  // so it is left out.
  return { told: told.slice(1), state: decision.state };
}

const live = checkout('live', 'main');
const side = checkout('side', 'side');

test('a branch gets one folder, however often it is asked for', () => {
  const add = ask({ kind: 'add', branch: 'side', requestId: 'a' });
  // The second add waits behind the first and then finds the folder that it made, so one step
  // serves both askers.
  const { told, state } = play([live], add, add, done('addCheckout', { checkout: side }));
  expect(told).toEqual(['run addCheckout', 'registryChanged', 'checkoutAdded', 'checkoutAdded']);
  expect(state.checkouts).toEqual([live, side]);
});

test('a folder stays while an agent works in it', () => {
  const remove = ask({ kind: 'remove', id: 'side' });
  expect(play([live, checkout('side', 'side', 'r')], remove).told).toEqual([
    'An agent is working in side.',
  ]);
  const { told, state } = play([live, side], remove, done('removeCheckout'));
  expect(told).toEqual(['run removeCheckout', 'registryChanged', 'checkoutRemoved']);
  expect(state.checkouts).toEqual([live]);
});

test('leases land before they are retired, and a turn that ended at once leaves none', () => {
  expect(play([live], lease('r'), ended('r'), done('retireLease'))).toMatchObject({
    told: ['registryChanged', 'run retireLease', 'registryChanged'],
    state: { checkouts: [live] },
  });
  expect(play([live], ended('unknown')).told).toEqual([]);
  const busy = ask({ kind: 'add', branch: 'side' });
  // The lease and the end, both of attempt 1, arrive while the folder is being added. They cancel
  // each other once it is done, hence one `registryChanged` and no `retireLease`.
  const meanwhile = play(
    [live],
    busy,
    lease('r'),
    ended('r'),
    done('addCheckout', { checkout: side }),
  );
  expect(meanwhile.told).toEqual(['run addCheckout', 'registryChanged', 'checkoutAdded']);
});

test('a failure answers its asker, and what comes next goes on', () => {
  const { told, state } = play(
    [checkout('live', 'main', 'r')],
    ended('r'),
    ask({ kind: 'add', branch: 'side' }),
    { type: 'failed', step: 'retireLease', reason: 'EIO' },
    { type: 'failed', step: 'addCheckout', reason: 'no room' },
  );
  // `EIO` does not keep the run: its lease is freed all the same, and the waiting add starts.
  expect(told).toEqual(['run retireLease', 'EIO', 'registryChanged', 'run addCheckout', 'no room']);
  expect(state).toMatchObject({ operations: [], running: undefined, checkouts: [live] });
});
