/*
 * Checks how stored log lines are read back: which values count as known, opaque or quarantined
 * rows, what a projection then tells of them, and how an invalid value is described. Rows come
 * from the fixtures' `write`, and the cases change single fields by spreading, so the shared row
 * stays as written.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { classifyLogJson, classifyLogRow } from './classify.ts';
import { describeInvalidRow, kindAt } from './describe-row.ts';
import { admits, appends, at, says, settles, write } from './fixtures/rows.ts';
import { readPrefixStamp } from './prefix-stamp.ts';
import { projectLogRow } from './project-row.ts';

const [row] = write([appends(says('m1'))]).rows;

// A row whose envelope holds is opaque when its type has no schema or its body fails it.
// `constructor` checks that a type is looked up among own keys, not inherited ones.
test.each([
  ['', 'quarantined'],
  ['[]', 'quarantined'],
  ['{"type":"message.appended"}', 'quarantined'],
  [JSON.stringify({ ...row, version: 2 }), 'quarantined'],
  [JSON.stringify({ ...row, recordedAt: 'yesterday' }), 'quarantined'],
  [JSON.stringify(row), 'known'],
  [JSON.stringify({ ...row, addedLater: 1 }), 'known'],
  [JSON.stringify({ ...row, type: 'constructor' }), 'opaque'],
  [JSON.stringify({ ...row, message: { id: 'm1', role: 'oracle' } }), 'opaque'],
])('%s is %s', (line, kind) => {
  expect(classifyLogJson(line).kind).toBe(kind);
});

test('keeps a row of a newer version as it was written', () => {
  const [admitted] = write([admits('m1')]).rows;
  const newer = { ...admitted, state: 'dreaming', depth: { level: 3 } };
  // The unknown state and the additional `depth` must both survive, since an opaque row carries
  // the value itself.
  expect(classifyLogRow(newer)).toEqual({ kind: 'opaque', row: newer });
  expect(projectLogRow({ kind: 'opaque', row: newer as never })).toMatchObject({
    affectsHistory: false,
  });
});

test('gives others only the part of an admission that can be relied on', () => {
  const [admitted] = write([admits('m1')]).rows;
  const admission = { kind: 'qiv', turnId: 'm1', message: says('m1') };
  const effectOf = (change: object) =>
    projectLogRow({ kind: 'known', row: { ...admitted, ...change } as never });
  expect(effectOf({ admission: { ...admission, rewind: 3 } })).toMatchObject({
    effect: { admission },
  });
  // The turn `m2` doesn't match the message `m1`, so the whole admission is withheld, not just its
  // turn.
  expect(effectOf({ admission: { ...admission, turnId: 'm2' } })).not.toHaveProperty(
    'effect.admission',
  );
});

test('says in one line why a value is no row', () => {
  const describe = (value: unknown, schema: z.ZodType = z.object({})) =>
    describeInvalidRow(value, schema.safeParse(value).error ?? { issues: [] });
  // Without an envelope there is no type to name, so the text falls back on the error passed in;
  // its empty path prints as `(row)`.
  expect(describe(7)).toBe('a row with no valid envelope at (row) (invalid_type, found number)');
  expect(
    describe({ ...write([settles('run-1', 1)]).rows[0], code: null, reason: Number.NaN }),
  ).toBe(
    'turn.failed at reason (invalid_type, found non-finite number); code (invalid_type, found null)',
  );
  // Seven missing fields give seven distinct issues: five are shown and two counted.
  const many = z.object(Object.fromEntries([...'abcdefg'].map((key) => [key, z.string()])));
  expect(describe({}, many)).toMatch(/; and 2 more$/);
});

test.each([
  [{ a: 1 }, ['a', 'b', 'c'], 'undefined'],
  [{ a: [null] }, ['a', 0], 'null'],
  [[], [], 'array'],
])('finds in %j at %j: %s', (value, path, kind) => {
  expect(kindAt(value, path)).toBe(kind);
});

test('reads of a prefix stamp what has the right type', () => {
  const stamp = { digest: 'd', system: 's', tools: 't', settings: 'x' };
  const { settings, ...incomplete } = stamp;
  expect(settings && readPrefixStamp(incomplete)).toBeUndefined();
  // `cleared` as a string and `break` as `magic` don't come through, while the numeric `evicted`
  // does.
  expect(readPrefixStamp({ ...stamp, cleared: '3', evicted: 2, break: 'magic', at })).toEqual({
    ...stamp,
    evicted: 2,
  });
});
