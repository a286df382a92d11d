/*
 * Checks the reading of typed numbers and quantities, and that stored text survives a round trip.
 * The tables go from the bare number in a locale, through numbers with units, to refusals with
 * their codes and text spans. The last tests feed the output of `formatStoredQuantity` back into
 * `parseInput`.
 */
import { expect, test } from 'vitest';
import { formatStoredQuantity, parseInput, parseNumber } from './input-text.ts';

// A number in the last column means success, a string the message of the refusal. "1.5" is refused
// in German because the dot groups digits there and needs three after it. "0e-400" is a true zero,
// while "1e-400" has a nonzero digit and has underflowed.
test.for<[text: string, locale: string, expected: number | string]>([
  ['1,234.5', 'en-US', 1234.5],
  ['12,345,678', 'en-US', 12345678],
  ['1E-3', 'en-US', 0.001],
  ['+.5e1', 'en-US', 5],
  ['5.', 'en-US', 5],
  ['-0', 'en-US', -0],
  ['0e-400', 'en-US', 0],
  ['1.234,5', 'de-DE', 1234.5],
  ['1,5', 'de-DE', 1.5],
  ['−1234,5', 'sv-SE', -1234.5],
  ['1.5', 'de-DE', 'Locale grouping is malformed or ambiguous.'],
  ['1,23', 'en-US', 'Locale grouping is malformed or ambiguous.'],
  ['1234,567', 'en-US', 'Locale grouping is malformed or ambiguous.'],
  ['1.2.3', 'en-US', 'Locale decimal separator is repeated.'],
  ['1e400', 'en-US', 'Numeric value is outside finite binary64.'],
  ['1e-400', 'en-US', 'Numeric value underflows finite binary64.'],
  [' 5', 'en-US', 'Malformed numeric value.'],
  ['5 ', 'en-US', 'Malformed numeric value.'],
  ['0x10', 'en-US', 'Malformed numeric value.'],
  ['', 'en-US', 'Malformed numeric value.'],
])('the number "%s" in %s', ([text, locale, expected]) => {
  expect(parseNumber(text, locale)).toMatchObject(
    typeof expected === 'number'
      ? { value: { value: expected } }
      : { diagnostic: { message: expected } },
  );
});

test('a locale that is none is refused', () => {
  expect(parseNumber('5', 'no_such')).toMatchObject({
    diagnostic: { code: 'REPRESENTATION_UNSUPPORTED' },
  });
});

// A slash makes a fraction only with digits right after it, so "1/2" is 0.5 but "25/min" keeps
// "/min" as its unit. Likewise "2eV" is 2 eV, because an exponent needs digits after the "e".
test.for<[text: string, value: number, unit: string, locale?: string]>([
  ['25', 25, 'mm'],
  [' 25 ', 25, 'mm'],
  ['1 [in_i]', 1, '[in_i]'],
  ['25cm', 25, 'cm'],
  ['25 1/min', 25, '1/min'],
  ['25/min', 25, '/min'],
  ['25 10*3', 25, '10*3'],
  ["30'", 30, "'"],
  ['1/2', 0.5, 'mm'],
  ['-3/4 [in_i]', -0.75, '[in_i]'],
  ['2e3 um', 2000, 'um'],
  ['2eV', 2, 'eV'],
  ['1.500 mm', 1500, 'mm', 'de-DE'],
  ['1,5/2 mm', 0.75, 'mm', 'de-DE'],
  ['1\u202f234,5\u00a0mm', 1234.5, 'mm', 'fr-FR'],
  ["1'234.5 mm", 1234.5, 'mm', 'de-CH'],
  ['\u200e-7 mm', -7, 'mm', 'he-IL'],
])('reads "%s" as %d %s', ([text, value, unit, locale]) => {
  const parsed = parseInput({ text, locale, expectedUnit: 'mm' });
  expect(parsed).toMatchObject({
    value: { quantity: { value, unit: { code: unit } }, consumedUnit: unit, sourceText: text },
  });
});

test('a bare number is read in the selected unit before the expected one', () => {
  expect(parseInput({ text: '25', inputUnit: 'cm', expectedUnit: 'mm' })).toMatchObject({
    value: { consumedUnit: 'cm' },
  });
});

// Spans are offsets into the given text: in "25 mm long" the number and its space take 3
// characters, so the unit runs from 3 to 10. Rows without a span check only the code.
test.for<[text: string, code: string, span?: { start: number; end: number }]>([
  ['25', 'SEMANTICS_UNRESOLVED', { start: 0, end: 2 }],
  ['25 mm long', 'UNIT_INVALID', { start: 3, end: 10 }],
  ['25 wide', 'UNIT_INVALID', { start: 3, end: 7 }],
  ['1 234', 'UNIT_INVALID', { start: 2, end: 5 }],
  ['1 1/2', 'UNIT_INVALID', { start: 2, end: 5 }],
  ['wide', 'UNIT_INVALID'],
  ['--5 mm', 'UNIT_INVALID'],
  ['1,5 mm', 'REPRESENTATION_UNSUPPORTED'],
  ['1/0 mm', 'CONSTRAINT_VIOLATION'],
  [`1/${'9'.repeat(400)} mm`, 'NUMERIC_OVERFLOW'],
  ['1e-320/99999 mm', 'NUMERIC_UNDERFLOW'],
])('refuses "%s"', ([text, code, span]) => {
  const refused = parseInput({ text });
  expect(refused).toMatchObject({ diagnostic: { code, ...(span && { span }) } });
});

test('every stored text reads back to the same number in the same unit', () => {
  const numbers = [
    0,
    1.5,
    -1234.5,
    1500,
    0.1 + 0.2,
    1e21,
    -1e-7,
    5e-324,
    Number.MAX_VALUE,
    2 ** 53,
  ];
  const units = [
    'mm',
    '1/min',
    '/min',
    '/12',
    '10*3/uL',
    '2.mg',
    'erg',
    'eV',
    "'",
    '%',
    '(m)',
    '[in_i]',
    '1',
  ];
  for (const number of numbers) {
    for (const unit of units) {
      const text = formatStoredQuantity(number, unit);
      // The kg defaults would show up in the result if a unit were lost on the way.
      expect(parseInput({ text, inputUnit: 'kg', expectedUnit: 'kg' }), text).toMatchObject({
        value: { quantity: { value: number, unit: { code: unit } } },
      });
    }
  }
});

// The text is written as "5 (100)"; without the parentheses, `parseInput` would refuse it as two
// numbers.
test('a unit that is a mere factor is not taken for further digits', () => {
  const text = formatStoredQuantity(5, '100');
  expect(parseInput({ text })).toMatchObject({
    value: { quantity: { value: 5, unit: { scale: 100 } } },
  });
});
