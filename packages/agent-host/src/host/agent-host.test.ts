/*
 * Drives the agent host through commands and a played engine, and judges it by its answers, the
 * rows in the log and the turns the engine was given. A turn is fetched by its position, counted
 * from zero per engine, and is then moved by hand with calls such as commit, answer, interrupt and
 * report. A killed host is imitated by opening a second chat over the storage of one that was not
 * closed, sometimes after cutting rows off the stored text. Reports are not awaited, so the tests
 * wait with eventually or ended before they look at the rows that follow from them.
 */
import { untilAborted } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createPlayedEngine } from '../testing/played-engine.ts';
import { openChat, outsideAgent, ownAgent, says } from './fixtures/open-chat.ts';

/**
 * These shapes go into toMatchObject, which ignores further fields of an answer such as generation
 * or message. A replay keeps the effect 'durable': the sender learns that the command counts,
 * though nothing was done this time.
 */
const durable = { status: 'applied', effect: 'durable' };
const replayed = { status: 'replayed', effect: 'durable' };
const refused = (code: string) => ({ status: 'refused', effect: 'not-applied', code });

test('answers a start once it is durable, and the run completes', async () => {
  const chat = openChat();
  expect(await chat.start('run-1')).toMatchObject({ ...durable, generation: 1 });
  // The row is there as soon as the start is answered. An answer that ran ahead of the log would
  // fail here.
  expect(chat.story()[0]).toBe('admitted');
  await (await chat.turn(0)).answer('Done.');
  expect(await chat.ended('run-1')).toMatchObject({ state: 'completed', attempt: 1 });
  expect(chat.story()).toEqual([
    'admitted',
    'running',
    'turn.history-projection-committed',
    'message.appended',
    'completed',
  ]);
  await chat.host.close();
  expect(chat.openLogs()).toBe(0);
});

test('a command takes effect once, however often and wherever it is sent', async () => {
  const chat = openChat();
  // Both sends bear the command ID 'c1' and neither waits for the other. Promise.all keeps their
  // order, so the first is the one applied and the second the one replayed.
  const twice = await Promise.all([1, 2].map(() => chat.start('run-1', {}, 'c1')));
  expect(twice).toMatchObject([durable, replayed]);
  await (await chat.turn(0)).answer('Done.');
  await chat.ended('run-1');
  expect(await chat.start('run-1', {}, 'c1')).toMatchObject(replayed);
  // Without 'c1' this is another command for a run ID that is in use, so it is refused and not
  // replayed.
  expect(await chat.start('run-1')).toMatchObject({
    ...refused('RUN_ID_TAKEN'),
    details: { runId: 'run-1' },
  });
  await chat.host.close();
  // A new host knows nothing but the storage, so this replay has to be recognised from the logged
  // rows.
  const restarted = openChat({ storage: chat.storage });
  expect(await restarted.start('run-1', {}, 'c1')).toMatchObject(replayed);
  expect(chat.engine.turns).toHaveLength(1);
});

test('tells what is wrong with a command', async () => {
  const chat = openChat();
  for (const [payload, complaint] of [
    [7, '(root)'],
    [{ chatId: 'chat' }, 'runId'],
    [{ chatId: 'chat', runId: 'r', message: 'hello' }, 'message'],
  ] as const) {
    // Goes to the host directly, with payloads that aren't well formed. The host reads chatId off
    // the payload before it is judged; for 7 that gives undefined and doesn't throw, so the sender
    // still gets an answer.
    const answer = await chat.host.command({ type: 'start', commandId: 'c', payload });
    expect(answer).toMatchObject(refused('COMMAND_UNREADABLE'));
    expect(answer.message).toContain(complaint);
  }
  expect(await chat.start('r', { trigger: 'retry' })).toMatchObject({
    message: expect.stringContaining('retainedMessageIds'),
  });
  expect(await chat.send('steer', { runId: 'r', message: 'go' })).toMatchObject(
    refused('RUN_NOT_LIVE'),
  );
  expect(await chat.send('cancel', { runId: 'r' })).toMatchObject(refused('NO_RUN_ADMITTED'));
  expect(chat.storage.text).toBe('');
});

