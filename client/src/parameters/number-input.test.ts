/*
 * Checks how typed text and limits together lead to a number, a problem or, for an empty field,
 * neither.
 */
import { expect, test } from 'vitest';
import { readField, type NumberLimits } from './number-input.tsx';

// `isWhole` also makes thousands expected unless told otherwise, so “128.000” is ambiguous there
// but plainly 128 without limits.
test.each<[text: string, limits: NumberLimits, read: ReturnType<typeof readField>]>([
  ['', { min: 1 }, {}],
  ['0,2', {}, { value: 0.2 }],
  ['0.2 mm', {}, { problem: 'Only the number, please.' }],
  ['0,8', { min: 1, max: 600 }, { problem: 'At least 1, please.' }],
  ['601', { min: 1, max: 600 }, { problem: 'At most 600, please.' }],
  ['0', { above: 0 }, { problem: 'More than 0, please.' }],
  ['2.5', { isWhole: true }, { problem: 'A whole number, please.' }],
  ['128.000', { isWhole: true }, { problem: 'Is this 128 or 128000? Please write it so.' }],
  ['128.000', {}, { value: 128 }],
])('%j in a field with %j is %j', (text, limits, read) => {
  expect(readField(text, limits)).toEqual(read);
});
