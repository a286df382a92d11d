/*
 * Covers where a record lies, how it is written and what is refused. The round trip goes from text
 * to record to bytes and back. The table of findings hands objects straight to the schema, while
 * the last table gives broken bytes to both readers: one returns the error, the other throws it.
 */
import { sameBytes } from '@zorlen/core';
import { expect, test } from 'vitest';
import { fileParameterEntrySchema } from './record-schema.ts';
import {
  parameterEntryPath,
  readParameterRecord,
  requireParameterRecord,
  serializeParameterRecord,
} from './record.ts';

const bytesOf = (text: string) => new TextEncoder().encode(text);

test('keeps a record in a file beside the entry’s path', () => {
  expect(parameterEntryPath('src/arm.ts')).toBe('.qiv/parameters/src/arm.ts.json');
  expect(() => parameterEntryPath('../arm.ts')).toThrow();
});

// The record starts as JSON text because "__proto__" in an object literal would set the prototype,
// while `JSON.parse` makes it an ordinary member.
test('writes equal records as equal bytes and reads back every name', () => {
  const text =
    '{"groups":{"__proto__":{"values":{"__proto__":1,"b":2,"a":3}},"x":{"values":{}}},"activeGroup":"__proto__"}';
  const record = requireParameterRecord(bytesOf(text));
  const bytes = serializeParameterRecord(record);
  const { groups, activeGroup } = record;
  // `Object.fromEntries` defines own members, so the group "__proto__" survives the reversal.
  const reordered = Object.fromEntries(Object.entries(groups).toReversed());
  expect(serializeParameterRecord({ activeGroup, groups: reordered })).toEqual(bytes);
  expect(JSON.parse(new TextDecoder().decode(bytes))).toEqual(JSON.parse(text));
  // `JSON.stringify` writes own members only, so finding the name in the text proves that it is
  // still one at both levels.
  expect(JSON.stringify(requireParameterRecord(bytes))).toContain(
    '"__proto__":{"values":{"__proto__":1',
  );
});

/**
 * A valid record with one group; `members` comes last, so a case can replace even `values`.
 */
const group = (members: object) => ({
  activeGroup: 'a',
  groups: { a: { values: {}, ...members } },
});

// Expected findings are keyed by their path, joined with spaces. The mapped pair covers a source
// unit whose chosen unit is missing and one whose chosen unit differs.
test.for<[record: unknown, findings: Record<string, string>]>([
  [group({ units: { '/width': 'mm' } }), {}],
  [group({ units: { '/width': 'mm' }, sourceUnits: { '/width': 'mm' } }), {}],
  [
    { activeGroup: 'a', groups: {} },
    {
      groups: 'Expected at least one parameter group',
      activeGroup: 'Active parameter group does not exist',
    },
  ],
  [
    { ...group({}), activeGroup: 'toString' },
    { activeGroup: 'Active parameter group does not exist' },
  ],
  ...[{}, { units: { '/width': 'cm' } }].map((units): [unknown, Record<string, string>] => [
    group({ ...units, sourceUnits: { '/width': 'mm' } }),
    {
      'groups a sourceUnits /width':
        'A source unit must equal the chosen unit for the same pointer',
    },
  ]),
  [group({ values: [] }), { 'groups a values': 'Expected an object of parameter values' }],
])('finds in the record %j: %j', ([record, expected]) => {
  // A valid record has no error, so its list is empty and must equal {}.
  const issues = fileParameterEntrySchema.safeParse(record).error?.issues ?? [];
  const found = issues.map(({ path, message }) => [path.join(' '), message]);
  expect(Object.fromEntries(found)).toEqual(expected);
});

// A string must equal the whole error, a pattern need only match. One byte over 4 MiB is refused
// before decoding, whereas the 500 nested lists are valid JSON and fail only at the bounds check.
test.for<[name: string, bytes: Uint8Array, error: string | RegExp]>([
  ['nothing', bytesOf(''), /end of JSON input/],
  ['half a record', bytesOf('{"activeGroup":"a","gro'), /JSON/],
  [
    'a conflict of a merge',
    bytesOf('{\n<<<<<<< HEAD\n"a": 1\n=======\n"a": 2\n>>>>>>> other\n}'),
    /^Git has left a conflict in them\. .*\(line 2 column 1\)$/,
  ],
  ['no text', Uint8Array.of(0xff, 0xfe, 0x00), /utf-8/],
  ['more than fits', new Uint8Array(4 * 1024 * 1024 + 1), 'PARAMETER_RECORD_BYTE_LIMIT'],
  ['a tower', bytesOf('['.repeat(500) + ']'.repeat(500)), 'PARAMETER_RECORD_LIMIT'],
  ['another document', bytesOf('{"activeGroup":"a","groups":{"a":{}}}'), /^\/groups\/a\/values: /],
])('keeps the bytes of a file that holds %s', ([, bytes, error]) => {
  const read = readParameterRecord(bytes);
  expect(read.status).toBe('invalid-preserved');
  // The result must own its bytes: equal content in another array, so later changes to the
  // caller's array can't reach it.
  expect(read.bytes === bytes).toBe(false);
  expect(sameBytes(read.bytes, bytes)).toBe(true);
  const refusal = { code: 'INVALID_RECORD', applicationState: 'known-not-applied' };
  expect(() => requireParameterRecord(bytes)).toThrow(expect.objectContaining(refusal));
  // The cast is needed because `expect` on the status doesn't narrow the union.
  const { error: found } = read as { error: string };
  if (typeof error === 'string') expect(found).toBe(error);
  else expect(found).toMatch(error);
});
