/*
 * Tests how quantities are created, converted and checked again, through the package's index. The
 * helper below builds valid inputs, and tables of cases run through the conversions and the
 * refusals. Refusals are matched by their diagnostic code and not by their message, so messages
 * can be reworded freely.
 */
import type { Quantity, QuantitySpace } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  convert,
  createQuantity,
  quantityKinds,
  quantityReferences,
  validateQuantity,
  type QuantityRequest,
} from './index.ts';

/**
 * Throws if the input itself is refused, so that a bad test input can't pass for a refused
 * conversion.
 */
function quantity(value: number, unit: string, more: Partial<QuantityRequest> = {}): Quantity {
  const created = createQuantity({ value, unit, ...more });
  if (created.status !== 'success') throw new Error(created.diagnostic.message);
  return created.value;
}

// Results are compared without a tolerance, so rounding noise fails a row. The space decides
// whether an offset counts: a difference of 20 "Cel" is 20 × 9/5 = 36 "[degF]", where a point
// would add 32 and give 68.
test.for<[value: number, from: string, to: string, result: number, space?: QuantitySpace]>([
  [1, 'm', 'mm', 1000],
  [1, '[in_i]', 'mm', 25.4],
  [10, '[in_i]', 'mm', 254],
  [25.4, 'mm', '[in_i]', 1],
  [1.13, 'm', 'mm', 1130],
  [180, 'deg', 'rad', Math.PI],
  [0, 'Cel', 'K', 273.15, 'point'],
  [68, '[degF]', 'Cel', 20, 'point'],
  [-273.15, 'Cel', 'K', 0, 'point'],
  [1, '[in_i]', 'mm', 25.4, 'point'],
  [20, 'Cel', '[degF]', 36, 'difference'],
  [20, 'Cel', 'K', 20, 'difference'],
])('%d %s is in %s exactly %d %s', ([value, from, to, result, space]) => {
  // Rows without a space pass undefined, which createQuantity turns into "linear".
  expect(convert({ quantity: quantity(value, from, { space }), to })).toMatchObject({
    value: { value: result, unit: { code: to } },
  });
});

test('a conversion keeps the meaning and tells its factor', () => {
  const width = quantity(1, 'm', { kind: quantityKinds.width, assumptions: ['dry wood'] });
  expect(convert({ quantity: width, to: 'mm' })).toMatchObject({
    value: {
      kind: quantityKinds.width,
      space: 'linear',
      assumptions: ['dry wood'],
      numericProvenance: { factor: 1000, behavior: 'binary64-rounded' },
    },
  });
  // Converting to the unit it already has gives an equal quantity, with no numericProvenance
  // added.
  expect(convert({ quantity: width, to: 'm' })).toHaveProperty('value', width);
});

// The inputs are built while the table is, before a test runs. For the limits: 1e-320 pm is 1e-341
// Gm, which binary64 can only hold as 0, and 1e300 Gm is 1e321 pm, above its largest number of
// about 1.8e308. One inch is 25.4 mm, so it can't stay a safe integer.
test.for<[name: string, quantity: unknown, to: unknown, code: string]>([
  ['another dimension', quantity(1, 'm'), 's', 'DIMENSION_MISMATCH'],
  [
    'an angle that is a position',
    quantity(1, 'rad', { space: 'point' }),
    '%',
    'DIMENSION_MISMATCH',
  ],
  ['no unit', quantity(1, 'm'), undefined, 'UNIT_INVALID'],
  ['an amount on a scale with an offset', quantity(20, 'Cel'), 'K', 'SPACE_MISMATCH'],
  ['an amount to such a scale', quantity(20, 'K'), '[degF]', 'SPACE_MISMATCH'],
  ['a value that vanishes', quantity(1e-320, 'pm'), 'Gm', 'NUMERIC_UNDERFLOW'],
  ['a value too large', quantity(1e300, 'Gm'), 'pm', 'NUMERIC_OVERFLOW'],
  [
    'a whole number that would not stay one',
    quantity(1, '[in_i]', { representation: 'safe-integer' }),
    'mm',
    'REPRESENTATION_UNSUPPORTED',
  ],
  [
    'decimal text',
    { ...quantity(1, 'm'), value: '1.50', representation: 'decimal' },
    'mm',
    'REPRESENTATION_UNSUPPORTED',
  ],
  ['no quantity', undefined, 'mm', 'METADATA_CONFLICT'],
])('refuses to convert %s', ([, source, to, code]) => {
  // The casts let rows leave out the quantity or the unit, which the types forbid.
  const request = { quantity: source as Quantity, to: to as string };
  expect(convert(request)).toMatchObject({ diagnostic: { code } });
});

