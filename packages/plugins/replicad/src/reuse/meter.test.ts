/*
 * Ranks metered operations by a faked clock that moves on only while an operation computes.
 */
import { expect, test, vi } from 'vitest';
import type { OperationHooks } from '../library/operation-hooks.ts';
import { meterOperations } from './meter.ts';

test('the operations are told that took longest, with what they took when they failed', () => {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  const run = { operation: ({ compute }) => compute() } as OperationHooks;
  const { cache, costliest } = meterOperations(run);
  const times = { fuse: [5, 7.26], cut: [1], fillet: [30], shell: [2], draft: [4] };
  for (const [op, elapsed] of Object.entries(times)) {
    for (const time of elapsed) {
      const compute = () => {
        now += time;
        if (op === 'fillet') throw new Error('too large');
      };
      const call = () => cache.operation({ op, args: [], compute, deterministicErrors: true });
      if (op === 'fillet') expect(call).toThrow('too large');
      else call();
    }
  }
  // The two runs of fuse add up to 5 + 7.26 = 12.26, rounded to 12.3. The fillet counts with its
  // 30 although it threw, and the limit of 3 leaves out shell with 2 and cut with 1.
  expect(costliest(3)).toEqual([
    { operation: 'fillet', elapsed: 30, calls: 1 },
    { operation: 'fuse', elapsed: 12.3, calls: 2 },
    { operation: 'draft', elapsed: 4, calls: 1 },
  ]);
});
