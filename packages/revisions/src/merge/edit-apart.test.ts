/*
 * Each case gives a base, our text and their text as words, one word to a line, and checks what
 * remains when only the edit from base to theirs is carried over to ours.
 */
import { expect, test } from 'vitest';
import { withEditApart } from './edit-apart.ts';

/**
 * "a b" becomes "a\nb\n", while an empty text stays empty instead of becoming one blank line.
 */
const textOf = (lines: string) => lines.replaceAll(' ', '\n') + (lines && '\n');

// Lower case is what was there, "A" and "B" are an agent's lines, and "X" and "Y" are a person's.
test.each<[what: string, base: string, ours: string, theirs: string, text: string]>([
  ['between lines that ours lacks', 'a A B b', 'a b', 'a A X B b', 'a X b'],
  ['beside a line that ours lacks', 'a A b', 'a b', 'a A X b', 'a X b'],
  ['in place of one that ours has otherwise', 'A b', 'a b', 'X b', 'X b'],
  ['where ours has added a line, too', 'a A b', 'a X b', 'a A Y b', 'a X Y b'],
  ['that ours has already', 'a b', 'a X b', 'a X b', 'a X b'],
  ['above a line that both have added', 'a b', 'a X b', 'a Y X b', 'a Y X b'],
  ['that takes a line out', 'a A b c', 'a b c', 'a A c', 'a c'],
  [
    'of one size of two that ours has otherwise',
    'w=3; h=7;',
    'w=2; h=1;',
    'w=4; h=7;',
    'w=4; h=1;',
  ],
])('puts an edit %s', (_what, base, ours, theirs, text) => {
  const sides = { base: textOf(base), ours: textOf(ours), theirs: textOf(theirs) };
  expect(withEditApart(sides)).toBe(textOf(text));
});

test('keeps what ours has in place of a replaced line if that is wanted', () => {
  const sides = { base: textOf('A b'), ours: textOf('a b'), theirs: textOf('X b') };
  // The same texts give "X b" by default; here our "a" stays, above the line that the edit adds.
  expect(withEditApart(sides, 'kept')).toBe(textOf('a X b'));
});
