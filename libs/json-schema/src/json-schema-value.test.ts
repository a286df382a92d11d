/*
 * Holds the yes or no of validateJsonSchemaValue against single pairs of node and value, among
 * them nodes that don't compile and a pattern that exceeds its limits.
 */
import { expect, test } from 'vitest';
import { validateJsonSchemaValue } from './json-schema-value.ts';

const endless = { type: 'string', pattern: '^(a+)+$' };
/**
 * The 50 letters can be split between the two repetitions in 2^49 ways, and the "!" makes each of
 * them fail.
 */
const endlessText = `${'a'.repeat(50)}!`;

// The row with `not` expects false because giving up ends the whole check: a mere "no match" would
// be turned into true.
test.for<[node: object | boolean, value: unknown, isValid: boolean]>([
  [{ type: 'number' }, '12 mm', false],
  [{ type: ['number', 'string'] }, '12 mm', true],
  [{ type: 'string', enum: ['12 mm'], 'x-qiv-unit': 'mm' }, '12 mm', true],
  [{ $schema: 'https://json-schema.org/draft/2020-12/schema', $id: 'a', const: 1 }, 1, true],
  [{ $id: 'a', const: 1 }, 2, false],
  [{ anyOf: [{ $ref: '#/definitions/a' }], definitions: { a: { type: 'string' } } }, 'a', true],
  [{ properties: { toString: { type: 'string' } } }, {}, true],
  [false, 1, false],
  // What can't be judged is not valid.
  [{ anyOf: [{ $ref: '#/definitions/elsewhere' }, { type: 'string' }] }, 'a', false],
  [{ type: 'none' }, 'a', false],
  [{ $ref: '#' }, 'a', false],
  [{ type: 'string', pattern: '(' }, 'a', false],
  [endless, 'aaa', true],
  [endless, endlessText, false],
  [{ not: endless }, endlessText, false],
])('%j takes %j: %s', ([node, value, isValid]) => {
  expect(validateJsonSchemaValue(node, value)).toBe(isValid);
});
