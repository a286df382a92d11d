/*
 * Checks how copies of other devices' logs are parsed step by step, folded into unsettled runs and
 * merged. Rows made by `write` are turned into JSON lines, and cutting those bytes at chosen
 * places imitates a log caught in the middle of a write. Many checks use `toBe`, because reuse of
 * the same object is what spares later steps their work.
 */
import { expect, test } from 'vitest';
import { admits, appends, at, enters, says, write } from '../contract/fixtures/rows.ts';
import type { ChatLogRow } from '../contract/rows.ts';
import { abandonedTurnOf } from '../contract/whose-words.ts';
import { mergeRows } from './merged-log.ts';
import { parseEventLogBytes } from './parse.ts';
import { parseSegmentFrom, SegmentRuns } from './segments.ts';

const bytesOf = (rows: readonly ChatLogRow[]) =>
  Buffer.from(rows.map((row) => `${JSON.stringify(row)}\n`).join(''));

const { rows, ledger } = write([admits('m1'), enters('running'), appends(says('m2'))]);

test('a log that grows is read from where it was left, and one that shrinks anew', () => {
  const bytes = bytesOf(rows);
  const first = parseSegmentFrom(undefined, bytes.subarray(0, -10)); // a row is still on its way
  expect(first.events).toEqual(rows.slice(0, 2));
  // The same bytes object returns the prior result before anything is compared.
  expect(parseSegmentFrom(first, first.bytes)).toBe(first);
  const whole = parseSegmentFrom(first, bytes);
  expect(whole.events).toEqual(rows);
  expect(whole.events[0]).toBe(first.events[0]);
  expect(whole.validByteLength).toBe(bytes.length);
  // Equal bytes in a new buffer leave an empty tail, so the `events` array itself is kept and its
  // fold stays valid.
  expect(parseSegmentFrom(whole, Buffer.from(bytes)).events).toBe(whole.events);
  const shrunk = parseSegmentFrom(whole, bytesOf(rows.slice(0, 1)));
  expect(shrunk.events).toEqual(rows.slice(0, 1));
  // Only the line feed is missing, so the last row parses but is held back. If it began at byte
  // 200 and were 100 long, the valid length would be 300 - 101 + 1 = 200, and the next parse reads
  // it once more.
  const unended = parseSegmentFrom(undefined, bytes.subarray(0, -1));
  expect(parseSegmentFrom(unended, bytes).events).toEqual(rows);
});

test('tells since when a run of another device is silent, and that it was taken over', () => {
  const runs = new SegmentRuns();
  const bytes = bytesOf(rows);
  const early = parseSegmentFrom(
    undefined,
    bytes.subarray(0, bytes.indexOf('{"type":"message.appended')),
  );
  const told = (
    events: readonly ChatLogRow[] | typeof early.events,
    now: number,
    others: any[] = [],
  ) => runs.unsettledParsedRuns([{ deviceId: 'desk', events }, ...others], now);
  const [seen] = told(early.events, 100);
  expect(seen).toMatchObject({
    runId: 'run-1',
    state: 'running',
    observedAt: 100,
    words: says('m1'),
  });
  // The tip is unchanged, so the first sighting at 100 stands and the same object is told.
  expect(told(early.events, 200)[0]).toBe(seen);
  // The third row moves the tip, which counts as a new sighting at 300.
  const later = parseSegmentFrom(early, bytes).events;
  expect(told(later, 300)).toMatchObject([{ observedAt: 300 }]);

  const over = write([appends(abandonedTurnOf(says('m1')))], { ledger, leaderEpoch: 'B' }).rows;
  const laptop = { deviceId: 'laptop', events: over, receivedAt: 5 };
  // A takeover told by the laptop leaves the desk's tip alone, so 300 stays although now is 400.
  expect(told(later, 400, [laptop])).toMatchObject([{ observedAt: 300, takenOver: true }]);
  const ended = write([enters('completed')], { ledger }).rows;
  expect(told([...rows, ...ended], 500)).toEqual([]);
});

test('logs of devices whose clocks are hours apart keep their own order', () => {
  const shifted = (hours: number, epoch: string, bodies: Parameters<typeof write>[0]) =>
    parseEventLogBytes(
      bytesOf(
        write(bodies, { leaderEpoch: epoch }).rows.map((row, index) => {
          const time = Date.parse(at) + hours * 3_600_000 - index * 1000; // a clock that is set back
          return { ...row, recordedAt: new Date(time).toISOString() };
        }),
      ),
    ).rows;
  const desk = shifted(3, 'A', [admits('m1'), enters('running')]);
  const laptop = shifted(0, 'B', [appends(says('a')), appends(says('b'))]);
  const merged = mergeRows([laptop, desk, laptop]);
  // The laptop goes first as its clock is three hours behind, its repeated log counts once, and
  // each second row stays second though stamped a second earlier.
  expect(merged).toEqual([...laptop, ...desk]);
});
