/*
 * Runs whole agents against a played model server that bills, and compares the billing rows in
 * their logs with the requests that the server received. Most setups go through one helper, which
 * signs in an account and lets a test replace the rules, the storage or the clock. A kill or a
 * change of account is played by opening a second agent on a copy of the first one's log, so the
 * log is all that the two share. The cases cover the order of the rows, the recovery of lost
 * calls, the refusals that hold back the next call, and an answer without its operation.
 */
import type { PlayedBilling } from '@zorlen/model-server';
import { expect, test } from 'vitest';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { hurriedClock } from './fixtures/hurried-clock.ts';
import { openAgent, type AgentFixture } from './fixtures/open-agent.ts';

/**
 * Asks for file "a" first and says "Done." once the last message is a tool's result, so each turn
 * with this rule takes two model calls.
 */
const reads = (request: { readonly messages: readonly { readonly role: string }[] }) =>
  request.messages.at(-1)!.role === 'tool'
    ? { text: 'Done.' }
    : { calls: [{ name: 'read_file', input: { targetFile: 'a' } }] };

/**
 * What is given in "more" comes last and so replaces the defaults, the rules and the account among
 * them.
 */
const openPaid = (billing: PlayedBilling = {}, more: Partial<AgentFixture> = {}) =>
  openAgent({
    rules: [reads],
    files: { a: 'Hello' },
    serverOptions: { billing },
    account: 'me',
    ...more,
  });

/**
 * Shortens each row that has an attempt id to a text like "prepared run:1:0". Rows without such an
 * id drop out.
 */
const billingRows = ({ rows }: Awaited<ReturnType<typeof openAgent>>) =>
  rows().flatMap((row) => {
    if (!('attemptId' in row)) return [];
    return `${row.type.replace('model.invocation-', '')} ${row.attemptId}`;
  });

test('each paid call is told before it is made, and settled before the next one', async () => {
  const agent = await openPaid();
  for (const runId of ['one', 'two']) {
    await agent.say(runId, 'Read.');
    expect(await agent.ended(runId)).toMatchObject({ state: 'completed' });
  }
  // An attempt id is the run, its attempt and the number of the call within that attempt, counted
  // from 0.
  const callsOf = (runId: string) => [`${runId}:1:0`, `${runId}:1:1`];
  const calls = [...callsOf('one'), ...callsOf('two')];
  // Four calls with three rows each would make twelve. The slice takes off "settled two:1:1",
  // since a call is settled when the next one is prepared, and none follows the last.
  expect(billingRows(agent)).toEqual(
    calls.flatMap((id) => [`prepared ${id}`, `bound ${id}`, `settled ${id}`]).slice(0, -1),
  );
  expect([...agent.server.charges.keys()]).toEqual(calls);
  const answer = (await agent.history()).at(-1)!;
  expect(answer.metadata?.qivInternal).toMatchObject({ attemptId: 'two:1:1' });
});

test('a call that a kill has cut off is settled once the chat is opened again, and not made twice', async () => {
  const stalls = { text: 'One two three', fault: { after: 3, type: 'stall' } } as const;
  const before = await openPaid({}, { rules: [() => stalls] });
  await before.say('run', 'Read.');
  // The row has to be in the log before the copy is taken. No "bound" row follows, as the stalled
  // answer never ends.
  await expect.poll(() => billingRows(before)).toEqual(['prepared run:1:0']);
  const storage = createMemoryLogStorage(before.storage.text);

  const after = await openPaid({}, { storage });
  expect(await after.send('resume', { runId: 'run' })).toMatchObject({ status: 'applied' });
  expect(await after.ended('run')).toMatchObject({ state: 'completed' });
  const rows = billingRows(after);
  // Resuming starts attempt 2, so the new call is "run:2:0" and the id of the lost one is not used
  // again.
  expect(rows.slice(0, 3)).toEqual(['prepared run:1:0', 'settled run:1:0', 'prepared run:2:0']);
  expect(after.server.requests).toHaveLength(2);
});

test.each([
  ['the gateway does not know', 'me', () => ({ state: 'unavailable' }), 'MODEL_ATTEMPT_PENDING'],
  ['another account has paid for', 'you', undefined, 'MODEL_ATTEMPT_OTHER_ACCOUNT'],
] as const)('a call that %s holds back the next one', async (_, account, receipt, code) => {
  const before = await openPaid({}, { rules: [() => ({ text: 'Yes.' })] });
  await before.say('run', 'Hello');
  await before.ended('run');
  const storage = createMemoryLogStorage(before.storage.text);

  // Drops the delay, so that the waits between two looks at the gateway take no real time.
  const clock = { setTimeout: (task: () => void) => setTimeout(task), clearTimeout };
  const after = await openPaid(receipt ? { receipt } : {}, {
    storage,
    account,
    clock: clock as never,
  });
  await after.say('next', 'And?');
  expect(await after.ended('next')).toMatchObject({ state: 'failed', detail: { code } });
  // The refusal comes before anything is sent, so the second agent's server has seen no request at
  // all.
  expect(after.server.requests).toEqual([]);
  expect(await after.send('resume', { runId: 'next' })).toMatchObject({ status: 'refused', code });
});

test.each([0, 3])('an agent waits for a paid call that was lost after %i events', async (after) => {
  // When the gateway names no deadline, settledInvocation looks five times at most, so a count of
  // 8 takes more than one round.
  const settledAt = 8; // no single look at it takes so long
  // The first rule shifts this answer off. After that it returns undefined, and the second rule
  // says "Done."
  const answers = [{ text: 'One two', fault: { after, type: 'cut' } } as const];
  const agent = await openPaid(
    {
      receipt: (attemptId, lookups) => {
        if (attemptId !== 'run:1:0') return undefined;
        return lookups < settledAt
          ? { state: 'unavailable' }
          : { state: 'not_found', voided: true };
      },
    },
    { rules: [() => answers.shift(), () => ({ text: 'Done.' })], clock: hurriedClock().clock },
  );
  await agent.say('run', 'Hello');
  expect(await agent.ended('run')).toMatchObject({ state: 'completed' });
  expect(billingRows(agent)).toContain('settled run:1:0');
  expect(agent.server.requests).toHaveLength(2);
});

test('an answer that no operation is named for is not taken', async () => {
  const agent = await openAgent({ rules: [reads], account: 'me' }); // the server knows nothing of accounts
  await agent.say('run', 'Read.');
  expect(await agent.ended('run')).toMatchObject({
    state: 'failed',
    detail: { code: 'MALFORMED_RESPONSE', message: expect.stringContaining('operation identity') },
  });
});
