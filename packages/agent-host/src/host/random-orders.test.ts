/*
 * Plays a chat in a hundred random orders and checks that its commands are answered and its log
 * stays legal. Disk, port and agent park their work in `delayed`, and the main loop lets go of one
 * piece at a time between random commands, clock steps and foreign rows. The host is then closed
 * and the log opened again from its text, and the test folds the resulting rows from an empty
 * ledger. The choices come from one seeded generator, so a seed names its play.
 */
import { setImmediate as turnOfLoop } from 'node:timers/promises';
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { CommandAnswer } from '../contract/commands.ts';
import { write } from '../contract/fixtures/rows.ts';
import { createFold } from '../contract/fold.ts';
import { gateCode } from '../contract/gate.ts';
import { currentRunOf, emptyChatLedger } from '../contract/ledger.ts';
import { hasEnded } from '../contract/legality.ts';
import type { ChatLogRow } from '../contract/rows.ts';
import { EventLogError } from '../log/event-log-error.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { createMemoryPlacement, type MemoryPlacement } from '../testing/memory-placement.ts';
import { createPlayedEngine } from '../testing/played-engine.ts';
import { openChat, outsideAgent, ownAgent } from './fixtures/open-chat.ts';

/** A port, a disk and an agent that answer late, in any order, twice or not at all. */
async function playAtRandom(seed: number): Promise<readonly ChatLogRow[]> {
  const random = createRandom(seed);
  const oneIn = (end: number) => random(end) === 0;
  const delayed: (() => void)[] = [];
  // Nothing that awaits this goes on until `release` happens to pick its resolver.
  const later = () => new Promise<void>((resolve) => delayed.push(resolve));

  const storage = createMemoryLogStorage();
  const { append } = storage;
  storage.append = async (bytes, expectedLength) => {
    await later();
    // Measured after the delay, because a foreign row may have been added since the caller took
    // its length.
    if ((await storage.size()) !== expectedLength)
      throw new EventLogError('LOG_FENCED', 'Foreign.');
    // Thrown before the append, so a full disk leaves nothing of the rows behind.
    if (oneIn(60)) throw Object.assign(new Error('The disk is full.'), { code: 'ENOSPC' });
    await append(bytes, expectedLength);
  };

  const memory = createMemoryPlacement();
  const unreliable = (operation: 'admit' | 'complete' | 'abandon' | 'acknowledge') =>
    (async (request: never) => {
      await later();
      // The port does its work before the answer is lost or replaced, so the host may ask again
      // for something that is already done.
      const answer = await memory[operation](request);
      if (oneIn(20)) throw new Error('The answer was lost.');
      if (operation === 'complete' && oneIn(8)) {
        return { requestId: '', status: 'refused', code: 'CUT_FAILED', message: 'Not yet.' };
      }
      return answer;
    }) as never;
  const placement: MemoryPlacement = {
    ...memory,
    admit: unreliable('admit'),
    complete: unreliable('complete'),
    abandon: unreliable('abandon'),
    acknowledge: unreliable('acknowledge'),
  };

  // Both are drawn once, so an agent that ignores aborts does so for the whole play.
  const engine = createPlayedEngine({
    ignoresAborts: oneIn(4),
    ignoresSteers: oneIn(3),
    async run(turn) {
      await later();
      if (oneIn(6)) throw new Error('No model.');
      await turn.commit();
      await later();
      if ('agent' in turn.configuration) {
        // Drawing 0 asks both questions, 1 only `q2`, and 2 none.
        for (const interruptId of ['q1', 'q2'].slice(random(3))) {
          turn.report({ type: 'approvalRequested', interruptId, request: { prompt: 'May I?' } });
        }
      } else if (oneIn(4)) {
        // Not awaited: the agent goes on to its answer while the question is still open.
        void turn.interrupt({ interruptId: `i${random(3)}`, kind: 'approval', prompt: 'May I?' });
      }
      await later();
      await turn.answer('Done.');
      turn.report({ type: 'agentEnded', outcome: 'failed' }); // told once, heard once
    },
  });

  const chat = openChat({ storage, engine, ...(oneIn(3) ? {} : { placement }) });
  const answers = new Map<string, Promise<CommandAnswer>>();
  const command = () => {
    const runId = `run-${random(4)}`;
    // About 30 commands share 60 ids, so some ids come twice, even for different commands.
    const commandId = `c${random(60)}`;
    const interrupt = { runId, interruptId: ['q1', 'q2', 'i0', 'i1', 'i2'][random(5)]! };
    const outcome = oneIn(2) ? 'approved' : 'denied';
    const send = [
      () => chat.start(runId, { configuration: oneIn(3) ? outsideAgent : ownAgent }, commandId),
      () => chat.start(runId, {}, commandId),
      () => chat.send('cancel', { runId }, commandId),
      () => chat.send('resume', { runId }, commandId),
      () => chat.send('steer', { runId, message: 'Thicker.' }, commandId),
      () => chat.send('resolve-interrupt', { ...interrupt, outcome }, commandId),
    ][random(6)]!;
    // The count keeps answers with a repeated id apart, as in `c7 12`. The id is split off again
    // when the answers are checked.
    answers.set(`${commandId} ${answers.size}`, send());
  };
  const release = async () => {
    // With nothing parked the draw is from 1 instead of 0, the splice gives an empty list, and no
    // call is made.
    delayed.splice(random(delayed.length || 1), 1)[0]?.();
    // Lets the promise reactions of the released piece run before the next step.
    await turnOfLoop();
  };

  for (let step = 0; step < 120; step += 1) {
    if (oneIn(4)) command();
    // Written past `append`, so the writer's expected length no longer matches and its next append
    // is fenced.
    if (oneIn(150)) storage.text += `${JSON.stringify(foreignRow(chat.rows()))}\n`;
    if (oneIn(12)) chat.clock.increment([1000, 30_000, 60_000, 300_000][random(4)]!);
    await release();
  }
  const closed = new AbortController();
  const closing = chat.host.close().finally(() => closed.abort());
  // Closing waits for parked work and for timers, so both have to be moved on until it is through.
  while (!closed.signal.aborted) {
    chat.clock.increment(30_000);
    await release();
  }
  await closing;
  expect(chat.openLogs()).toBe(0);
  // What a full disk kept from being written is mended at the next opening.
  const reopened = openChat({ storage: createMemoryLogStorage(storage.text) });
  await reopened.host.claim('chat');

  const rows = reopened.rows();
  const applied = new Set(rows.map(({ commandId }) => commandId));
  for (const [name, answer] of answers) {
    const { effect } = await answer; // each command has one
    if (effect === 'durable') expect(applied).toContain(name.split(' ')[0]);
  }
  return rows;
}

