/*
 * Checks which value is picked when a text with a unit stands where the schema takes a plain
 * number, and which texts count as having one. The first table varies the place, the second the
 * text.
 */
import { expect, test } from 'vitest';
import { unitlessTextParameter } from './unit-text.ts';

const number = { type: 'number' };
/**
 * Numbers are nested in branches, lists and tuples here, since the search has to follow all of
 * these.
 */
const schema = {
  properties: {
    count: number,
    width: number,
    label: { type: 'string' },
    either: { anyOf: [{ type: 'string' }, number] },
    'a/b~c': { type: ['integer', 'null'] },
    sizes: { items: { allOf: [{ properties: { depth: { oneOf: [{ type: 'null' }, number] } } }] } },
    pair: { items: [{ type: 'string' }, number] },
  },
};
const binding = { unit: 'mm', schema: { resource: '', pointer: '' } };
const bindings = {
  '/width': { ...binding, parameter: { value: 'width', stability: 'stable' } },
} as const;

// In the first row each text is allowed: `width` has a unit, `label` and `either` accept strings,
// and `unknown` has no schema.
test.each<[object, string | undefined]>([
  [{ width: '12 mm', count: 3, label: '12 mm', either: '12 mm', unknown: '12 mm' }, undefined],
  [{ width: '12 mm', count: '12 mm' }, '/count'],
  [{ 'a/b~c': '90°' }, '/a~1b~0c'],
  [{ sizes: [{ depth: 1 }, { depth: '1/2"' }] }, '/sizes/1/depth'],
  [{ pair: ['1 m', '1 m'] }, '/pair/1'],
])('in %j, a unit is given for a plain number at %s', async (values, pointer) => {
  expect((await unitlessTextParameter({ bindings }, schema, values))?.pointer).toBe(pointer);
});

test.each([
  ['12mm', true],
  [' -.5 in', true],
  ['1,500.5 [in_i]', true],
  ['1e3 m', true],
  ['12', false],
  ['1e3', false],
  ['mm', false],
  ['12 / 3', false],
  ['', false],
])('%j has a number and a unit: %s', async (text, expected) => {
  const found = await unitlessTextParameter({ bindings: {} }, schema, { count: text });
  expect(found).toEqual(expected ? { pointer: '/count', text } : undefined);
});
