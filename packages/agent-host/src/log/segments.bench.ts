// Prints what it takes to read another device's log of a long chat, and to read it again when nothing has changed.

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fastestOf } from '@zorlen/core/testing';
import { emptyChatLedger } from '../contract/ledger.ts';
import type { RowBody } from '../contract/rows.ts';
import { stampRows } from '../contract/stamp.ts';
import { createSegmentsReader } from '../store/read-segments.ts';
import { SegmentRuns } from './segments.ts';

const ROWS = 20_000;
const folder = await mkdtemp(join(tmpdir(), 'qiv-bench-segments-'));
try {
  const bodies = Array.from({ length: ROWS }, (_, index): RowBody => {
    // Each repeated line has 25 characters, so a message holds 75 × 25 = 1,875 besides its index,
    // and 20,000 of them give a log of well over 37 MB.
    const content = `${index}: ${'The plate is 5 mm thick.\n'.repeat(75)}`;
    return { type: 'message.appended', message: { id: `m${index}`, role: 'user', content } };
  });
  const recordedAt = new Date().toISOString();
  const input = { ledger: emptyChatLedger, leaderEpoch: 'a', runId: 'r', recordedAt, bodies };
  const lines = stampRows(input).map((row) => `${JSON.stringify(row)}\n`);
  await writeFile(join(folder, 'desk.jsonl'), lines.join(''));

  const runs = new SegmentRuns();
  const look = async (read: ReturnType<typeof createSegmentsReader>) =>
    runs.unsettledParsedRuns(await read(), Date.now());
  // Every pass makes its own reader, so none can lean on what an earlier reader kept. The shared
  // `runs` spares work only when it is handed the very same `events` array again, since its folds
  // are keyed by that array.
  const [anew] = await fastestOf(() => look(createSegmentsReader(folder)));
  const reader = createSegmentsReader(folder);
  // This untimed look fills the reader and the folds first; without it the first timed pass would
  // include the full read.
  await look(reader);
  const [again] = await fastestOf(() => look(reader));
  console.log(`${ROWS} rows of another device: ${anew!.toFixed(1)} ms`);
  console.log(`the same, unchanged: ${again!.toFixed(2)} ms`);
} finally {
  await rm(folder, { recursive: true });
}