/** What another program adds behind the writer's back. */
function foreignRow(rows: readonly ChatLogRow[]): ChatLogRow {
  // One above the highest epoch in the log, or 1 when the log is empty.
  const epoch = Math.max(0, ...rows.map((row) => row.epoch ?? 0)) + 1;
  const bodies = [{ type: 'approval.spent', interruptId: 'i', phase: 'spent' } as const];
  const ledger = { ...emptyChatLedger, maxEpoch: epoch - 1 };
  return write(bodies, { ledger, leaderEpoch: `other-${epoch}`, runId: 'run-9' }).rows[0]!;
}

test('whatever order reports come in, commands are answered and the log is legal', async () => {
  const stories = new Set<string>();
  for (let seed = 1; seed <= 100; seed += 1) {
    const rows = await playAtRandom(seed);
    const fold = createFold(emptyChatLedger);
    for (const row of rows) {
      // The gate judges a row by the state before it, so this comes ahead of the step. Seed and
      // type stand on both sides only to show up in a failure.
      expect([seed, row.type, gateCode(fold.draft, row)]).toEqual([seed, row.type, undefined]);
      fold.step(row);
      stories.add(row.type === 'run.lifecycle' ? row.state : row.type);
    }
    expect([seed, fold.draft.anomalies]).toEqual([seed, []]);
    const run = currentRunOf(fold.draft);
    expect([seed, run === undefined || hasEnded(run)]).toEqual([seed, true]);
  }
  // The orders reached what they should try.
  for (const story of [
    'paused',
    'cancelled',
    'completed',
    'turn.finalized',
    'interrupt.recorded',
  ]) {
    expect(stories).toContain(story);
  }
});