test('words to a running agent count once they are in the chat', async () => {
  const chat = openChat();
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  expect(await chat.start('run-2')).toMatchObject(refused('CHAT_RUN_LIVE'));
  expect(await chat.send('steer', { runId: 'run-1', message: 'Thicker.' }, 's1')).toMatchObject(
    durable,
  );
  // The steer's message ID is made from its command ID, here 's1' to 'steer:s1', which ties the
  // words in the chat to the command that brought them.
  expect(chat.rows().at(-1)).toMatchObject({ message: { id: 'steer:s1' }, commandId: 's1' });

  const deaf = openChat({ engine: createPlayedEngine({ ignoresSteers: true }) });
  await deaf.start('run-1');
  const busy = await deaf.turn(0);
  // Not awaited, since the answer stays open until the agent takes the words or ends. Awaiting it
  // here would keep the next steps from running.
  const late = deaf.send('steer', { runId: 'run-1', message: 'Thinner.' });
  // The words must have reached the agent before it ends, or the refusal would come from a run
  // that is no longer live.
  await eventually(() => expect(busy.steers).toHaveLength(1));
  busy.report({ type: 'agentEnded', outcome: 'completed' });
  expect(await late).toMatchObject(refused('STEER_NOT_DELIVERED'));
});

test('a run that was stopped can go on, and one that has completed cannot', async () => {
  const chat = openChat();
  await chat.start('run-1');
  await (await chat.turn(0)).commit();
  expect(await chat.send('cancel', { runId: 'run-1' })).toMatchObject(durable);
  expect(await chat.ended('run-1')).toMatchObject({
    state: 'cancelled',
    detail: { code: 'USER_STOPPED' },
  });
  // A second cancel is no error: it is applied without effect and tells the state the run already
  // has.
  expect(await chat.send('cancel', { runId: 'run-1' })).toMatchObject({
    status: 'applied',
    effect: 'not-applied',
    details: { state: 'cancelled' },
  });

  expect(await chat.send('resume', { runId: 'run-1' })).toMatchObject(durable);
  // Turns count from zero and attempts from one, so turn 1 is attempt 2.
  const resumed = await chat.turn(1);
  expect(resumed).toMatchObject({ mode: 'continue', key: { attempt: 2 }, configuration: ownAgent });
  await resumed.answer('Done.');
  expect(await chat.ended('run-1')).toMatchObject({ state: 'completed', attempt: 2 });
  // A completed run and one that was never admitted get the same refusal.
  for (const runId of ['run-1', 'run-9']) {
    expect(await chat.send('resume', { runId })).toMatchObject(refused('RESUME_UNAVAILABLE'));
  }
});

test('a run goes on with the model that was mended to resume it', async () => {
  const chat = openChat();
  await chat.start('run-1');
  const mended = { ...ownAgent.model, contextWindow: 100_000 };
  // Three attempts: the first starts with the own agent's model, the second is resumed with the
  // mended one, the third is resumed without a model. The third still has to get the mended one,
  // so the host must take it from what the second resume recorded and not from the admission.
  for (const [attempt, model] of [undefined, mended, undefined].entries()) {
    const brought = model && { configuration: { model } };
    if (attempt > 0) await chat.send('resume', { runId: 'run-1', ...brought });
    const { configuration, report } = await chat.turn(attempt);
    expect(configuration).toEqual({ model: attempt === 0 ? ownAgent.model : mended });
    report({ type: 'agentEnded', outcome: 'failed', failure: { message: 'No.' } });
    // A resume sent before the failure is logged would meet a run that is still live. Counting the
    // rows, attempt + 1 of them, keeps an earlier failure from passing for this one.
    await eventually(() =>
      expect(chat.story().filter((row) => row === 'failed')).toHaveLength(attempt + 1),
    );
  }
});

