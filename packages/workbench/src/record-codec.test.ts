/*
 * Checks the record codec from bytes to result, with a small schema of its own and with the one
 * for views. Refusals are compared as returned values with their full messages, so the wording and
 * the order of the codec's checks both count here.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { createRecordCodec, workbenchViewCodec } from './index.ts';

const codec = createRecordCodec({
  name: 'box',
  schema: z.object({ size: z.number(), inner: z.json().optional() }),
  // Runs before the schema sees the value, so an array of three becomes a size of 3.
  upgrade: (value) => (Array.isArray(value) ? { size: value.length } : value),
});
const bytesOf = (text: string) => new TextEncoder().encode(text);

// A record without a version counts as version 1. The schema isn't loose, so `version` is dropped
// from the result.
test.each([
  ['{"size":2}', { size: 2 }],
  ['{"size":2,"version":1}', { size: 2 }],
  ['[1,2,3]', { size: 3 }], // as an older version wrote it
])('%s is read', (text, record) => {
  expect(codec.read(bytesOf(text))).toEqual({ status: 'current', record });
});

// The first text is 10 + 65,527 = 65,537 bytes, one above the limit, and would be valid JSON
// otherwise. The 20,000 brackets each way stay below that limit, so the nesting check is what
// refuses them.
test.each([
  ['one byte too many', `{"size":2}${' '.repeat(64 * 1024 - 9)}`, 'it exceeds 64 KiB.'],
  ['broken JSON', '{"size":', 'it is not UTF-8 JSON.'],
  ['__proto__', '{"size":2,"inner":[{"__proto__":1}]}', 'it contains __proto__.'],
  [
    'deep nesting',
    `{"inner":${'['.repeat(20000)}${']'.repeat(20000)}}`,
    'its structure is too deeply nested.',
  ],
  ['another shape', '{"size":"2"}', 'size: Invalid input: expected number, received string'],
  ['no object', '7', 'record: Invalid input: expected object, received number'],
])('%s is refused, and the record kept', (_, text, detail) => {
  expect(codec.read(bytesOf(text))).toEqual({
    status: 'invalid-preserved',
    code: 'INVALID_RECORD',
    message: `The box record is invalid: ${detail}`,
  });
});

test('a record of a newer version says so, and bytes that are no text are refused', () => {
  // `size` is missing too, but the version is compared before the schema is asked, so the newer
  // version is what gets reported.
  expect(codec.read(bytesOf('{"version":2}'))).toEqual({
    status: 'invalid-preserved',
    code: 'NEWER_RECORD',
    message: 'The box record was written by a newer Qiv. Update Qiv to use it.',
  });
  // A quoted string around 0xff, a byte that UTF-8 never uses, makes the fatal decoder throw.
  expect(codec.read(Uint8Array.of(0x22, 0xff, 0x22))).toMatchObject({ code: 'INVALID_RECORD' });
});

test('a written view is read as it was, with settings that this version doesn’t know', () => {
  // `sparkle` is in no schema; it survives because the display schema is a loose object.
  const view = {
    version: 1,
    entryPath: 'a.scad',
    camera: { kind: 'look', direction: [1, 0, 0] },
    display: { lines: false, sparkle: 3 },
  } as const;
  expect(workbenchViewCodec.read(workbenchViewCodec.write(view))).toEqual({
    status: 'current',
    record: view,
  });
});
