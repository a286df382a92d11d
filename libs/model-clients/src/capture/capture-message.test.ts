/*
 * Checks how a section that goes wrong is reported, both as an error from withSectionGuidance and
 * as the text from emptySection.
 */
import { CodedError } from '@zorlen/core';
import { expect, test } from 'vitest';
import { withSectionGuidance } from './capture-message.ts';
import { emptySection } from './section-planes.ts';

test('a cut is blamed for its own failures only', async () => {
  const fail = (error: Error) =>
    withSectionGuidance({ plane: 'xy', offset: 1 }, async () => {
      throw error;
    });
  await expect(fail(new Error('open mesh'))).rejects.toThrow('xy section at 1 m could not be');
  const tooLarge = new CodedError('RESULT_TOO_LARGE', 'Too many accessors.');
  // Compares by identity: the error must come through unwrapped, with its code intact.
  await expect(fail(tooLarge)).rejects.toBe(tooLarge);
});

test('a cut beside the model says where the model is', () => {
  // The bounds are divided by 1000 before the comparison, so 30 becomes 0.03 m. An xz cut at 5
  // keeps what lies beyond y 5, which is nothing.
  const bounds = { min: [0, 0, 0], max: [40, 30, 20], uncertainty: 0 } as const;
  expect(emptySection({ plane: 'xz', offset: 5 }, bounds)).toBe(
    'Nothing is left of the model: it lies at y 0 to 0.03 m, and the offset is in metres.',
  );
  expect(emptySection({ plane: 'xy', offset: 5 }, bounds)).toBeUndefined(); // all of it is left
  expect(emptySection({ plane: 'yz', offset: -5 }, bounds)).toContain('x 0 to 0.04 m');
});
