/*
 * Checks the counts of added and removed lines, with mixed line breaks and texts that end with or
 * without one.
 */
import { expect, test } from 'vitest';
import { changedLines } from './changed-lines.ts';

const lines = Array.from({ length: 188 }, (_, index) => `width${index} = ${index};\n`);
const text = lines.join('');

test.each([
  ['a new file', '', 'a\nb\nc\n', 3, 0],
  ['a deleted one', 'a\nb', '', 0, 2],
  ['two lines of many', text, text.replace('= 3;', '= 4;').replace('= 180;', '= 9;'), 2, 2],
  ['a line in between', 'a\r\nc\r\n', 'a\nb\nc\n', 1, 0],
  ['a line at the end', 'a\n', 'a\nb\n', 1, 0],
  ['the same', text, text, 0, 0],
])('counts the lines of %s', (_, before, after, added, removed) => {
  expect(changedLines(before, after)).toEqual({ added, removed });
});
