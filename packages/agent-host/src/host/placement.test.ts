/*
 * Plays chats against an in-memory placement port and checks both sides: the requests that the
 * port gets, and the rows that the log tells. The tests open a chat with `openPlaced`, start a
 * run, and answer or cancel the played turn. Settling goes on after a run has ended, so much is
 * polled with `eventually`. `placement.requests` keeps the order of the calls, and an empty
 * `placement.held` means that no files are left behind, also after faults, a kill or a deleted
 * chat.
 */
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createEventLogAppender } from '../log/appender.ts';
import { EventLogError } from '../log/event-log-error.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { createMemoryPlacement } from '../testing/memory-placement.ts';
import { createPlayedEngine } from '../testing/played-engine.ts';
import { openChat } from './fixtures/open-chat.ts';

const durable = { status: 'applied', effect: 'durable' };
/**
 * The end of a run is written first and the settlement of its files after it, so a settled story
 * closes with this pair.
 */
const settled = ['completed', 'turn.finalized'];

/**
 * The options are spread last and win over the port made here. A test that brings its own
 * `placement` would therefore watch a port that the chat doesn't use.
 */
function openPlaced(options: Parameters<typeof openChat>[0] = {}) {
  const placement = createMemoryPlacement();
  return { placement, ...openChat({ placement, ...options }) };
}

test('places a turn, and saves its files once it has ended', async () => {
  const { placement, ...chat } = openPlaced();
  await chat.start('run-1', { checkoutId: 'branch-a' });
  const turn = await chat.turn(0);
  expect(turn.placement).toMatchObject({ checkoutId: 'branch-a', root: '/project' });
  expect(chat.rows()[1]).toMatchObject({ state: 'running', placement: { checkoutId: 'branch-a' } });
  // The dot makes this a path: the row has a placement, but not the root that the turn was given.
  expect(chat.rows()[1]).not.toHaveProperty('placement.root');
  placement.changeFiles(turn.key);
  // Waiting here keeps this row ahead of the end, so that the last two entries checked below are
  // the end and its settlement.
  await eventually(() => expect(chat.story()).toContain('turn.changed'));
  await turn.answer('Done.');
  // The next checks don't poll, so they rely on this call returning only after the settlement is
  // written.
  await chat.host.followRuns('chat', ['run-1'], new AbortController().signal);
  expect(chat.story().slice(-2)).toEqual(settled);
  expect(placement.requests).toEqual([
    'reconcile chat',
    'admit run-1:1',
    'complete run-1:1',
    'acknowledge run-1:1',
  ]);
  await eventually(() => expect(placement.held).toEqual([]));
});

test('tries again until the files can be saved, and settles them once', async () => {
  const { placement, ...chat } = openPlaced();
  const fault = { code: 'CUT_FAILED', message: 'A command still runs.' };
  // Three queued faults: the first three `complete` requests are refused, and the fourth reaches
  // the port.
  placement.answerNext('complete', fault, fault, fault);
  await chat.start('run-1');
  await (await chat.turn(0)).answer('Done.');
  await eventually(() => expect(placement.requests).toContain('complete run-1:1'));
  // Polled, because the reason is known only once a refusal has come back. Each try sends the same
  // command id, which a refusal must not use up: the last line of this test sends `c2` again and
  // it is applied.
  const refused = await eventually(async () => {
    const answer = await chat.start('run-2', {}, 'c2');
    expect(answer).toMatchObject({
      code: 'CHAT_RUN_LIVE',
      details: { state: 'settling', reason: fault.message },
    });
    return answer;
  });
  expect(refused.message).toBe(
    'Chat chat has a settling run; send the command again after it ends.',
  );
  await eventually(() => {
    // The waits between tries run on the chat's clock, so each poll moves it on by a second until
    // a try succeeds.
    chat.clock.increment(1000);
    expect(placement.held).toEqual([]);
  });
  expect(chat.story().filter((type) => type === 'turn.finalized')).toHaveLength(1);
  expect(await chat.start('run-2', {}, 'c2')).toMatchObject(durable);
});

test('a turn that cannot be placed ends with the reason, and needs no settling', async () => {
  const { placement, ...chat } = openPlaced();
  const message = 'There is no such checkout.';
  placement.answerNext('admit', {
    code: 'CHECKOUT_UNKNOWN',
    message,
    details: { revisionId: 'r1' },
  });
  // The start itself is applied and written. It is the run that fails afterwards, with the port's
  // code and message.
  expect(await chat.start('run-1')).toMatchObject(durable);
  expect(await chat.ended('run-1')).toMatchObject({
    state: 'failed',
    detail: { code: 'CHECKOUT_UNKNOWN', message },
  });
  await eventually(() =>
    expect(chat.rows().at(-1)).toMatchObject({
      type: 'turn.failed',
      reason: message,
      revisionId: 'r1',
    }),
  );
  expect(placement.requests).not.toContain('complete run-1:1');
});

