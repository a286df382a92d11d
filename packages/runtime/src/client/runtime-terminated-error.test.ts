/*
 * Checks the sentence that hostExitMessage makes of a host's exit, and which records
 * readResourceLimit accepts or turns down.
 */
import { expect, test } from 'vitest';
import { readResourceLimit } from './resource-limit.ts';
import { hostExitMessage } from './runtime-terminated-error.ts';

// The third row shows the order of causes: the blank first line of stderrTail is skipped, `no
// disk` is trimmed and wins over the reason `other`.
test.each([
  [{ phase: 'session', exitCode: 1 }, 'The runtime host exited unexpectedly (exit code 1).'],
  [{ phase: 'startup' }, 'The runtime host failed to start (exit code unknown).'],
  [
    { phase: 'startup', exitCode: 1, stderrTail: '\n  no disk\nat x', reason: 'other' },
    'The runtime host failed to start (exit code 1): no disk.',
  ],
  [
    { phase: 'startup', exitCode: 1, reason: 'no port' },
    'The runtime host failed to start (exit code 1): no port.',
  ],
] as const)('%j is told', (exit, message) => {
  expect(hostExitMessage(exit)).toBe(message);
});

const limit = { limit: 'x', unit: 'By', maximum: 1, origin: 'default' };

test('a resource limit is read without what does not belong to it', () => {
  // The value 5 has no place beside the kind `unknown`, so it must vanish, as must `path`.
  const demand = { kind: 'unknown', value: 5 };
  expect(readResourceLimit({ ...limit, demand, path: '/home' })).toEqual({
    ...limit,
    demand: { kind: 'unknown' },
  });
});

/**
 * Rows that spread this demand change one other member each.
 */
const demand = { kind: 'measured', value: 1 };
test.each([
  null,
  limit,
  { ...limit, demand, maximum: Infinity },
  { ...limit, demand, origin: 'moon' },
  { ...limit, demand, unit: 'B'.repeat(1000) },
  { ...limit, demand: { kind: 'measured' } },
])('%j is no resource limit', (record) => {
  expect(readResourceLimit(record)).toBeUndefined();
});
