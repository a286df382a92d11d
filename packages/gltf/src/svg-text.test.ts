/*
 * Checks the rounding of numbers, the escaping of attribute texts and the lookup of dash patterns.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { escapeSvgAttribute, formatSvgNumber, strokeDashArray } from './svg-text.ts';

test('numbers of drawings are short and without exponents', () => {
  const written = [10, 0.1 + 0.2, -0, -1e-9, 1 / 3, 1e-6].map(formatSvgNumber);
  assert.deepEqual(written, ['10', '0.3', '0', '0', '0.333333', '0.000001']);
});

test('a text stays within its attribute', () => {
  // Replacing the ampersand after the others would turn &quot; into &amp;quot;.
  assert.equal(escapeSvgAttribute('"><a & b>'), '&quot;&gt;&lt;a &amp; b&gt;');
});

test('only dotted and dashed strokes have dashes', () => {
  // An inherited name such as toString must not pass for a stroke type.
  const strokes = ['dots', 'dashes', 'solid', 'toString', undefined].map(strokeDashArray);
  assert.deepEqual(strokes, ['1 2', '5 5', undefined, undefined, undefined]);
});
