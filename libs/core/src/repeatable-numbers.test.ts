/*
 * Draws 20,000 numbers in two ways, along one sequence and as the first number of neighbouring
 * sequences, and puts both through the same statistical checks.
 */
import { expect, test } from 'vitest';
import { repeatableNumbers } from './repeatable-numbers.ts';

test('sequences are even, repeat themselves, and have nothing in common with their neighbours', () => {
  const COUNT = 20_000;
  const take = (draw: () => number) => Array.from({ length: COUNT }, draw);
  const firstOfEach = Array.from({ length: COUNT }, (_, index) => repeatableNumbers(7, 1, index)());
  for (const numbers of [take(repeatableNumbers(7)), firstOfEach]) {
    expect(new Set(numbers).size).toBe(COUNT);
    const tenths = Array.from(
      { length: 10 },
      (_, tenth) => numbers.filter((number) => Math.floor(number * 10) === tenth).length,
    );
    // Each tenth must hold more than 1,800 and fewer than 2,200 numbers.
    for (const count of tenths) expect(Math.abs(count - COUNT / 10)).toBeLessThan(COUNT / 100);
    // At index 0, `at(-1)` pairs the first number with the last.
    const products = numbers.map((number, at) => (number - 0.5) * (numbers.at(at - 1)! - 0.5));
    expect(Math.abs(products.reduce((sum, product) => sum + product) / COUNT)).toBeLessThan(0.003);
  }
  expect(take(repeatableNumbers(7, 1, 3))).toEqual(take(repeatableNumbers(7, 1, 3)));
});
