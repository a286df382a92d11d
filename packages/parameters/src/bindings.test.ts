/*
 * Checks how a declaration's schema and bindings become lookup tables, and how a place in the
 * values finds its binding there. Small schemas go through deriveTables, or through admission
 * alone for most refusals, and the results are compared by code, message and pointer. Later tests
 * cover inherited fields, choices, conflicting alternatives and array items, whose bindings are
 * stored under keys with "*". Two kinds of pointer occur throughout: instance pointers such as /a,
 * and schema pointers such as /properties/a.
 */
import type { JsonObject } from '@zorlen/core';
import type { ParameterBindingDeclaration, ParameterProvenance } from '@zorlen/types';
import { quantityKinds, quantityReferences } from '@zorlen/units';
import { expect, test } from 'vitest';
import { resolveParameterBinding, resolveParameterBindingPointer } from './binding-lookup.ts';
import { admitParameterDeclaration } from './declaration.ts';
import { deriveTables } from './derived-tables.ts';
import { declarationOf, documentOf, findingOf } from './fixtures/declarations.ts';

/**
 * The id and the revision come back in the expected tables, as in 'kernel:/width' and
 * sourceRevision 'r1'.
 */
const source = { id: 'kernel', version: '', revision: 'r1', capability: 'json-structure' } as const;
const plain = { type: 'double' };
/**
 * Well-formed in itself, so the rows that use it are refused for the unit it belongs to, not for
 * its shape.
 */
const declared: ParameterProvenance = { origin: 'declared', producer: 'k', sourceRevision: 'r' };

function tablesOf(
  properties: JsonObject,
  bindings: Record<string, ParameterBindingDeclaration> = {},
) {
  return deriveTables(declarationOf(properties, { bindings }), source);
}

// The fourth element replaces the plain double where the refusal depends on the field's own type
// or unit.
test.for<[binding: object, code: string, message: string, node?: JsonObject]>([
  [{ unit: 'furlong' }, 'INVALID_ANNOTATION', 'furlong is not a valid UCUM code.'],
  [{ unit: 5 }, 'INVALID_ANNOTATION', 'binding unit must be a UCUM string'],
  [
    { unit: 'mm' },
    'INVALID_ANNOTATION',
    'binding units require a numeric or nullable numeric type',
    { type: 'string' },
  ],
  [
    { unit: 'mm' },
    'METADATA_CONFLICT',
    'binding unit conflicts with the producer schema unit',
    { type: 'double', unit: 'm' },
  ],
  [
    { unit: 'm', provenance: { unit: declared } },
    'METADATA_CONFLICT',
    'binding provenance cannot relabel a producer schema unit',
    { type: 'double', unit: 'm' },
  ],
  [
    { provenance: { unit: declared } },
    'INVALID_ANNOTATION',
    'unit provenance requires a binding unit',
  ],
  [
    { quantityKind: 'Length' },
    'INVALID_ANNOTATION',
    'quantityKind is not in the reviewed exact QUDT table',
  ],
  [
    { space: 'point', reference: 'sea level' },
    'INVALID_ANNOTATION',
    'reference is not in the supported reference profile',
  ],
  [{ space: 'round' }, 'INVALID_ANNOTATION', 'space must be linear, point or difference'],
  [
    { space: 'point' },
    'METADATA_CONFLICT',
    'point space requires a supported reference and other spaces forbid one',
  ],
  [
    { reference: quantityReferences.thermodynamicAbsoluteZero },
    'METADATA_CONFLICT',
    'point space requires a supported reference and other spaces forbid one',
  ],
  [
    { sourceUnitCapability: ' ' },
    'INVALID_ANNOTATION',
    'sourceUnitCapability must be a non-empty producer capability',
  ],
])('refuses the binding %j', async ([binding, code, message, node = plain]) => {
  // Built outside the function given to findingOf, so the refusal has to come from admission
  // itself. The binding is keyed by /a, while the finding points into the schema.
  const declaration = declarationOf({ a: node }, { bindings: { '/a': binding } });
  const finding = await findingOf(() => admitParameterDeclaration(declaration));
  expect(finding).toMatchObject({ code, message, pointer: '/properties/a' });
});

test('refuses a binding of a field that the schema has not', async () => {
  // No schema node exists for /b, so the finding is identified by its place in the values.
  const finding = await findingOf(() => tablesOf({ a: plain }, { '/b': { unit: 'mm' } }));
  expect(finding).toMatchObject({ code: 'INVALID_REFERENCE', instancePointer: '/b' });
});

const record = { producer: 'k', sourceRevision: 'r' };

// The origin decides what else a record needs: 'project' passes with evidence and fails without
// it, and 'inferred' passes with rule, profile and evidence but not with a rule alone. Optional
// text must not be empty either, as the 'declared' row with evidence shows.
test.for<[provenance: object, isValid: boolean]>([
  [{ ...record, origin: 'declared' }, true],
  [{ ...record, origin: 'project', evidence: 'unit:/a' }, true],
  [{ ...record, origin: 'inferred', rule: 'x', profile: 'p', evidence: 'e' }, true],
  [{ ...record, origin: 'project' }, false],
  [{ ...record, origin: 'inferred', rule: 'x' }, false],
  [{ ...record, origin: 'guessed' }, false],
  [{ ...record, origin: 'declared', evidence: '' }, false],
  [{ origin: 'declared', producer: '', sourceRevision: 'r' }, false],
])('provenance %j is valid: %s', async ([provenance, isValid]) => {
  // The unit has to be there, because provenance for a missing unit is refused on other grounds.
  const binding = { unit: 'mm', provenance: { unit: provenance as ParameterProvenance } };
  const derive = () => tablesOf({ a: plain }, { '/a': binding });
  // The schema gives no unit here, so the binding's record is the only entry in the table.
  if (isValid) expect(Object.values(derive().provenance)).toEqual([provenance]);
  else expect((await findingOf(derive)).message).toBe('invalid parameter provenance declaration');
});

