/*
 * Fixes how messages write numbers and name values, and which colour notations `toRgb` accepts.
 * Expected texts are literal, while colours are compared as exact fractions of 255.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'vitest';
import { toRgb } from './colours.ts';
import { _formatG, _reprValue, _typeName } from './text.ts';
import { Vector } from './vector.ts';

describe('numbers in messages', () => {
  for (const [value, text, precision] of [
    [0.0001, '0.0001'],
    [0.00001, '1e-05'],
    [123456, '123456'],
    [1234567, '1.23457e+06'],
    [999999.5, '1e+06'],
    [2.5, '3', 1],
    [-2.5, '-3', 1],
    [0.15, '0.1', 1],
    [1e100, '1e+100'],
    [0.1 + 0.2, '0.3'],
    [-0, '-0'],
    [-Infinity, '-inf'],
    [Number.NaN, 'nan'],
  ] as const) {
    // Rows without a precision pass undefined, so the default of 6 applies. Ties go away from zero
    // here, unlike in `_generalText` by default: 2.5 gives 3. The double nearest 0.15 lies just
    // below it, hence 0.1.
    test(`${value} is "${text}"`, () => assert.equal(_formatG(value, precision), text));
  }
});

test('values are named by their class or a plain word', () => {
  const values = [new Vector(), {}, [], 'text', 5, null, () => 0];
  assert.deepEqual(values.map(_typeName), [
    'Vector',
    'record',
    'list',
    'string',
    'number',
    'missing value',
    'function',
  ]);
  // Null is written as itself, because `_reprValue` handles it before it asks `_typeName`, which
  // would say "missing value".
  assert.equal(_reprValue(['a', 0.5, null, new Vector()]), "['a', 0.5, null, a Vector]");
});

describe('colours', () => {
  const steelBlue = [70 / 255, 130 / 255, 180 / 255];
  for (const color of ['Steel Blue', '#4682b4', '4682B4', [70, 130, 180], steelBlue] as const) {
    test(`${String(color)} is steel blue`, () => assert.deepEqual(toRgb(color), steelBlue));
  }

  test('three digits stand for six', () => {
    assert.deepEqual(toRgb('#48b'), toRgb('#4488bb'));
  });

  test('channels up to 1 are fractions', () => {
    assert.deepEqual(toRgb([1, 1, 1]), [1, 1, 1]);
    assert.deepEqual(toRgb([2, 0, 0]), [2 / 255, 0, 0]);
  });

  // 'constructor' is a name that plain objects inherit, so a lookup that follows the prototype
  // would find something for it.
  for (const wrong of ['#4682b', 'steelblu', 'constructor', '']) {
    test(`"${wrong}" is none`, () => {
      assert.throws(() => toRgb(wrong), {
        name: 'RangeError',
        message: `unknown color '${wrong}'`,
      });
    });
  }
});