test('after a kill the chat says what was lost, and goes on', async () => {
  const killed = openChat();
  await killed.start('run-1');
  await killed.turn(0);
  // The run is left before its turn has committed anything, so the log holds no words of the
  // person yet.
  await eventually(() => expect(killed.story()).toEqual(['admitted', 'running']));

  // The first host is not closed and writes no end for its run, which leaves the log as a kill
  // would.
  const chat = openChat({ storage: killed.storage });
  expect(await chat.host.claim('chat')).toEqual({ takeover: true });
  expect(await chat.ended('run-1')).toMatchObject({
    state: 'failed',
    detail: { code: 'RUN_ABANDONED' },
    executed: true,
  });
  // The person's words had not joined the history.
  expect(chat.rows().at(-2)).toMatchObject({ message: { id: 'm-run-1', role: 'user' } });
  // The chat is held here by now and its lost run is settled, so a second claim takes nothing
  // over.
  expect(await chat.host.claim('chat')).toEqual({ takeover: false });

  await chat.send('resume', { runId: 'run-1' });
  const resumed = await chat.turn(0);
  expect(resumed.message).toEqual(says('m-run-1'));
  await resumed.commit();
  // The takeover has already put the words into the chat, and the resumed turn is given them again
  // as its message. They must still stand in the history once.
  expect(await resumed.chat.history()).toEqual([says('m-run-1')]);
});

test('a run whose payer wasn’t known at first is resumed once that is, and keeps them', async () => {
  // What admit returns, in the order it is asked. The start gets no payer and the first resume
  // gets 'funded'. The second resume finds that recorded and doesn't ask, so 'unfunded' is there
  // to show up in the modes if the host did ask again.
  const answers = [undefined, 'funded', 'unfunded'] as const;
  let asked = 0;
  const engine = {
    ...createPlayedEngine(),
    async admit() {
      const billingMode = answers[asked++];
      return billingMode ? { billingMode } : {};
    },
  };
  const chat = openChat({ engine });
  const modes = [];
  for (const turn of [0, 1, 2]) {
    if (turn === 0) await chat.start('run-1');
    else await chat.send('resume', { runId: 'run-1' });
    const { billingMode, report } = await chat.turn(turn);
    modes.push(billingMode);
    report({ type: 'agentEnded', outcome: 'failed', failure: { message: 'No network.' } });
    await eventually(() =>
      expect(chat.story().filter((row) => row === 'failed')).toHaveLength(turn + 1),
    );
  }
  expect(modes).toEqual([undefined, 'funded', 'funded']);
});

test('a run that had answered when it was killed has nothing left to do', async () => {
  const killed = openChat();
  await killed.start('run-1');
  const turn = await killed.turn(0);
  await turn.answer('Done.');
  await killed.ended('run-1');
  // The text ends with a newline, so split leaves an empty last piece. Dropping two pieces removes
  // that one and the 'completed' row, as if the host had died between the answer and the end of
  // the run.
  killed.storage.text = killed.storage.text.split('\n').slice(0, -2).join('\n');

  const chat = openChat({ storage: killed.storage });
  await chat.host.claim('chat');
  expect(await chat.send('resume', { runId: 'run-1' })).toMatchObject(durable);
  // The claim logs 'failed' for the run that was cut off. The resume then logs 'running' and, as
  // the answer is already in the history, 'completed' without giving the engine a turn.
  await eventually(() =>
    expect(chat.story().slice(-3)).toEqual(['failed', 'running', 'completed']),
  );
  expect(chat.engine.turns).toEqual([]);
});