test('a temperature reading is measured from absolute zero, an amount from nowhere', () => {
  const kind = quantityKinds.temperature;
  const { thermodynamicAbsoluteZero } = quantityReferences;
  // Both quantities have the same value, unit and kind, so the space alone makes the difference.
  // Without a reference the member is absent, not undefined.
  expect(quantity(210, 'Cel', { kind, space: 'point' }).reference).toBe(thermodynamicAbsoluteZero);
  expect(quantity(210, 'Cel', { kind })).not.toHaveProperty('reference');
});

test('"declared-only" accepts only what the caller says in full', () => {
  const declared = { semanticMode: 'declared-only', value: 1.75, unit: 'mm' } as const;
  const { diameter } = quantityKinds;
  expect(createQuantity({ ...declared, kind: diameter })).toMatchObject({ status: 'success' });
  // Each gap breaks one condition: no kind, a kind without a rule, and an assumption beside a good
  // kind.
  for (const gap of [{}, { kind: 'urn:unknown' }, { kind: diameter, assumptions: ['round'] }]) {
    expect(createQuantity({ ...declared, ...gap })).toMatchObject({
      status: 'indeterminate',
      diagnostic: { code: 'SEMANTICS_UNRESOLVED' },
    });
  }
});

// The text "1" fails because a value without a representation must be a number. "1e5" fails even
// as decimal text, which allows no exponent.
test.for<[request: unknown, code: string]>([
  [null, 'METADATA_CONFLICT'],
  [{ value: 1, unit: 'mm', semanticMode: 'guess' }, 'METADATA_CONFLICT'],
  [{ value: 1, unit: 'mm', space: 'curved' }, 'METADATA_CONFLICT'],
  [{ value: 1, unit: 'mm', assumptions: 'none' }, 'METADATA_CONFLICT'],
  [{ value: 1 }, 'UNIT_INVALID'],
  [{ value: '1', unit: 'mm' }, 'REPRESENTATION_UNSUPPORTED'],
  [{ value: Number.NaN, unit: 'mm' }, 'REPRESENTATION_UNSUPPORTED'],
  [{ value: 0.5, unit: 'mm', representation: 'safe-integer' }, 'REPRESENTATION_UNSUPPORTED'],
  [{ value: '1e5', unit: 'mm', representation: 'decimal' }, 'REPRESENTATION_UNSUPPORTED'],
])('refuses the request %j', ([request, code]) => {
  expect(createQuantity(request as QuantityRequest)).toMatchObject({ diagnostic: { code } });
});

test('a stored quantity comes back equal and frozen; one with a changed unit is refused', () => {
  // The clone is a new, unfrozen object that validateQuantity hasn't met, so the full check runs
  // and not the shortcut for known quantities.
  const stored = structuredClone(quantity(20, 'Cel', { space: 'point' }));
  const checked = validateQuantity(stored);
  expect(checked).toEqual({ status: 'success', value: stored });
  // Object.isFrozen is true for a plain false as well, so this relies on the success expected one
  // line above.
  expect(Object.isFrozen(checked.status === 'success' && checked.value.assumptions)).toBe(true);
  // The spread makes a new object too, so the changed scale is compared with what the unit should
  // carry.
  const forged = { ...stored, unit: { ...stored.unit, scale: 2 } };
  expect(validateQuantity(forged)).toMatchObject({ diagnostic: { code: 'METADATA_CONFLICT' } });
});
