/*
 * Checks that the texts required of a file never rule out one that the pattern could match. Each
 * row runs a pattern through `requiredText` and its result through `textFilter`, as a search does
 * before it decodes a file.
 */
import { expect, test } from 'vitest';
import type { GrepOptions } from '../../calls.ts';
import { textFilter } from '../../../derived/text-filter.ts';
import { requiredText } from './required-text.ts';

// In `(a|b)cd{0,2}`, the group and the repeated "d" both become a dot, so only "c" is required:
// "acdc" has it and "ad" doesn't.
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
  ['(a|b)cd{0,2}', {}, 'acdc', true],
  ['(a|b)cd{0,2}', {}, 'ad', false],
  ['(a(b|\\())?c[(d]', {}, 'c(', true],
  ['[a-c]+[^\\]]d', {}, 'd', true],
  ['[a-c]+[^\\]]d', {}, 'a', false],
  ['a|b', {}, 'b', true],
  ['a|b', {}, 'c', false],
  ['a|b*', {}, 'c', true],
  ['a|(b|c)d', {}, 'd', true],
  ['try {|} else', {}, 'try {', true], // without the flag "u", such braces are letters
  ['\\x41', { caseSensitive: true }, 'A', true],
  ['a|b', { fixedStrings: true }, 'b', false],
])('whether %s with %o may match in "%s"', ([pattern, options, text, mayMatch]) => {
  // Where nothing can be required, the result is undefined and any text may match.
  const required = requiredText(pattern, options);
  expect(!required || textFilter(required)(new TextEncoder().encode(text))).toBe(mayMatch);
});

test('expressions with thousands of choices or nested groups go to the matcher as they are', () => {
  // This has 60,001 characters and the other pattern 5,003, both above the limit of 1,000.
  const nested = `${'('.repeat(30_000)}a${')'.repeat(30_000)}`;
  for (const pattern of [nested, 'word|'.repeat(1000) + 'end']) {
    expect(requiredText(pattern, {})).toBeUndefined();
  }
});