test('takes back a part of the history before a turn, also after a kill', async () => {
  const chat = openChat();
  for (const runId of ['run-1', 'run-2']) {
    await chat.start(runId);
    await (await chat.turn(runId === 'run-1' ? 0 : 1)).answer('Done.');
    await chat.ended(runId);
  }
  // The history holds a question and an answer from each of two runs. Keeping the first two
  // messages takes back those of run-2 before the new words are added.
  await chat.start('run-3', {
    trigger: 'edit',
    retainedMessageIds: ['m-run-1', 'answer of run-1:1'],
  });
  const turn = await chat.turn(2);
  await turn.commit();
  const history = await turn.chat.history();
  expect(history.map(({ id }) => id)).toEqual(['m-run-1', 'answer of run-1:1', 'm-run-3']);

  // As if the host had ended right after the admission.
  const admitted = chat.rows().findIndex((row) => row.runId === 'run-3');
  // Keeps the rows up to and including the admission: with it at index 9, slice(0, 10) keeps ten
  // lines. The newline lost by join is put back so that the last row is a whole line.
  chat.storage.text = `${chat.storage.text
    .split('\n')
    .slice(0, admitted + 1)
    .join('\n')}\n`;
  const restarted = openChat({ storage: chat.storage });
  await restarted.host.claim('chat');
  // Opening the chat makes up for what the turn had not done. The rewind comes before the new
  // words, so these follow the retained messages, and the run is failed last.
  expect(restarted.story().slice(admitted)).toEqual([
    'admitted',
    'history.rewound',
    'message.appended',
    'failed',
  ]);
});

test('the own agent stops for the person, and goes on with their answer', async () => {
  const chat = openChat();
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  const question = { kind: 'approval', prompt: 'May I?', payload: { approvalKey: 'k' } };
  // The turn's interrupt goes through the host as a command of its own, hence the usual command
  // answer. The own agent is then aborted: it doesn't wait in memory for the person, but is
  // started anew by a resume.
  expect(await turn.interrupt({ interruptId: 'i1', ...question })).toMatchObject(durable);
  expect(turn.aborts).toEqual(['interrupt']);
  expect(chat.rows().slice(-2)).toMatchObject([
    { phase: 'requested', payload: { prompt: 'May I?', context: { approvalKey: 'k' } } },
    { state: 'paused' },
  ]);

  // A paused run still holds the chat, so another can't start beside it.
  expect(await chat.start('run-2')).toMatchObject(refused('CHAT_RUN_LIVE'));
  expect(await chat.send('resume', { runId: 'run-1' })).toMatchObject({
    ...refused('INTERRUPT_PENDING'),
    details: { interruptIds: ['i1'] },
  });
  const answer = { runId: 'run-1', interruptId: 'i1', outcome: 'approved' };
  expect(await chat.send('resolve-interrupt', { ...answer, interruptId: 'i2' })).toMatchObject(
    refused('INTERRUPT_NOT_PENDING'),
  );
  expect(await chat.send('resolve-interrupt', answer)).toMatchObject(durable);
  // The answer is only recorded here and the run stays paused; it takes a separate resume to go
  // on. An outside agent, in the next test, goes on by itself.
  expect(chat.story().at(-1)).toBe('interrupt.recorded');
  await chat.send('resume', { runId: 'run-1' });
  const resumed = await chat.turn(1);
  expect(resumed.mode).toBe('continue');

  await resumed.interrupt({ interruptId: 'i3', ...question });
  await chat.send('resolve-interrupt', { ...answer, interruptId: 'i3', outcome: 'denied' });
  // A denial ends the run without a resume.
  expect(await chat.ended('run-1')).toMatchObject({ state: 'cancelled' });
});

