/*
 * Checks the character budget that guards against large values, then the parameter counts that
 * rely on it.
 */
import type { ParameterBinding } from '@zorlen/types';
import { expect, test } from 'vitest';
import { fits } from './json-budget.ts';
import { parameterFactsOf } from './parameter-facts.ts';

// Brackets and commas of a list take its length plus one: 3 digits + 4 = 7. A quote and a line
// break are escaped to two characters each, which makes 6 with the outer quotes. NaN is written as
// null.
test.each([
  [[1, 2, 3], 7],
  ['ninechars', 11],
  ['"\n', 6],
  [{ a: null, b: [true, false] }, 4 + 5 + (4 + 5 + 3) + 5],
  [[Number.NaN, -0.5], 4 + 4 + 3],
])('%j fits into exactly %i characters', (value, length) => {
  // Each call gets a new budget, since fits spends it.
  expect(fits(value, { left: length })).toBe(true);
  expect(fits(value, { left: length - 1 })).toBe(false);
});

test('what has no JSON text fits nowhere', () => {
  expect(fits([undefined], { left: 100 })).toBe(false);
  expect(fits({ a: () => 1 }, { left: 100 })).toBe(false);
});

test('parameters are counted by how they are used, without their names', async () => {
  const length: ParameterBinding = {
    unit: 'mm',
    schema: { resource: '', pointer: '' },
    parameter: { value: 'length', stability: 'stable' },
  };
  const manifest = {
    legacyProjection: { properties: { width: {}, holes: {}, name: {}, depth: {} } },
    defaults: { width: 1, holes: [{ x: 1 }], name: 'box', depth: 2 },
    bindings: { '/width': length, '/holes/*/x': { ...length, quantityKind: 'length' } },
  };
  // Equal to the defaults in content, though the list is another object, so only name counts as
  // modified.
  const unchanged = { holes: [{ x: 1 }], depth: 2 };
  expect(await parameterFactsOf(manifest, { ...unchanged, name: 'lid', extra: 1 })).toEqual({
    declared: 4,
    modified: 1,
    unknown: 1,
    features: [],
  });
  expect(await parameterFactsOf(manifest, { width: 2, holes: [{ x: 2 }] })).toMatchObject({
    modified: 2,
    features: ['unit', 'quantityKind'],
  });
  // Over the limit of 65,536 characters, so nothing is compared, and unknown and features are left
  // out.
  expect(await parameterFactsOf(manifest, { name: 'x'.repeat(100_000) })).toEqual({
    declared: 4,
    modified: 0,
    truncated: true,
  });
});
