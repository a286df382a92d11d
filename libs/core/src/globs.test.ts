/*
 * Checks matchesGlob in three ways: against paths picked by hand, against regular expressions
 * built from the same parts, and on long paths where such expressions would take too long. The
 * second way walks through 1000 patterns with 120 paths each.
 */
import { expect, test } from 'vitest';
import { matchesGlob } from './globs.ts';

test.for<[pattern: string, matching: string[], others: string[]]>([
  ['src/**/*.kcl', ['src/a.kcl', 'src/x/y/a.kcl', 'src/.kcl'], ['src/a.kclx', 'srcs/a.kcl']],
  ['**/*.tmp', ['a.tmp', 'x/y/a.tmp', '/x/a.tmp'], ['a.tmp/b', 'a.tmpx']],
  ['src/**', ['src/a', 'src/x/y', 'src/'], ['src', 'lib/src/a']],
  ['a**z', ['az', 'a/b/z'], ['a/b']],
  ['a**/z', ['az', 'ab/z', 'a/b/z'], ['abz']],
  ['*', ['', 'a', 'a.b'], ['a/b', '/']],
  ['a*b*c', ['abc', 'axbxbxc'], ['ab/c', 'acb']],
  ['a?c', ['abc', 'a𝛼c'], ['a/c', 'ac', 'abbc']],
  ['[ab]{c,d}!(e)|.$', ['[ab]{c,d}!(e)|.$'], ['a', 'ac']],
  ['', [''], ['a']],
])('"%s"', ([pattern, matching, others]) => {
  // The filter keeps the order, so this fails both when a matching path is missing and when one of
  // the others gets through.
  expect([...matching, ...others].filter((path) => matchesGlob(path, pattern))).toEqual(matching);
});

test('agrees with the regular expression that says the same', () => {
  const parts = ['a', 'b', '/', '*', '**', '**/', '?'];
  const expressions = new Map([
    ['*', '[^/]*'],
    ['**', '[^]*'],
    ['**/', '(?:[^/]*/)*'],
    ['?', '[^/]'],
  ]);
  // Writes a number in base letters.length, lowest digit first, with the letters as digits. With
  // the seven parts, 9 gives "/" (9 % 7 = 2) and then "b" (1), so "/b"; 0 gives the empty text.
  const textOf = (letters: readonly string[], number: number): string =>
    number === 0
      ? ''
      : letters[number % letters.length]! + textOf(letters, Math.floor(number / letters.length));
  for (let number = 0; number < 1000; number += 1) {
    const pattern = textOf(parts, number);
    const source = pattern.replaceAll(/\*\*\/|\*\*|\*|\?/g, (token) => expressions.get(token)!);
    const expression = new RegExp(`^${source}$`, 'u');
    for (let path = 0; path < 120; path += 1) {
      const text = textOf(['a', 'b', '/'], path);
      if (matchesGlob(text, pattern) !== expression.test(text)) {
        throw new Error(`"${pattern}" and "${text}"`);
      }
    }
  }
});

// The first pattern has 12 tokens and the path 200 characters, which makes 2400 steps in the loops
// of extend and advance.
test('answers at once where an expression would run for minutes', () => {
  const name = 'a'.repeat(200);
  expect(matchesGlob(name, '*a*a*a*a*a*b')).toBe(false);
  expect(matchesGlob(`${'a/'.repeat(100)}a`, `${'**/'.repeat(50)}b`)).toBe(false);
});
