/*
 * Pins the texts that numbers take and the words that read as numbers. Literal cases sit where a
 * form changes; a loop then compares `_roundedDigits` and its shortcut with `roundPlainly`. Both
 * use `_exactDigits`, so that comparison is about rounding, not about the expansion.
 */
import { expect, test } from 'vitest';
import {
  _exactDigits,
  _exponentText,
  _float,
  _generalText,
  _roundedDigits,
  _shortestText,
} from './numbers.ts';

// Ties go to the even digit: without decimals 2.5 gives 2 and 3.5 gives 4. 999999.5 carries to
// 1000000, so its exponent reaches the precision of 6 and the exponent form takes over.
test('numbers have one text in each form', () => {
  const cases = [
    [_exponentText(0.5), '5.000000e-01'],
    [_exponentText(-0), '-0.000000e+00'],
    [_exponentText(0, 0), '0e+00'],
    [_exponentText(1e-310), '1.000000e-310'],
    [_exponentText(2.5, 0), '2e+00'],
    [_exponentText(3.5, 0), '4e+00'],
    [_exponentText(12345, 3), '1.234e+04'],
    [_exponentText(-Infinity), '-inf'],
    [_generalText(0.0001), '0.0001'],
    [_generalText(0.00001), '1e-05'],
    [_generalText(100000), '100000'],
    [_generalText(1000000), '1e+06'],
    [_generalText(999999.5), '1e+06'],
    [_generalText(1234567), '1.23457e+06'],
    [_generalText(123456789, 12), '123456789'],
    [_generalText(1 / 3, 12), '0.333333333333'],
    [_generalText(2.675, 3), '2.67'],
    [_generalText(0.125, 2), '0.12'],
    [_generalText(0.375, 2), '0.38'],
    [_generalText(-0), '-0'],
    [_generalText(-20.5), '-20.5'],
    [_generalText(1200), '1200'],
    [_generalText(7, 0), '7'],
    [_generalText(NaN), 'nan'],
    [_shortestText(0.1), '0.1'],
    [_shortestText(123), '123.0'],
    [_shortestText(-12.5), '-12.5'],
    [_shortestText(0.0001), '0.0001'],
    [_shortestText(0.00015), '0.00015'],
    [_shortestText(0.00001), '1e-05'],
    [_shortestText(1e16), '1e+16'],
    [_shortestText(9999999999999998), '9999999999999998.0'],
    [_shortestText(5e-324), '5e-324'],
    [_shortestText(-0), '-0.0'],
  ];
  expect(cases.map(([text]) => text)).toEqual(cases.map(([, expected]) => expected));
});

/** Rounds the whole expansion, without the shortcut for values that lie between no two texts. */
function roundPlainly(value: number, count: number): string {
  const { digits, exponent } = _exactDigits(value);
  const scaled = BigInt(digits.padEnd(count + 1, '0'));
  const unit = 10n ** BigInt(Math.max(digits.length - count, 1));
  const [whole, rest] = [scaled / unit, scaled % unit];
  const isUp = rest * 2n > unit || (rest * 2n === unit && whole % 2n === 1n);
  const kept = String(isUp ? whole + 1n : whole);
  // A carry can add a digit: 99.5 with two digits goes from 99 to 100, is cut to 10, and its
  // exponent rises from 1 to 2.
  return `${kept.slice(0, count)}e${exponent + kept.length - count}`;
}

test('rounding follows the exact value, to even digits where it lies between two', () => {
  for (let index = 0; index < 4000; index += 1) {
    const bits = 1 + (index % 30);
    // The numerator runs from 1 to 65536, so the value is positive, as `_exactDigits` needs. Index
    // 30 gives 40963 / 2 = 20481.5, which five digits round to the even 20482.
    const value = (1 + ((index * 7919) % 65536)) / 2 ** bits; // many are ties
    for (const count of [1, 2, 3, 5, 7]) {
      const { digits, exponent } = _roundedDigits(value, count);
      expect(`${digits}e${exponent}`, `${value} with ${count} digits`).toBe(
        roundPlainly(value, count),
      );
    }
  }
});

test('reads number words, and refuses everything else', () => {
  const words = ['-Infinity', '+inf', 'NaN', '1_000.5e-1', '.5', '3.', '-2E3'];
  expect(words.map(_float)).toEqual([-Infinity, Infinity, NaN, 100.05, 0.5, 3, -2000]);
  // `Number` by itself would read '0x10' as 16 and ' 1' as 1, so the pattern has to refuse them
  // first.
  for (const word of ['1.5x', '', '.', '1__0', '_1', '0x10', '1e', ' 1']) {
    expect(() => _float(word)).toThrow(
      new RangeError(`could not convert string to float: '${word}'`),
    );
  }
});
