/*
 * Checks how typed text becomes a number with a unit, and how numbers and units are converted,
 * rounded and written back. Reading gets its locale as an option where the outcome depends on it.
 * Writing has no such option and follows the machine's locale, so the expected texts with decimals
 * need one that writes a point.
 */
import { expect, test } from 'vitest';
import {
  convertNumber,
  nearestMultiple,
  readNumber,
  showNumber,
  showUnit,
} from './typed-number.ts';

// The unit in the second column counts only where the text names none, as in "0.5". It also
// decides what a mark means: 30' is in feet for a length, but not for an angle. A sign covers the
// whole mixed number: -1-3/4 is -(1 + 0.75).
test.each([
  ['25', 'mm', { value: 25, unit: 'mm' }],
  [' 2.5cm ', 'mm', { value: 2.5, unit: 'cm' }],
  ['1/2 in', 'mm', { value: 0.5, unit: '[in_i]' }],
  ['2 1/2 in', 'mm', { value: 2.5, unit: '[in_i]' }],
  ['-1-3/4"', 'mm', { value: -1.75, unit: '[in_i]' }],
  ['3"', 'mm', { value: 3, unit: '[in_i]' }],
  ['1½”', 'mm', { value: 1.5, unit: '[in_i]' }],
  ['2 Inches', 'mm', { value: 2, unit: '[in_i]' }],
  ["5'", 'mm', { value: 5, unit: '[ft_i]' }],
  ["30'", 'deg', { value: 30, unit: "'" }],
  ['10 thou', 'mm', { value: 10, unit: '[mil_i]' }],
  ['2 Mm', 'mm', { value: 2, unit: 'mm' }], // no 2,000 km
  ['90 Grad', 'deg', { value: 90, unit: 'deg' }],
  ['1.5 radians', 'deg', { value: 1.5, unit: 'rad' }],
  ['0.5', 'in', { value: 0.5, unit: '[in_i]' }],
  ['45°', 'deg', { value: 45, unit: 'deg' }],
  ['-1e3', '1', { value: -1000, unit: '1' }],
  ['2 kg', 'mm', { value: 2, unit: 'kg' }], // whether it fits is said by whoever takes the value
  ['2 bananas', '1', { problem: 'Qiv can’t read “2 bananas” as a number.' }],
  [
    '5 ft 6 in',
    'mm',
    { problem: 'Qiv can’t read “5 ft 6 in” as a number. Write it like “2.5 cm” or “1/2 in”.' },
  ],
  ['', 'mm', { problem: 'There has to be a number here.' }],
])('%j is read as %j', (text, unit, number) => {
  expect(readNumber(text, unit)).toEqual(number);
});

/**
 * These have to match the beginnings that the pattern below cuts out of the problems.
 */
const [asked, refused] = ['Is this', 'Qiv can’t read'];

// Only one to three digits without a leading zero can stand before a thousands separator, so
// "0,125" and "1234,567" are never asked about.
test.each<[text: string, withPoint: number | string, withComma: number | string]>([
  ['3.175', 3.175, 3.175],
  ['3,175', asked, 3.175],
  ['-1,250 mm', asked, -1.25],
  ['0,125', 0.125, 0.125],
  ['12,5', 12.5, 12.5],
  ['1234,567', 1234.567, 1234.567],
  ['1,234.5', 1234.5, 1234.5],
  ['1.234,5', 1234.5, 1234.5],
  ['1,234,567', 1234567, 1234567],
  ['1 250', 1250, 1250],
  ['1\u202f234,5', 1234.5, 1234.5],
  ['−0,5', -0.5, -0.5],
  ['０．２', 0.2, 0.2],
  ['３，１７５', asked, 3.175],
  ['1,5/2', 0.75, 0.75],
  ['1 2345', refused, refused],
])('%j is %j where people write 2.5, and %j where they write 2,5', (text, withPoint, withComma) => {
  const read = (locale: string) => {
    const number = readNumber(text, 'mm', { locale });
    return 'problem' in number
      ? /^Is this|^Qiv can’t read/.exec(number.problem)?.[0]
      : number.value;
  };
  expect(['en', 'ja', 'de', 'fr'].map(read)).toEqual([withPoint, withPoint, withComma, withComma]);
});

// Three digits that end in 0 look like thousands; "3.175" doesn't, and "12.5" has too few digits.
test.each([
  ['12.000', 'Is this 12 or 12000? Please write it so.'],
  ['12,500', 'Is this 12.5 or 12500? Please write it so.'],
  ['12.5', 12.5],
  ['3.175', 3.175], // whoever is asked could only type it again
])('where thousands are likely, %s gives %j in each language', (text, expected) => {
  for (const locale of ['en', 'de', 'fr', 'ja']) {
    const number = readNumber(text, '1', { expectsThousands: true, locale });
    expect('problem' in number ? number.problem : number.value).toBe(expected);
  }
});

test('numbers are shown without the rounding errors of conversions', () => {
  expect(showNumber(0.1 + 0.2)).toBe('0.3');
});

test.each([
  [120, '[in_i]', '4.724'],
  [152.4, '[in_i]', '6'],
  [1234.56, 'm', '1.23456'],
  [0.5, 'cm', '0.05'],
  [120.123456, 'mm', '120.123456'],
])('%d mm are shown in %s as %s', (value, inputUnit, written) => {
  expect(showNumber(value, { unit: 'mm', inputUnit })).toBe(written);
});

// -5.2 / 0.25 is -20.8, which rounds to -21 steps.
test.each([
  [152.4, 1, 152],
  [0.31, 0.1, 0.3],
  [-5.2, 0.25, -5.25],
])('the multiple nearest to %d of %d is %d', (value, step, multiple) => {
  expect(nearestMultiple(value, step)).toBe(multiple);
});

test.each([
  ['[in_i]', 'in'],
  ['deg', '°'],
  ['mm', 'mm'],
])('the unit %s is shown as %s', (code, written) => {
  expect(showUnit(code)).toBe(written);
});

// A unit of another kind gives undefined instead of throwing, which readNumber uses to recognise
// lengths.
test.each([
  ['[in_i]', 50.8],
  ['cm', 20],
  ['deg', undefined],
  ['kg', undefined],
])('2 %s are %j mm', (unit, millimetres) => {
  expect(convertNumber({ value: 2, unit }, 'mm')).toBe(millimetres);
});
