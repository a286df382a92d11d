/*
 * Checks which quote is chosen and what gets escaped.
 */
import { expect, test } from 'vitest';
import { quotedCharacters, quotedText } from './quoted-text.ts';

// Double quotes are used only around a text with single ones and no double ones.
test.each([
  ["it's", `"it's"`],
  [`it's "so"`, String.raw`'it\'s "so"'`],
  ['a\\b\n\u0007\u00ad', String.raw`'a\\b\n\x07\xad'`],
])('quotes %j so that all of it can be read', (text, quoted) => {
  expect(quotedText(text)).toBe(quoted);
});

test('characters without looks are written out', () => {
  expect(quotedCharacters('\ufeffŁ 小\u200b\u00a0\r')).toBe(String.raw`"\ufeffŁ 小\u200b\u00a0\r"`);
});
