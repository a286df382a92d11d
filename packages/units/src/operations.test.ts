/*
 * Exercises comparison, addition, subtraction, products, quotients, powers and roots through the
 * package's public entry point. Most cases build their operands with `quantity`, run
 * `checkOperation` and match either the value or the code of the refusal. Temperatures appear
 * throughout because their scales have offsets, which makes points, differences and plain amounts
 * behave differently.
 */
import type { Quantity, QuantitySpace } from '@zorlen/types';
import { expect, test } from 'vitest';
import { align, checkOperation, createQuantity, quantityKinds, validateUnit } from './index.ts';

const { length, width, diameter, radius, temperature, time, area } = quantityKinds;

function quantity(
  value: number,
  unit: string,
  kind?: string,
  space?: QuantitySpace,
  reference?: string,
): Quantity {
  // Throws on a refusal, so a mistake in a test's own operands is not taken for the refusal under
  // test.
  const created = createQuantity({ value, unit, kind, space, reference });
  if (created.status !== 'success') throw new Error(created.diagnostic.message);
  return created.value;
}

const cel = (value: number, space: QuantitySpace) => quantity(value, 'Cel', temperature, space);
const kelvin = (value: number, space: QuantitySpace) => quantity(value, 'K', temperature, space);

test.for<[left: Quantity, right: Quantity, order: number]>([
  [quantity(1.75, 'mm', diameter), quantity(0.175, 'cm', diameter), 0],
  [quantity(1, '[in_i]', diameter), quantity(25.4, 'mm', length), 0],
  [quantity(2.85, 'mm', diameter), quantity(1.75, 'mm', diameter), 1],
  [cel(20, 'point'), kelvin(300, 'point'), -1],
])('compares quantities across units', ([left, right, order]) => {
  expect(checkOperation({ operator: 'compare', left, right })).toMatchObject({
    status: 'success',
    value: { value: order },
  });
});

/**
 * These two agree in value, unit, kind and space, so only the reference can cause the refusal
 * below.
 */
const bed = quantity(1, 'mm', length, 'point', 'urn:bed');
const stock = quantity(1, 'mm', length, 'point', 'urn:stock');

test.for<[name: string, left: Quantity, right: Quantity, code: string]>([
  ['a length with a time', quantity(1, 'm', length), quantity(1, 's', time), 'DIMENSION_MISMATCH'],
  [
    'a diameter with a radius',
    quantity(1, 'm', diameter),
    quantity(1, 'm', radius),
    'KIND_MISMATCH',
  ],
  ['without a kind', quantity(1, 'm', length), quantity(1, 'm'), 'SEMANTICS_UNRESOLVED'],
  ['a point with a difference', cel(1, 'point'), cel(1, 'difference'), 'SPACE_MISMATCH'],
  ['points of different origins', bed, stock, 'SPACE_MISMATCH'],
])('does not compare %s', ([, left, right, code]) => {
  const compared = checkOperation({ operator: 'compare', left, right });
  expect(compared).toMatchObject({ diagnostic: { code } });
});

// The difference is brought into the point's unit by scale alone: 5 K becomes 5 Cel, without the
// offset of 273.15.
test('only a point on the left takes a difference', () => {
  const [point, difference] = [cel(20, 'point'), kelvin(5, 'difference')];
  expect(align(point, difference, 'point-difference')).toMatchObject({
    value: { kind: temperature, right: { value: 5, unit: { code: 'Cel' } } },
  });
  expect(align(difference, point, 'point-difference')).toMatchObject({
    diagnostic: { code: 'SPACE_MISMATCH' },
  });
});

const sum = (operator: 'add' | 'subtract', left: Quantity, right: Quantity) =>
  checkOperation({ operator, left, right });

test('adds and subtracts, where the result has a meaning', () => {
  // The result keeps the left unit, 1 cm + 0.2 cm = 1.2 cm, and takes the general kind, as a width
  // and a length share only that.
  expect(sum('add', quantity(1, 'cm', width), quantity(2, 'mm', length))).toMatchObject({
    value: { value: 1.2, kind: length, unit: { code: 'cm' } },
  });
  expect(sum('add', cel(20, 'point'), kelvin(5, 'difference'))).toMatchObject({
    value: { value: 25, space: 'point' },
  });
  // 283.15 K is 10 Cel, and 20 - 10 leaves a difference of 10. The origin cancels out, so the
  // result must carry no reference.
  const rise = sum('subtract', cel(20, 'point'), kelvin(283.15, 'point'));
  expect(rise).toMatchObject({ value: { value: 10, space: 'difference' } });
  expect(rise).not.toHaveProperty('value.reference');
  expect(sum('add', cel(20, 'point'), cel(20, 'point'))).toMatchObject({
    diagnostic: { code: 'SPACE_MISMATCH' },
  });
});

