/*
 * Checks that the parsers of start records and leases return undefined for content that deviates
 * in a single point, instead of throwing or repairing it.
 */
import { expect, test } from 'vitest';
import { leaseFileName, parseLeaseRecord } from './lease.ts';
import { formatStartRecord, parseStartRecord } from './start.ts';

// The padded record is still valid JSON, as trailing spaces are allowed; only the limit of 1024
// bytes rejects it.
test.each([
  [formatStartRecord('import'), 'import'],
  ['{"version":2,"origin":"import"}', undefined],
  ['{"version":1,"origin":"import","extra":true}', undefined],
  ['{"version":1,"origin":"other"}', undefined],
  [`${formatStartRecord('create')}${' '.repeat(1024)}`, undefined],
  ['[', undefined],
])('reads %j as the start of a project', (text, origin) => {
  expect(parseStartRecord(Buffer.from(text))).toBe(origin);
});

const lease = { runId: 'a/b', turnId: 't', chatId: 'c', checkoutId: 'live', startedAt: 5 };
const read = (changes: object, name = leaseFileName(lease.runId)) =>
  parseLeaseRecord(name, JSON.stringify({ ...lease, ...changes }));

test('reads leases, also older ones, and nothing that isn’t whole', () => {
  // An older lease names baseRevisionId, which is read as headRevisionId, and a missing attempt
  // counts as 0.
  expect(read({ baseRevisionId: 'r' })).toEqual({ ...lease, attempt: 0, headRevisionId: 'r' });
  expect(read({ executionIds: ['x'] })).toMatchObject({ executionIds: ['x'] });
  for (const changes of [
    { chatId: '' },
    { attempt: -1 },
    { executionIds: ['x', 'x'] },
    { startedAt: null },
  ]) {
    expect(read(changes)).toBeUndefined();
  }
  // The content is whole here, but the file name doesn't belong to its runId.
  expect(read({}, 'other.json')).toBeUndefined();
});