test('settles what a lost answer of the port left behind', async () => {
  const { placement, ...chat } = openPlaced();
  // Unlike a coded refusal, a thrown error leaves open whether the port has leased anything.
  placement.answerNext('admit', new Error('No answer.'));
  await chat.start('run-1');
  expect(await chat.ended('run-1')).toMatchObject({ detail: { code: 'RUN_ABANDONED' } });
  // The log has to be closed first, so that the claim opens it anew and settles what is left.
  await eventually(() => expect(chat.openLogs()).toBe(0));
  await chat.host.claim('chat');
  // Nothing is leased, which the port tells when the attempt is settled.
  expect(chat.rows().at(-1)).toMatchObject({ type: 'turn.failed', code: 'RUN_ABANDONED' });
});

test('drops the files of an attempt that was cancelled before it ran', async () => {
  const { placement, ...chat } = openPlaced();
  const admitted = Promise.withResolvers<void>();
  const admit = placement.admit.bind(placement);
  // Holds the admission open until the cancel has been sent.
  placement.admit = async (request) => {
    await admitted.promise;
    return admit(request);
  };
  await chat.start('run-1');
  // Not awaited yet, since the port can't answer before the next line releases it.
  const cancelled = chat.send('cancel', { runId: 'run-1' });
  admitted.resolve();
  expect(await cancelled).toMatchObject(durable);
  await chat.host.followRuns('chat', ['run-1'], new AbortController().signal);
  expect(chat.story()).toEqual(['admitted', 'cancelled', 'turn.failed']);
  expect(chat.engine.turns).toEqual([]);
});

test('takes the files from an agent that does not stop', async () => {
  const engine = createPlayedEngine({ ignoresAborts: true });
  const { placement, ...chat } = openPlaced({ engine });
  await chat.start('run-1');
  const turn = await chat.turn(0);
  const cancelled = chat.send('cancel', { runId: 'run-1' });
  // The agent has to be told to stop before the clock moves, or the 30 seconds would pass before
  // the wait for it begins.
  await eventually(() => expect(turn.aborts).toEqual(['cancel']));
  chat.clock.increment(30_000);
  expect(await cancelled).toMatchObject(durable);
  expect(placement.requests).toContain('abandon run-1:1');
});

test('after a kill between an end and its settlement there is one settlement', async () => {
  const { placement, ...killed } = openPlaced();
  // The run can still end, but its settlement gets no answer, so the log stops at `completed`.
  placement.answerNext('complete', new Error('Killed.'));
  await killed.start('run-1');
  await (await killed.turn(0)).answer('Done.');
  await killed.ended('run-1');
  await eventually(() => expect(killed.openLogs()).toBe(0));
  expect(killed.story().at(-1)).toBe('completed');
  // The second host shares the log and the port with the first, and so finds an end without a
  // settlement.
  const chat = openChat({ placement, storage: killed.storage });
  await chat.host.claim('chat');
  await eventually(() => expect(placement.held).toEqual([]));
  // A second settlement would show here as two `turn.finalized` in a row.
  expect(chat.story().slice(-2)).toEqual(settled);
});

test.each(['completed', 'turn.finalized'])(
  'a chat that is deleted before its log tells "%s" leaves no files held',
  async (missing) => {
    const storage = createMemoryLogStorage();
    let isDeleted = false;
    const { placement, ...chat } = openPlaced({
      storage,
      async openEventLog() {
        if (isDeleted) throw new EventLogError('CHAT_PURGED', 'This chat was deleted.');
        const log = await createEventLogAppender(storage);
        return {
          ...log,
          async append(...rows) {
            // Once set, the flag stays set, so the append that holds the named row fails and so
            // does each later one. With `completed` the log lacks the end and the settlement, with
            // `turn.finalized` only the settlement.
            isDeleted ||= JSON.stringify(rows).includes(`"${missing}"`);
            if (isDeleted) throw new EventLogError('CHAT_PURGED', 'This chat was deleted.');
            return log.append(...rows);
          },
        };
      },
    });
    await chat.start('run-1');
    await (await chat.turn(0)).answer('Done.');
    await eventually(() => expect(placement.held).toEqual([]));
    // The port is still asked to complete and acknowledge, though the log can no longer tell of
    // it.
    expect(placement.requests.slice(-2)).toEqual(['complete run-1:1', 'acknowledge run-1:1']);
  },
);
