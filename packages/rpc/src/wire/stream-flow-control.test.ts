/*
 * Checks which stream limits are refused and how unset ones are filled in.
 */
import { expect, test } from 'vitest';
import { resolveStreamFlowControl } from './stream-flow-control.ts';

// 2 ** 53 is one past the largest safe integer. In the last row each number is valid alone, and
// only the pair is refused.
test.each([
  [{ initialCredits: 0 }, 'streamFlowControl.initialCredits'],
  [{ initialCredits: 1.5 }, 'streamFlowControl.initialCredits'],
  [{ maxFrameBytes: 2 ** 53 }, 'streamFlowControl.maxFrameBytes'],
  [
    { maxFrameBytes: 10, maxOwnedBytes: 9 },
    'streamFlowControl.maxOwnedBytes must be at least maxFrameBytes.',
  ],
])('%o is refused', (settings, message) => {
  expect(() => resolveStreamFlowControl(settings)).toThrow(RangeError);
  expect(() => resolveStreamFlowControl(settings)).toThrow(message);
});

test('unset settings take their defaults', () => {
  const defaults = resolveStreamFlowControl();
  // An explicit `undefined` must count as unset.
  expect(resolveStreamFlowControl({ initialCredits: 3, maxFrameBytes: undefined })).toEqual({
    ...defaults,
    initialCredits: 3,
  });
});