test('an outside agent asks while it runs', async () => {
  const chat = openChat();
  await chat.start('run-1', { configuration: outsideAgent });
  const turn = await chat.turn(0);
  expect(await chat.send('steer', { runId: 'run-1', message: 'go' })).toMatchObject(
    refused('EXTERNAL_AGENT_UNSUPPORTED'),
  );
  for (const interruptId of ['i1', 'i2']) {
    turn.report({ type: 'approvalRequested', interruptId, request: { prompt: interruptId } });
  }
  await eventually(() =>
    expect(chat.story().filter((type) => type === 'interrupt.recorded')).toHaveLength(2),
  );
  // The second question comes while the run is paused already, so it adds a record but no second
  // pause.
  expect(chat.story().filter((type) => type === 'paused')).toHaveLength(1);

  const answer = { runId: 'run-1', outcome: 'approved', optionId: 'once' };
  const decide = (interruptId: string) =>
    eventually(async () => {
      const answered = await chat.send('resolve-interrupt', { ...answer, interruptId });
      expect(answered).toMatchObject(durable); // the second question may still be on its way
    });
  await decide('i1');
  expect(turn.decisions).toEqual([{ interruptId: 'i1', outcome: 'approved', optionId: 'once' }]);
  // One question is still open, so the run must not be logged as running yet.
  expect(chat.story().at(-1)).toBe('interrupt.recorded');
  await decide('i2');
  // With the last answer the run goes on in the same attempt, because the outside agent was not
  // stopped to ask.
  expect(chat.rows().at(-1)).toMatchObject({ state: 'running', attempt: 1 });

  // The question must not pass for one of our tools, whose next call would then find itself allowed.
  const payload = { approvalKey: 'k', approvalTool: 'shell', approvalCall: 'c', path: 'a.ts' };
  const request = { prompt: 'i3', payload };
  turn.report({ type: 'approvalRequested', interruptId: 'i3', request });
  await eventually(() => expect(chat.story().at(-1)).toBe('paused'));
  // The value is compared as a whole, so an approval key left in the context would fail the test.
  // Of the four entries only path may remain.
  expect(chat.rows().at(-2)).toHaveProperty('payload.context', { path: 'a.ts' });
  await chat.send('cancel', { runId: 'run-1' });
  // Cancelling also answers the open question, so that the agent isn't left waiting for it. The
  // question's row comes before the run's end.
  expect(turn.decisions.at(-1)).toEqual({ interruptId: 'i3', outcome: 'cancelled' });
  expect(chat.rows().slice(-2)).toMatchObject([{ phase: 'resolved' }, { state: 'cancelled' }]);
});

test('an outside agent whose host is gone asks again', async () => {
  const killed = openChat();
  await killed.start('run-1', { configuration: outsideAgent });
  const turn = await killed.turn(0);
  turn.report({ type: 'approvalRequested', interruptId: 'i1', request: { prompt: 'May I?' } });
  await eventually(() => expect(killed.story().at(-1)).toBe('paused'));
  const chat = openChat({ storage: killed.storage });
  await chat.host.claim('chat');
  // The agent that asked is gone with its host, so the question is closed together with the run. A
  // question left open could be answered with nobody to hear it.
  expect(chat.rows().slice(-2)).toMatchObject([
    { interruptId: 'i1', phase: 'resolved', payload: { code: 'RUN_ABANDONED' } },
    { state: 'failed', detail: { details: { cause: 'awaiting-approval' } }, executed: true },
  ]);
});

test('ends a run whose agent does not stop, and lets it write nothing more', async () => {
  const chat = openChat({ engine: createPlayedEngine({ ignoresAborts: true }) });
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  // Neither this nor the start below can be awaited yet: this agent ignores aborts, so both wait
  // until the clock is moved.
  const cancelled = chat.send('cancel', { runId: 'run-1' });
  const next = chat.start('run-2'); // waits until the first run has ended
  // The abort has to be out before the clock moves, since time that passes earlier wouldn't count
  // towards the wait for the agent.
  await eventually(() => expect(turn.aborts).toEqual(['cancel']));
  chat.clock.increment(30_000);
  expect(await cancelled).toMatchObject(durable);
  expect(await next).toMatchObject(durable);
  // The agent is still at work, but its turn is over. Its late words must not land in a chat where
  // run-2 has begun.
  await expect(turn.answer('Too late.')).rejects.toMatchObject({ code: 'TURN_ENDED' });
});

