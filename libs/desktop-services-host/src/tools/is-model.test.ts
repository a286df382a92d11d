/*
 * Checks which script texts `isModel` takes for models, and that long runs of blank lines don't
 * stall it.
 */
import { expect, test } from 'vitest';
import { isModel } from './is-model.ts';

// A leading byte order mark counts as a blank.
test.each([
  ['\n\n  export const main = () => 1;', true],
  ['\uFEFFexport default () => 1;', true],
  ['export const lid = () => 1;', false],
])('%j is a model: %s', (text, expected) => {
  expect(isModel('a.js', text)).toBe(expected);
});

test.each(['\n', '\r\n', '\u2028'])(
  'a million blank lines of a model that got stuck are looked at in one go (%j)',
  (end) => {
    expect(isModel('a.js', end.repeat(1_000_000))).toBe(false);
  },
);
