/*
 * Checks that the longest matching extension wins, whatever the name's case.
 */
import { expect, test } from 'vitest';
import { entryFormatOf } from './entry-format.ts';

// Bare `kcl` lacks the dot, so nothing matches.
test.each([
  ['Part.STEP.kcl', 'step.kcl'],
  ['part.kcl', 'kcl'],
  ['kcl', undefined],
])('the format of %s is %s', (filename, format) => {
  expect(entryFormatOf(filename, ['*', 'kcl', '', 'step.kcl'])).toBe(format);
});
