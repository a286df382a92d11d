/*
 * Drives `host.runs` through whole runs and checks what each operation returns, and when.
 * Admitting and asking return late, so their promises are kept while the test plays the turn or
 * answers the question, and awaited afterwards.
 */
import { expect, test } from 'vitest';
import { openChat, ownAgent, says } from './fixtures/open-chat.ts';

const run = (runId: string) => ({
  chatId: 'chat',
  runId,
  message: says(runId),
  trigger: 'submit',
  configuration: ownAgent,
});

test('a run is admitted, described and waited for', async () => {
  const { host, turn, rows } = openChat();
  const { runs } = host;
  expect(await runs.describeRun('chat')).toBeUndefined();
  expect(await runs.waitForAdmission('chat')).toBeUndefined();
  await expect(runs.resume('chat')).rejects.toMatchObject({ code: 'NO_RUN_ADMITTED' });

  // Awaiting this here would hang, because it returns only when the run gives up its slot, after
  // the answer below.
  const admitted = runs.admit(run('r'));
  expect(await runs.waitForAdmission('chat', 'r')).toMatchObject({ runId: 'r', turnId: 'r' });
  const played = await turn(0);
  expect(await runs.waitForAdmission('chat')).toMatchObject({ state: 'running' });
  expect(await runs.waitForAdmission('chat', 'other')).toBeUndefined();
  await expect(runs.admit(run('second'))).rejects.toMatchObject({ code: 'CHAT_RUN_LIVE' });
  await played.answer('Done.');
  expect(await admitted).toHaveLength(2);
  // Without a command id of its own, a start gets one made from the run's id.
  expect(rows()[0]).toMatchObject({ commandId: 'start:r' });
  expect(await runs.resume('chat')).toHaveLength(2); // there is nothing to go on with
  // Neither a run that is over nor one that was never seen makes a cancel fail.
  await runs.cancel({ runId: 'r' });
  await runs.cancel({ runId: 'unknown' });
});

test('a question waits for its answer, and a stopped run goes on', async () => {
  const { host, turn } = openChat();
  const { runs } = host;
  const admitted = runs.admit(run('r'));
  await (await turn(0)).commit();
  const question = { interruptId: 'i', kind: 'approval', prompt: 'Delete it?', payload: { a: 1 } };
  const answering = runs.interrupt({ runId: 'r', ...question });
  // A pause frees the slot too, so the admission returns while the question is still open.
  await admitted; // the run pauses
  expect(await runs.pendingInterrupts('r')).toEqual([{ runId: 'r', ...question }]);
  await runs.resolveInterrupt({ runId: 'r', interruptId: 'i', outcome: 'approved' });
  expect(await answering).toMatchObject({ interruptId: 'i', outcome: 'approved' });
  expect(await runs.pendingInterrupts('r')).toEqual([]);
  expect(await runs.pendingInterrupts('unknown')).toEqual([]);
  // This host has seen no run `x`, so it refuses without sending a command.
  const unknown = runs.resolveInterrupt({ runId: 'x', interruptId: 'i', outcome: 'denied' });
  await expect(unknown).rejects.toMatchObject({ code: 'INTERRUPT_NOT_PENDING' });

  const resumed = runs.resume('chat');
  await (await turn(1)).answer('Done.');
  expect(await resumed).toHaveLength(2);
});

test('a chat is taken over after a kill, and a closed host does nothing', async () => {
  const { host, turn, storage } = openChat();
  const admitted = host.runs.admit(run('r'));
  await turn(0);
  // The first host is still open here, and loses the chat to the second through the shared
  // storage.
  const restarted = openChat({ storage });
  expect(await restarted.host.runs.markAbandoned('chat')).toMatchObject({
    state: 'failed',
    failure: { code: 'RUN_ABANDONED' },
  });
  await restarted.host.close();
  await expect(restarted.host.runs.describeRun('chat')).rejects.toMatchObject({
    code: 'HOST_CLOSED',
  });
  await host.close();
  await expect(admitted).rejects.toThrow();
});
