/*
 * Drives the appender over a log in memory and compares the text of the storage after each step,
 * since the promise at stake is what the file holds after a success, a refusal or a failure. The
 * rows are made once, in order, and turned into lines, with which a test sets up a log that is
 * whole, torn or changed by someone else. Failures are planted in the storage just before the
 * append that should meet them. The last tests cover what can still be read from a log with broken
 * rules, and its pages.
 */
import { expect, test } from 'vitest';
import { admits, appends, says, write } from '../contract/fixtures/rows.ts';
import { createMemoryLogStorage } from '../testing/memory-log-storage.ts';
import { createEventLogAppender } from './appender.ts';
import { parseEventLogBytes } from './parse.ts';

const { rows } = write([
  appends(says('m1', 'Grüße')),
  appends(says('m2')),
  appends(says('m3')),
  admits('m4'),
]);
const lines = rows.map((row) => JSON.stringify(row));
const [first, second, third] = rows as [(typeof rows)[0], (typeof rows)[0], (typeof rows)[0]];
/**
 * Ends each text with a line feed, as the appender leaves its rows. Tests that need an unfinished
 * last line add it without this.
 */
const ended = (...texts: string[]) => texts.map((text) => `${text}\n`).join('');
const openLog = async (text: string, options?: { fencesAppends?: boolean }) => {
  const storage = createMemoryLogStorage(text, options);
  return { storage, log: await createEventLogAppender(storage) };
};

test('goes on behind a last line without its line feed', async () => {
  const { storage, log } = await openLog(ended(lines[0]!) + lines[1]);
  expect(log.read()).toEqual([first, second]);
  // The missing line feed is written in front of the third row, in the same append. Without it,
  // the second and third rows would share a line.
  expect(await log.append(third)).toEqual({ appended: true, endCursor: 3 });
  expect(storage.text).toBe(ended(...lines.slice(0, 3)));
});

test('removes a torn last line with the next row, if it is as it was found', async () => {
  // Forty characters cut the JSON in the middle, so this can't be taken for a whole row that only
  // lacks its line feed.
  const torn = ended(lines[0]!) + lines[1]!.slice(0, 40);
  const { storage, log } = await openLog(torn);
  expect(log.read()).toEqual([first]);
  expect(storage.text).toBe(torn); // reading changes nothing
  await log.append(second);
  expect(storage.text).toBe(ended(lines[0]!, lines[1]!));

  const grown = await openLog(torn);
  // The length stays the same, so the size alone tells nothing. Only comparing the bytes shows
  // that the tail is no longer the one found, and it must not be cut off.
  grown.storage.text = torn.slice(0, -3) + 'xyz';
  await expect(grown.log.append(second)).rejects.toMatchObject({ code: 'LOG_FENCED' });
  expect(grown.storage.text).toBe(torn.slice(0, -3) + 'xyz');
});

test('sets aside whole lines that are no rows', () => {
  const bytes = Buffer.concat([
    Buffer.from(ended(lines[0]!, 'garbage')),
    Buffer.from([0xff, 0xfe, 10, 10]),
    Buffer.from(ended(lines[1]!)),
  ]);
  const parsed = parseEventLogBytes(bytes);
  const start = Buffer.byteLength(lines[0]!) + 1;
  expect(parsed.rows.map(({ classified }) => classified.row)).toEqual([first, second]);
  expect(parsed).toMatchObject({
    quarantined: [start, start + 8, start + 11],
    validByteLength: bytes.length,
    tornTail: undefined,
  });
});

test('stops for good once another program wrote into the log', async () => {
  const { storage, log } = await openLog(ended(lines[0]!));
  storage.text += ended(lines[1]!);
  // The first attempt notices the changed size. The second gets the same refusal back before the
  // storage is looked at.
  for (let attempt = 0; attempt < 2; attempt += 1) {
    await expect(log.append(third)).rejects.toMatchObject({ code: 'LOG_FENCED' });
  }
  expect(storage.text).toBe(ended(lines[0]!, lines[1]!));
  await log.close();
  expect(storage.isClosed).toBe(true);
});

test('takes back what a full disk left of a row, and goes on', async () => {
  const { storage, log } = await openLog(ended(lines[0]!));
  storage.failNext('append', Object.assign(new Error('disk full'), { code: 'ENOSPC' }));
  await expect(log.append(second)).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(storage.text).toBe(ended(lines[0]!));
  // The history takes a row over only after the write, so the failed one left no trace and can be
  // appended again.
  expect(log.messages()).toHaveLength(1);
  expect(await log.append(second)).toEqual({ appended: true, endCursor: 2 });
});

test('writes the rows of one step together, or none of them', async () => {
  const { storage, log } = await openLog(lines[0]!);
  // Makes a third row that replaces m2. With another id than m2 it breaks the history, which
  // refuses the whole step before anything is written.
  const replaces = (id: string) =>
    write([
      ...rows.slice(0, 2),
      { type: 'message.envelope-replaced', messageId: 'm2', replacement: says(id, 'new') },
    ]).rows[2]!;
  await expect(log.append(second, replaces('m9'))).rejects.toMatchObject({
    code: 'HISTORY_INVALID',
  });
  storage.failNext('append', new Error('disk full'));
  await expect(log.append(second, third)).rejects.toThrow('disk full');
  // The rollback also takes back the line feed that was put in front, so the next append has to
  // write it again.
  expect(storage.text).toBe(lines[0]);
  // The first row is in the log already and is skipped, so two rows are added and the cursor
  // stands at 3.
  expect(await log.append(first, second, replaces('m2'))).toEqual({ appended: true, endCursor: 3 });
  // Three lines and the empty text behind the last line feed.
  expect(storage.text.split('\n')).toHaveLength(4);
  expect(log.messages()).toEqual([says('m1', 'Grüße'), says('m2', 'new')]);
});