test('products, quotients, powers and roots get a unit and a kind of their own', () => {
  const [left, right] = [quantity(6, 'cm', width), quantity(20, 'mm', length)];
  const product = checkOperation({ operator: 'multiply', left, right });
  if (product.status !== 'success') throw new Error(product.diagnostic.message);
  // The numbers are multiplied as they stand, 6 * 20 = 120, and the unit absorbs the scales: 0.01
  // * 0.001 = 1e-5.
  expect(product.value).toMatchObject({
    value: 120,
    kind: area,
    space: 'linear',
    unit: { code: '(cm)*(mm)', scale: 1e-5 },
  });
  // 120 * 1e-5 = 0.0012, so the product equals this area although its unit is derived.
  const squareMetres = quantity(0.0012, 'm2', area);
  expect(
    checkOperation({ operator: 'compare', left: product.value, right: squareMetres }),
  ).toMatchObject({ value: { value: 0 } });
  // The value is 6 / 20 = 0.3, not the ratio 3, because the unit (cm)/(mm) still holds a factor of
  // 10.
  expect(checkOperation({ operator: 'divide', left, right })).toMatchObject({
    value: { value: 0.3, kind: quantityKinds.dimensionlessRatio, unit: { code: '(cm)/(mm)' } },
  });
  const square = quantity(9, 'mm2', area);
  expect(checkOperation({ operator: 'root', left: square, exponent: 2 })).toMatchObject({
    value: { value: 3, kind: length, unit: { code: 'root(mm2,2)', scale: 0.001 } },
  });

  // A clone stands for a unit that arrives as plain data. Its scale must agree with its
  // expression, so changing the scale alone is refused.
  const carried = structuredClone(product.value.unit);
  expect(validateUnit(carried)).toEqual({ status: 'success', value: carried });
  expect(validateUnit({ ...carried, scale: 1 })).toMatchObject({
    diagnostic: { message: 'Derived unit metadata does not match its expression.' },
  });
});

// Celsius is refused even as a linear amount, because its scale has an offset. 4 / 0 gives
// Infinity and counts as overflow; 1e-200 * 1e-200 is too small for binary64 and becomes 0, which
// counts as underflow.
test.for<[name: string, request: Parameters<typeof checkOperation>[0], code: string]>([
  [
    'a product of readings',
    { operator: 'power', left: cel(20, 'point'), exponent: 2 },
    'SPACE_MISMATCH',
  ],
  [
    'twenty degrees squared',
    { operator: 'power', left: cel(20, 'linear'), exponent: 2 },
    'SPACE_MISMATCH',
  ],
  [
    'the root of a length',
    { operator: 'root', left: quantity(4, 'm'), exponent: 2 },
    'DIMENSION_MISMATCH',
  ],
  [
    'a division by zero',
    { operator: 'divide', left: quantity(4, 'm'), right: quantity(0, 's') },
    'NUMERIC_OVERFLOW',
  ],
  [
    'a product that vanishes',
    { operator: 'multiply', left: quantity(1e-200, 'm'), right: quantity(1e-200, 's') },
    'NUMERIC_UNDERFLOW',
  ],
])('refuses %s', ([, request, code]) => {
  expect(checkOperation(request)).toMatchObject({ diagnostic: { code } });
});

// Each squaring doubles the units in the expression: six rounds give 127 nodes, and a seventh
// would need 255, beyond the limit of 128. The value stays 1 throughout, so no overflow can end
// the loop first.
test('a unit that grows in a loop ends in a refusal', () => {
  let left = quantity(1, 'm');
  for (let round = 0; round < 10; round++) {
    const squared = checkOperation({ operator: 'multiply', left, right: left });
    if (squared.status !== 'success') {
      expect(squared.diagnostic.code).toBe('RESOURCE_LIMIT');
      return;
    }
    left = squared.value;
  }
  // Reached only if all ten rounds succeed, which fails the test.
  expect.unreachable();
});
