/*
 * Checks how one file's text is split into lines, searched and cut, with bounds of ten characters
 * a line and ten matches so that short texts reach them.
 */
import { expect, test } from 'vitest';
import { matchFileLines, type FileLines } from './match-lines.ts';

function matchesIn(text: string, options: Partial<FileLines> = {}) {
  const bounds = { context: 0, maxLine: 10, maxMatches: 10 };
  return matchFileLines({ path: 'p', text, expression: /foo/iu, ...bounds, ...options });
}

test('a match tells its line and column, and lines end with or without a carriage return', () => {
  // The second "foo" gives no match of its own, as each line is searched once.
  expect(matchesIn('a\r\nxxfoo foo\r\n')).toEqual([
    { path: 'p', line: 2, column: 3, text: 'xxfoo foo' },
  ]);
  // The break at the end leaves an empty third line, which `^$` matches.
  expect(matchesIn('a\r\nfoo\n', { expression: /^$/u })).toMatchObject([{ line: 3 }]);
});

test('lines around a match come with it, each cut, and matching ones too', () => {
  const text = 'foo 345678901\nfoo\nc 3456789012\nd';
  expect(matchesIn(text, { context: 2, maxMatches: 2 })).toEqual([
    { path: 'p', line: 1, column: 1, text: 'foo 345678', before: [], after: ['foo', 'c 34567890'] },
    {
      path: 'p',
      line: 2,
      column: 1,
      text: 'foo',
      before: ['foo 345678'],
      after: ['c 34567890', 'd'],
    },
  ]);
  expect(matchesIn(text, { maxMatches: 1 })).toHaveLength(1);
});