test('stops when nobody knows what a failed write left', async () => {
  const { storage, log } = await openLog(ended(lines[0]!));
  storage.failNext('append', new Error('disk full'));
  storage.failNext('truncate', new Error('disk gone'));
  await expect(log.append(second)).rejects.toThrow('could not be rolled back');
  // The second append gets the stored refusal. Going on could put a row behind bytes that nobody
  // has accounted for.
  await expect(log.append(second)).rejects.toMatchObject({ code: 'LOG_POISONED' });

  // Here a failed append may have landed, so no truncation is tried and what was written stays.
  const remote = await openLog('', { fencesAppends: true });
  remote.storage.failNext('append', new Error('no answer'));
  await expect(remote.log.append(first)).rejects.toThrow('nothing was rolled back');
  expect(remote.storage.text).not.toBe('');
});

test('writes each row once, and none that it could not read back', async () => {
  const { storage, log } = await openLog(ended(lines[0]!));
  expect(await log.append(first)).toEqual({ appended: false, endCursor: 1 });
  // The rows are refused before the write and don't stop the log, so each attempt gets its own
  // reason and not that of the one before.
  for (const [row, reason] of [
    [{}, 'it has no row envelope.'],
    [{ ...first, message: says('m9') }, 'the log holds another row as number 0 of this leader.'],
    [
      { ...second, message: { id: 'm9' } },
      'message.appended at message.role (invalid_union, found undefined)',
    ],
  ] as const) {
    await expect(log.append(row as never)).rejects.toThrow(
      `Invalid agent event-log record: ${reason}`,
    );
  }
  const renamed = write([
    ...rows.slice(0, 1),
    { type: 'message.envelope-replaced', messageId: 'm1', replacement: says('m2') },
  ]).rows[1]!;
  await expect(log.append(renamed)).rejects.toMatchObject({ code: 'HISTORY_INVALID' });
  expect(storage.text).toBe(ended(lines[0]!));
});

test('reads a log whose history breaks a rule, and tells that it cannot be run', async () => {
  const broken = write([
    appends(says('m1')),
    { type: 'message.envelope-replaced', messageId: 'm1', replacement: says('m2') },
    appends(says('m3')),
  ]).rows.map((row) => JSON.stringify(row));
  const { log } = await openLog(ended(...broken));
  expect(log.read()).toHaveLength(3);
  expect(log.health().historyIntact).toBe(false);
  // The third row would be valid by itself, but nothing is applied after the row that broke the
  // history. It can still be read.
  expect(log.messages()).toEqual([says('m1')]);
  expect(log.health().anomalies).toMatchObject([{ kind: 'history', row: { sequence: 1 } }]);

  // An exact repetition passes without a word. Only the third line, with the same number and
  // another text, counts as a conflict.
  const { log: repeated } = await openLog(
    ended(lines[0]!, lines[0]!, lines[0]!.replace('Grüße', 'Hallo')),
  );
  expect(repeated.health()).toMatchObject({
    historyIntact: true,
    anomalies: [{ kind: 'conflict' }],
  });
});

test('gives a log in pages', async () => {
  const { log } = await openLog(ended(...lines));
  // Names the second row, so it fits only a cursor of 2, which stands right behind that row.
  const last = { leaderEpoch: 'A', sequence: 1 };
  const batch = (cursor: number, nextCursor: number) => ({
    status: 'batch',
    cursor,
    nextCursor,
    endCursor: 4,
    events: rows.slice(cursor, nextCursor),
  });
  // A page holds at least one row, even with a budget of 1 byte. The larger budget fits two rows
  // exactly: its 4 extra bytes are the second bytes of "ü" and "ß" and two line feeds. A cursor at
  // the end gives an empty page, and one beyond it is refused.
  for (const [request, answer] of [
    [{ cursor: 1, limit: 2 }, batch(1, 3)],
    [{ cursor: 2, limit: 9, last }, batch(2, 4)],
    [{ cursor: 4, limit: 1 }, batch(4, 4)],
    [{ cursor: 0, limit: 9, maxBytes: 1 }, batch(0, 1)],
    [{ cursor: 0, limit: 9, maxBytes: lines[0]!.length + lines[1]!.length + 4 }, batch(0, 2)],
    [
      { cursor: 5, limit: 1 },
      { reason: 'cursor-ahead', expected: { endCursor: 4 } },
    ],
    [
      { cursor: 0, limit: 1, last },
      { reason: 'identity-mismatch', expected: { endCursor: 4 } },
    ],
    [{ cursor: 1, limit: 1, last }, { expected: { last: { ...last, sequence: 0 } } }],
  ] as const) {
    expect(log.readBatch(request)).toMatchObject(answer);
  }
  // Senseless requests throw, unlike a cursor that doesn't fit the log, which gets an answer the
  // reader can act on.
  for (const request of [
    { cursor: -1, limit: 1 },
    { cursor: 0, limit: 0 },
    { cursor: 0.5, limit: 1 },
  ]) {
    expect(() => log.readBatch(request)).toThrow('must be positive safe integers');
  }
  expect(() => log.readBatch({ cursor: 0, limit: 1, maxBytes: 0 })).toThrow('byte budget');
});
