import { CodedError } from '@zorlen/core';
import { expect, test } from 'vitest';
import { withSectionGuidance } from './capture-message.ts';

test('a cut is blamed for its own failures only', async () => {
  const fail = (error: Error) =>
    withSectionGuidance({ plane: 'xy', offset: 1 }, async () => {
      throw error;
    });
  await expect(fail(new Error('open mesh'))).rejects.toThrow('xy section at 1 m could not be');
  const tooLarge = new CodedError('RESULT_TOO_LARGE', 'Too many accessors.');
  await expect(fail(tooLarge)).rejects.toBe(tooLarge);
});
