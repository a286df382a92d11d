/*
 * Checks what is pushed out and that owners don't share.
 */
import { expect, test } from 'vitest';
import { keptLastOf } from './kept-last.ts';

test('what was set last is kept, for each owner apart', () => {
  const keptOf = keptLastOf<object, string, number>(2);
  const [one, other] = [{}, {}];
  // Setting "a" again moves it behind "b", so "c" pushes out "b".
  for (const [index, key] of ['a', 'b', 'a', 'c'].entries()) keptOf(one).set(key, index);
  keptOf(other).set('d', 4);
  expect([...keptOf(one)]).toEqual([
    ['a', 2],
    ['c', 3],
  ]);
  expect([...keptOf(other).keys()]).toEqual(['d']);
});
