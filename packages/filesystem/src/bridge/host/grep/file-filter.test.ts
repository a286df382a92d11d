/*
 * Checks that the filter rules a file out only when it lacks text every match needs; `true` merely
 * sends it on to the matcher. So 'a|b' as an expression lets "b" through, but as fixed text it
 * doesn't.
 */
import { expect, test } from 'vitest';
import type { GrepOptions } from '../../calls.ts';
import { fileFilter } from './file-filter.ts';

test.for<[pattern: string, options: GrepOptions, text: string, mayMatch: boolean]>([
  ['width', {}, 'WIDTH', true],
  ['width', {}, 'height', false],
  ['width', { caseSensitive: true }, 'WIDTH', false],
  ['disk', {}, 'di\u017f\u212a', true], // these two letters match "s" and "k"
  ['\u00e9t\u00e9', {}, '\u00c9T\u00c9', true],
  ['\\bcolou?r\\s*=', {}, 'color=', true],
  ['\\bcolou?r\\s*=', {}, 'cool=', false],
  ['fn\\(a', {}, 'fn(a', true],
  ['fn(a)?', {}, 'fn', true],
  ['a|b', {}, 'b', true],
  ['\\x41', { caseSensitive: true }, 'A', true],
  ['a|b', { fixedStrings: true }, 'b', false],
])('whether %s with %o may match in "%s"', ([pattern, options, text, mayMatch]) => {
  expect(fileFilter(pattern, options)(new TextEncoder().encode(text))).toBe(mayMatch);
});