test('a failed turn tells why, and keeps what the person said', async () => {
  const chat = openChat({
    engine: createPlayedEngine({
      run: async () => {
        throw new Error('No model.');
      },
    }),
  });
  await chat.start('run-1');
  expect(await chat.ended('run-1')).toMatchObject({ detail: { message: 'Error: No model.' } });
  // This turn failed before committing anything, so the host itself adds the person's words, ahead
  // of the failure.
  expect(chat.story().slice(-2)).toEqual(['message.appended', 'failed']);

  // Without an engine the start is refused before admission, and the chat gets no row.
  const none = openChat({ engines: {} });
  expect(await none.start('run-1')).toMatchObject(refused('AGENT_UNAVAILABLE'));
  expect(none.story()).toEqual([]);
});

test('lets go of a chat that rests, and opens it again', async () => {
  const chat = openChat();
  await chat.start('run-1');
  await (await chat.turn(0)).answer('Done.');
  await chat.ended('run-1');
  // The clock is moved on every try, since the run's end can be logged before the wait that closes
  // the log has begun. One single step could come too early.
  await eventually(() => {
    chat.clock.increment(300_000);
    expect(chat.openLogs()).toBe(0);
  });
  expect(await chat.start('run-2')).toMatchObject(durable);
  // Each opening begins a new epoch at sequence 0, so epoch 2 in the last such row shows that the
  // log was opened a second time.
  expect(chat.rows().findLast(({ sequence }) => sequence === 0)).toMatchObject({ epoch: 2 });
});

test('stops when another program writes into the chat, and reads what it wrote', async () => {
  const chat = openChat();
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  const { runId, recordedAt } = chat.rows()[0]!;
  // A row as another writer would leave it: a different leader, and the epoch after this host's
  // own, starting at sequence 0.
  const foreign = {
    type: 'approval.spent',
    interruptId: 'i',
    phase: 'spent',
    version: 1,
    leaderEpoch: 'other',
    epoch: 2,
    sequence: 0,
    recordedAt,
    runId,
  };
  // Written past the host, which learns of it only when it next turns to the log, here for the
  // cancel.
  chat.storage.text += `${JSON.stringify(foreign)}\n`;
  expect(await chat.send('cancel', { runId: 'run-1' })).toMatchObject({ code: 'LOG_FENCED' });
  await expect(turn.answer('Late.')).rejects.toThrow();
  await eventually(() => expect(chat.openLogs()).toBe(0));

  // Being fenced isn't final: a claim reads the log anew, and the foreign row is kept along with
  // the host's own.
  expect(await chat.host.claim('chat')).toEqual({ takeover: true });
  expect(await chat.start('run-2')).toMatchObject(durable);
  expect(chat.rows()).toContainEqual(foreign);
});

test('a full disk refuses a command and loses nothing', async () => {
  const chat = openChat();
  // The chat is opened beforehand, so the append that fails is the one for the start.
  await chat.host.claim('chat');
  chat.storage.failNext(
    'append',
    Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' }),
  );
  expect(await chat.start('run-1')).toMatchObject(refused('ENOSPC'));
  expect(chat.storage.text).toBe('');
  // The same run ID is free, as the failed admission left nothing behind in the log or in memory.
  expect(await chat.start('run-1')).toMatchObject(durable);
});