test('combines what the schema and the bindings say of each numeric field', () => {
  const { bindings, provenance } = tablesOf(
    {
      width: { type: 'double', unit: 'mm' },
      count: { type: ['integer', 'null'] },
      price: { type: 'decimal' },
      label: { type: 'string' },
      nothing: { type: 'null' },
    },
    { '/width': { quantityKind: quantityKinds.width }, '/nothing': { unit: 'mm' } },
  );
  // The string field has no entry, as only numeric fields are expected beside /nothing. For that
  // one, the unit mm from its binding must not arrive in the table.
  expect(bindings).toEqual({
    '/width': {
      unit: 'mm',
      quantityKind: quantityKinds.width,
      representation: 'binary64',
      schema: { resource: 'urn:zorlen:parameter-schema:root', pointer: '/properties/width' },
      parameter: { value: 'kernel:/width', stability: 'stable' },
    },
    '/count': expect.objectContaining({ representation: 'safe-integer' }),
    '/price': expect.objectContaining({ representation: 'decimal' }),
    '/nothing': expect.not.objectContaining({ unit: 'mm' }),
  });
  const asserted = { producer: 'kernel', sourceRevision: 'r1' };
  // Provenance keys extend the schema place. A unit from the schema ends in /ucumUnit and is
  // 'derived', while a binding's assertion is 'declared' and includes the instance pointer as one
  // segment, where JSON Pointer writes the slash of /width as ~1.
  const place = 'urn:zorlen:parameter-schema:root#/properties/width';
  expect(provenance).toEqual({
    [`${place}/ucumUnit`]: { ...asserted, origin: 'derived' },
    [`${place}/@binding/~1width/@quantityKind`]: { ...asserted, origin: 'declared' },
  });
});

test('knows the fields that a type has from others', () => {
  const definitions = {
    Part: { type: 'object', properties: { width: { type: 'double', unit: 'mm' } } },
    Arm: { type: 'object', $extends: '#/definitions/Part', properties: { count: plain } },
  };
  // The root is Arm, which declares only count itself; width has to come through $extends from
  // Part.
  const schema = { ...documentOf('Test'), $root: '#/definitions/Arm', definitions };
  const declaration = admitParameterDeclaration({ schema, defaults: { width: 1, count: 2 } });
  const { bindings } = deriveTables(declaration, source);
  expect(Object.keys(bindings)).toEqual(['/count', '/width']);
  expect(bindings['/width']).toMatchObject({ unit: 'mm' });
});

// Without a selector, the name of the choice is a step in the pointer, so each choice has its own
// size. With one, both choices share /shape/size, and the unit stays because they agree on mm.
test.for<[selector: JsonObject, pointers: string[]]>([
  [{}, ['/shape/ball/size', '/shape/box/size']],
  [{ selector: 'kind' }, ['/shape/size']],
])('knows the fields of what can be chosen, with %j', ([selector, pointers]) => {
  const solid = { type: 'object', properties: { size: { type: 'double', unit: 'mm' } } };
  const shape = { type: 'choice', choices: { box: solid, ball: solid }, ...selector };
  const { bindings } = tablesOf({ shape });
  // The order counts too: box is declared before ball, yet ball is expected first.
  expect(Object.keys(bindings)).toEqual(pointers);
  expect(bindings[pointers[0]!]).toMatchObject({ unit: 'mm' });
});

test('reports alternatives of a field whose units differ, and keeps none of them', () => {
  const { bindings, diagnostics } = tablesOf({
    size: {
      oneOf: [
        { type: 'double', unit: 'mm' },
        { type: 'double', unit: '°' },
      ],
    },
  });
  // The conflict is reported as a diagnostic instead of thrown, so the binding remains but has no
  // unit.
  expect(bindings['/size']).not.toHaveProperty('unit');
  expect(diagnostics).toMatchObject([{ code: 'METADATA_CONFLICT', instancePointer: '/size' }]);
});

const holes = { type: 'array', items: { type: 'object', properties: { d: plain, '0': plain } } };

test.for<[pointer: string, key: string | undefined]>([
  ['/holes/3/d', '/holes/*/d'],
  ['/holes/0/d', '/holes/0/d'],
  ['/holes/03/d', undefined],
  ['/holes/x/d', undefined],
  ['/holes/3', undefined],
  ['/grid/0/1', '/grid/0/*'],
  ['/grid/1/1', '/grid/*/*'],
  ['holes', undefined],
  ['/holes/~2/d', undefined],
])('the binding of %s is that of %s', ([pointer, key]) => {
  const grid = { type: 'array', items: { type: 'array', items: plain } };
  const tables = tablesOf(
    { holes, grid },
    { '/holes/0/d': { unit: 'mm' }, '/grid/0/*': { unit: 'm' } },
  );
  expect(resolveParameterBindingPointer(tables, pointer)).toBe(key);
});

test('gives the items of an array identities of their own', () => {
  const tables = tablesOf({ holes });
  expect(resolveParameterBinding(tables, '/holes/3/d')).toEqual({
    ...tables.bindings['/holes/*/d'],
    parameter: { value: 'kernel:/holes/*/d:/holes/3/d', stability: 'revision-scoped' },
  });
});
