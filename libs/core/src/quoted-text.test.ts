import { expect, test } from 'vitest';
import { quotedText } from './quoted-text.ts';

test.each([
  ["it's", `"it's"`],
  [`it's "so"`, String.raw`'it\'s "so"'`],
  ['a\\b\n\u0007\u00ad', String.raw`'a\\b\n\x07\xad'`],
])('quotes %j so that all of it can be read', (text, quoted) => {
  expect(quotedText(text)).toBe(quoted);
});
