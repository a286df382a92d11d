/*
 * Feeds settleOperation one way of ending after another and compares the whole settlement. Each
 * row pairs a value or a throw with an optional stop code, which the test turns into a signal that
 * is already aborted. The expected object also holds the root's operation and id, so a lost or
 * changed id fails every row.
 */
import { expect, test } from 'vitest';
import { abortReason } from '../../contracts/document-abort.ts';
import { stopErrorOf } from '../stop-reasons.ts';
import { settleOperation, type WorkEnd } from './settlement.ts';

const issuesOf = (...issues: readonly (readonly [severity: string, code: string])[]) => ({
  value: { success: false, issues: issues.map(([severity, code]) => ({ severity, code })) },
});
const thrown: WorkEnd = { error: Object.assign(new Error('out of range'), { code: 'E_RANGE_2' }) };

// The same throw appears in three rows: alone it is told with its own code, but once the signal is
// aborted the code is dropped and only the reason for the stop counts.
test.each<[name: string, end: WorkEnd, stop: number | undefined, settlement: object]>([
  ['succeeds', { value: { success: true } }, undefined, { outcome: 'succeeded' }],
  ['answers nothing', { value: undefined }, undefined, { outcome: 'cancelled' }],
  [
    'finds faults',
    issuesOf(['warning', 'A'], ['error', 'B']),
    undefined,
    { outcome: 'issue', errorType: 'B' },
  ],
  ['only warns', issuesOf(['warning', 'A']), undefined, { outcome: 'issue', errorType: 'A' }],
  ['fails without a word', issuesOf(), undefined, { outcome: 'issue' }],
  ['throws', thrown, undefined, { outcome: 'failed', errorType: 'E_RANGE_2' }],
  ['is out of date', thrown, abortReason.superseded, { outcome: 'cancelled' }],
  ['takes too long', thrown, abortReason.timeout, { outcome: 'timed-out' }],
])('an operation that %s is told so', (_, end, stop, settlement) => {
  const signal =
    stop === undefined ? new AbortController().signal : AbortSignal.abort(stopErrorOf(stop));
  const root = { operation: 'evaluate', operationId: 'a' } as const;
  expect(settleOperation(root, end, signal)).toEqual({ ...root, ...settlement });
});
