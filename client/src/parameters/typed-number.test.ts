import { expect, test } from 'vitest';
import {
  convertNumber,
  nearestMultiple,
  readNumber,
  showNumber,
  showUnit,
} from './typed-number.ts';

test.each([
  ['25', 'mm', { value: 25, unit: 'mm' }],
  [' 2.5cm ', 'mm', { value: 2.5, unit: 'cm' }],
  ['1/2 in', 'mm', { value: 0.5, unit: '[in_i]' }],
  ['2 1/2 in', 'mm', { value: 2.5, unit: '[in_i]' }],
  ['-1-3/4"', 'mm', { value: -1.75, unit: '[in_i]' }],
  ['62,5', 'mm', { value: 62.5, unit: 'mm' }],
  ['1,250', 'mm', { value: 1250, unit: 'mm' }],
  ['3"', 'mm', { value: 3, unit: '[in_i]' }],
  ['45°', 'deg', { value: 45, unit: 'deg' }],
  ['-1e3', '1', { value: -1000, unit: '1' }],
  ['2 kg', 'mm', { value: 2, unit: 'kg' }], // whether it fits is said by whoever takes the value
  ['2 bananas', 'mm', undefined],
  ['', 'mm', undefined],
])('%j is read as %j', (text, unit, number) => {
  expect(readNumber(text, unit)).toEqual(number);
});

test.each([
  ['2,5', 2.5],
  ['0.125', 0.125],
  ['12.345 mm', 12.345],
  ['1.234,5', 1234.5],
])('where people write 2,5, %s is read as %d', (text, value) => {
  expect(readNumber(text, 'mm', 'de')).toEqual({ value, unit: 'mm' });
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

test.each([
  ['[in_i]', 50.8],
  ['cm', 20],
  ['deg', undefined],
  ['kg', undefined],
])('2 %s are %j mm', (unit, millimetres) => {
  expect(convertNumber({ value: 2, unit }, 'mm')).toBe(millimetres);
});
