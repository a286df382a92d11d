// Prints how long it takes to open a long chat, to have a command answered, and to add rows while many wait for them.

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';
import { fastestOf } from '@zorlen/core/testing';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import { AgentLauncher } from './channel/launcher.ts';
import { emptyChatLedger } from './contract/ledger.ts';
import type { RowBody } from './contract/rows.ts';
import { stampRows } from './contract/stamp.ts';
import { createNodeChatStore } from './store/chat-store.ts';
import { openWriter } from './store/open-writer.ts';
import { createPlayedEngine } from './testing/played-engine.ts';

const LONG_CHAT = 20_000; // rows: months of work
const APPENDS = 200;
const root = await mkdtemp(join(tmpdir(), 'qiv-bench-chats-'));
let appending = 0; // milliseconds for each row of the last turn
const engine = createPlayedEngine({
  async run(turn) {
    // Committed before the clock starts, so that the figure holds nothing but the appends.
    await turn.commit();
    const start = performance.now();
    for (let index = 0; index < APPENDS; index += 1) {
      const message = { id: randomUuid(), role: 'user', content: 'Thicker.' } as const;
      // Each row is awaited before the next one, so this times single appends and not a batch. 200
      // rows in 100 ms are reported as 0.5 ms.
      await turn.chat.append([{ type: 'message.appended', message }]);
    }
    appending = (performance.now() - start) / APPENDS;
    turn.report({ type: 'agentEnded', outcome: 'completed' });
  },
});
const launcher = new AgentLauncher({
  store: createNodeChatStore({ workspaceRoot: root }),
  engines: { qiv: engine },
});

try {
  const logPath = await writeLongChat('long');
  // The writer is closed within the measured function, so closing is part of the figure.
  const [opening] = await fastestOf(async () => (await openWriter(logPath)).close());
  report(`a chat of ${LONG_CHAT} rows opened for writing`, opening!);
  const [observing] = await fastestOf(() => launcher.observeTurns('long'));
  report(`what ${LONG_CHAT} rows tell of their runs`, observing!);
  const answers: number[] = [];
  // Every round adds its rows to the same chat. The smallest time is reported, which keeps chance
  // delays out of it.
  for (let round = 0; round < 10; round += 1) answers.push(await runTurn('short'));
  report('a start answered, its rows on the disk', Math.min(...answers));
  // The chat grows with every turn. Going through both counts twice shows whether a difference
  // comes from the readers or from that growth.
  for (const readers of [0, 50, 0, 50]) {
    const leaving = new AbortController();
    const following = Array.from({ length: readers }, () => follow('short', leaving.signal));
    await runTurn('short');
    leaving.abort();
    // Readers that were told to leave may end or reject; either is fine here.
    await Promise.allSettled(following);
    report(`a row added while ${readers} readers wait`, appending);
  }
} finally {
  // The launcher closes first, so that it no longer works in the folder when that is removed.
  await launcher.close();
  await rm(root, { recursive: true });
}

/** Returns how long the run's start took. */
async function runTurn(chatId: string): Promise<number> {
  const runId = randomUuid();
  const begun = performance.now();
  const answer = await launcher.execute({
    type: 'start',
    commandId: runId,
    payload: {
      chatId,
      runId,
      message: { id: runId, role: 'user', content: 'Thicker.' },
      trigger: 'submit',
      configuration: { model: { modelId: 'm', providerKind: 'anthropic' } },
    },
  });
  // Taken before the run is followed: only the answer to the command counts, not the turn behind
  // it.
  const taken = performance.now() - begun;
  if (answer.effect !== 'durable') throw new Error(answer.message);
  // Callers read `appending` right after this function, so the run has to be through its appends
  // by then. The signal is one that nobody aborts.
  await launcher.followRuns(chatId, [runId], new AbortController().signal);
  return taken;
}

async function follow(chatId: string, signal: AbortSignal): Promise<void> {
  // The batches are read and dropped. The loop has no end of its own; the signal ends it.
  for await (const _ of launcher.catchUp({ chatId, cursor: 0, limit: 1000 }, signal));
}

async function writeLongChat(chatId: string): Promise<string> {
  // This has to be the place where the store looks, since `observeTurns` reads the chat through
  // the launcher.
  const folder = join(root, chatsDirectory, chatId);
  const bodies = Array.from({ length: LONG_CHAT }, (_, index): RowBody => {
    // 75 lines of 25 characters are 1875 for each row, which makes a log of roughly 40 MB.
    const content = `${index}: ${'The plate is 5 mm thick.\n'.repeat(75)}`;
    return { type: 'message.appended', message: { id: `m${index}`, role: 'user', content } };
  });
  const recordedAt = new Date().toISOString();
  // All rows are stamped in one go and written straight to the file. Sending 20,000 of them
  // through the launcher would take a turn and an append for each.
  const rows = stampRows({
    ledger: emptyChatLedger,
    leaderEpoch: 'a',
    runId: 'r',
    recordedAt,
    bodies,
  });
  await mkdir(folder, { recursive: true });
  const path = join(folder, chatFiles.log);
  await writeFile(path, rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  return path;
}

function report(what: string, milliseconds: number): void {
  console.log(`${what}: ${milliseconds.toFixed(1)} ms`);
}
