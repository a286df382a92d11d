/*
 * Checks joining two edits of one base, and the changes that turn one text into another without
 * moving the cursor off its word.
 */
import { Text, ChangeSet } from '@codemirror/state';
import { expect, test } from 'vitest';
import { changesBetween, mergeEdits } from './merge-edits.ts';

/**
 * Each word becomes a line, and a space at the end becomes the last line break.
 */
const lines = (text: string) => text.replaceAll(' ', '\n');

test.each([
  ['the same line', ['a b c ', 'a B c ', 'a bb c '], [2]],
  ['a line of several', ['a b c d ', 'A B C d ', 'a b cc d '], [3]],
  ['a line below new ones', ['a b c ', 'x y a b C ', 'a b cc '], [5]],
  ['new lines at one place', ['a b ', 'a x b ', 'a y b '], [2]],
  ['two places', ['a b c ', 'A b C ', 'aa b cc '], [1, 3]],
])('names the line where both changed %s', (_, [base = '', ours = '', theirs = ''], numbers) => {
  const sides = { base: lines(base), ours: lines(ours), theirs: lines(theirs) };
  expect(mergeEdits(sides)).toEqual({ lines: numbers });
});

test('edits near the top of a very long text come together', () => {
  // The 100,000 equal lines at the end are dropped before comparing, which leaves three lines a
  // side.
  const long = (first: string) => lines(`${first} ${'g1 g2 '.repeat(50_000)}`);
  const sides = { base: long('a b c'), ours: long('A b c'), theirs: long('a b C') };
  expect(mergeEdits(sides)).toEqual({ text: long('A b C') });
});

test.each([
  ['a b c ', 'x a b C ', 'b'],
  ['a word c ', 'A word2 c ', 'word'],
  ['a b c ', 'a b c d', 'c'],
  ['a b ', 'b ', 'b'],
  ['one two', 'one two three', 'one'],
  ['', 'a b ', ''],
])('makes %j into %j and leaves a cursor after %j there', (before, after, word) => {
  const [old, wanted] = [lines(before), lines(after)];
  const changes = ChangeSet.of(changesBetween(old, wanted), old.length);
  expect(changes.apply(Text.of(old.split('\n'))).toString()).toBe(wanted);
  // For `word` and `word2`, only the `2` is inserted, right at the cursor. Mapping keeps the
  // cursor before it, so `word` still precedes it.
  const cursor = old.indexOf(word) + word.length;
  expect(wanted.slice(0, changes.mapPos(cursor)).endsWith(word)).toBe(true);
});