test('readers wait at the end of the log for what is new', async () => {
  const chat = openChat();
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  const leaving = new AbortController();
  const read = (cursor: number, more: object = {}) =>
    chat.host.read({ chatId: 'chat', cursor, limit: 100, ...more }, leaving.signal);
  const all = await read(0);
  // Narrows the answer to a batch for the compiler, and shows the reason if the read was refused.
  if (all?.status !== 'batch') throw new Error(all?.reason);
  const { sourceHealth, nextCursor } = all;
  expect(all.events).toHaveLength(3);
  expect(await read(nextCursor)).toMatchObject({ events: [], sourceHealth }); // its health is news

  // A read that brings the health it was told has nothing to learn at the end of the log, so it
  // stays open. All fifty must be woken by the same row.
  const waiting = Array.from({ length: 50 }, () => read(nextCursor, { sourceHealth }));
  await turn.answer('Done.');
  for (const answer of await Promise.all(waiting)) {
    expect(answer).toMatchObject({ cursor: nextCursor, events: [{ type: 'message.appended' }] });
  }
  await chat.ended('run-1');
  // The run has logged five rows by now, so cursor 5 is the end of the log and this read waits.
  const last = read(5, { sourceHealth });
  // The read has passed its check of the signal when this aborts it, so it answers with no events.
  // A read begun with an aborted signal throws, which is why the one below brings a new signal.
  leaving.abort();
  expect(await last).toMatchObject({ events: [] });

  await chat.host.relinquish('chat');
  const other = chat.host.read(
    { chatId: 'chat', cursor: 0, limit: 1 },
    new AbortController().signal,
  );
  expect(await other).toMatchObject({ status: 'refused', reason: 'owner-fenced' });
  expect(await chat.start('run-2')).toMatchObject(refused('LEADERSHIP_LOST'));
  expect(chat.openLogs()).toBe(0);
  // The chat was given away, so commands are refused until leadership is taken again. The ordinal
  // 7 then opens the leader epoch of new rows, followed by a random part.
  chat.host.assumeLeadership('chat', 7);
  expect(await chat.start('run-2')).toMatchObject(durable);
  expect(chat.rows().at(-1)!.leaderEpoch).toMatch(/^7-/);
});

test('closing ends the run so that it can go on later', async () => {
  const chat = openChat();
  await chat.start('run-1');
  await (await chat.turn(0)).commit();
  // Begins while the run is live and has a signal that nobody aborts, so closing the host has to
  // let it go.
  const following = chat.host.followRuns('chat', ['run-1'], new AbortController().signal);
  await chat.host.close();
  await following;
  expect(chat.rows().at(-1)).toMatchObject({ state: 'failed', detail: { code: 'HOST_CLOSED' } });
  expect(await chat.start('run-2')).toMatchObject(refused('HOST_CLOSED'));
  expect(chat.openLogs()).toBe(0);
});

test('a run is stopped at once that asks what an earlier model call has cost before it goes on', async () => {
  const engine = createPlayedEngine();
  let asked = 0;
  // Opening a chat asks for what is 'known' and must not be held up. Resuming asks for 'all', and
  // here that waits on a promise that doesn't settle, so nothing but the signal can end it.
  engine.settleCalls = async (_, needed, signal) => {
    if (needed === 'known') return [];
    asked += 1;
    await untilAborted(Promise.withResolvers<never>().promise, signal);
    return [];
  };
  const chat = openChat({ engine });
  await chat.start('run-1');
  const turn = await chat.turn(0);
  await turn.commit();
  const call = { attemptId: 'call', purpose: 'turn', modelId: 'm' } as const;
  // A model call without an outcome. Without this row the resume would have nothing to settle and
  // settleCalls would not be asked for 'all'.
  await turn.chat.append([{ type: 'model.invocation-prepared', ...call }]);
  await chat.send('cancel', { runId: 'run-1' });
  const resuming = chat.send('resume', { runId: 'run-1' });
  // The cancel must find the resume in the middle of its question, not before it.
  await eventually(() => expect(asked).toBe(1));
  expect(await chat.send('cancel', { runId: 'run-1' })).toMatchObject({ status: 'applied' });
  expect(await resuming).toMatchObject({ status: 'refused' });
  // The one turn is that of the start: the cancelled resume gave the engine none.
  expect(engine.turns).toHaveLength(1);
});
