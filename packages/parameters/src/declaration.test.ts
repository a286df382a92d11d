/*
 * Runs small declarations through `admitParameterDeclaration` and checks what is admitted and how
 * the rest is refused. The cases cover the copy, the dialect, authored claims, unit annotations,
 * default values, further documents and the limits on size and depth. In the tables a row without
 * a message must be admitted, while the others state the finding they expect. Fixtures build the
 * declarations, so a case spells out just the part it is about.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import { expect, test } from 'vitest';
import { admitParameterDeclaration } from './declaration.ts';
import { declarationOf, documentOf, findingOf } from './fixtures/declarations.ts';

/**
 * The default of 3 that goes with this field in the tests respects its minimum of 1.
 */
const width = { type: 'double', unit: 'mm', minimum: 1 };

test('gives a frozen copy', () => {
  const declaration = declarationOf({ width }, { defaults: { width: 3 } });
  const admitted = admitParameterDeclaration(declaration);
  expect(admitted).toEqual(declaration);
  expect(admitted).not.toBe(declaration);
  // The properties sit two levels down, so this fails if just the outer object is frozen.
  expect(Object.isFrozen(admitted.schema.properties)).toBe(true);
});

const activation = 'expected public JSONSchemaUnits activation';

// Repeating the one accepted extension is fine, but an empty list is refused: when `$uses` is
// written, it has to activate the units.
test.for<[root: JsonObject, message: string | undefined, pointer?: string]>([
  [{ $uses: ['JSONSchemaUnits', 'JSONSchemaUnits'] }, undefined],
  [{ $uses: ['JSONSchemaUnits', 'JSONStructureUnits'] }, activation, '/$uses'],
  [{ $uses: [] }, activation, '/$uses'],
  [
    { $uses: ['JSONSchemaUnits', 'JSONStructureConditionalComposition'] },
    'unsupported required schema extension',
    '/$uses',
  ],
  [
    { $schema: 'https://json-structure.org/meta/core/v0/#' },
    'expected pinned schema https://json-structure.org/meta/extended/v0/#',
    '/$schema',
  ],
])('judges the dialect of %j', async ([root, message, pointer]) => {
  const declaration = declarationOf({ width }, { root, defaults: { width: 3 } });
  // Here a throw fails the test by itself, so admission needs no further assertion.
  if (message === undefined) admitParameterDeclaration(declaration);
  else {
    const finding = await findingOf(() => admitParameterDeclaration(declaration));
    expect(finding).toMatchObject({ code: 'INVALID_SCHEMA', message, pointer });
  }
});

test('refuses authored claims where keywords stand, not where names do', async () => {
  // The prefix is on the name of a field here, and names are free.
  admitParameterDeclaration(declarationOf({ 'x-qiv-width': width }));
  // What stands within a default is data, so a member that looks like a claim is admitted there.
  admitParameterDeclaration(declarationOf({ width: { ...width, default: { 'x-qiv-unit': 1 } } }));
  // The claim lies below a type named "default", which is the same word as the keyword whose
  // content was skipped above.
  const claimed = { items: { type: 'double', 'x-qiv-unit': 'mm' }, type: 'array' };
  const finding = await findingOf(() =>
    // A walk that takes this type's name for a keyword would miss what is in it.
    admitParameterDeclaration(declarationOf({}, { root: { definitions: { default: claimed } } })),
  );
  expect(finding.message).toMatch(/^x-qiv-unit is an authored JSON Schema claim/);
  expect(finding.pointer).toBe('/definitions/default/items/x-qiv-unit');
});

const numeric = 'unit annotations require a numeric or nullable numeric type';
const symbols = 'symbols entries require default or lang:BCP47 string values';

// The last column is relative to the field's node. An empty one means that the node as a whole is
// at fault, as when `unit` and `ucumUnit` disagree and neither is to blame alone.
test.for<[node: JsonObject, code?: string, message?: string, pointer?: string]>([
  [{ type: ['double', 'null'], unit: 'mm' }],
  [{ type: 'double', ucumUnit: '[in_i]', symbol: 'in' }],
  [{ type: 'double', symbols: { 'lang:en-US': 'mm', default: 'mm' } }],
  [{ type: 'double', symbols: { en: 'mm' } }, 'INVALID_ANNOTATION', symbols, '/symbols/en'],
  [{ type: 'double', symbols: { 'lang:': 'mm' } }, 'INVALID_ANNOTATION', symbols, '/symbols/lang:'],
  [
    { type: 'double', symbol: '' },
    'INVALID_ANNOTATION',
    'symbol must be a non-empty string',
    '/symbol',
  ],
  [{ type: 'string', unit: 'mm' }, 'INVALID_ANNOTATION', numeric, ''],
  [{ anyOf: [{ type: 'double' }], unit: 'mm' }, 'INVALID_ANNOTATION', numeric, ''],
  [
    { type: 'double', unit: 'parsec' },
    'INVALID_ANNOTATION',
    'unit symbol has no reviewed UCUM mapping',
    '/unit',
  ],
  [
    { type: 'double', unit: 'mm', ucumUnit: 'cm' },
    'METADATA_CONFLICT',
    'unit and ucumUnit declarations disagree',
    '',
  ],
  [
    { type: 'double', ucumUnit: 'mm{long}' },
    'INVALID_ANNOTATION',
    'UCUM annotations are preserved but not executable.',
    '/ucumUnit',
  ],
])('judges the units of %j', async ([node, code, message, pointer]) => {
  const admit = () => admitParameterDeclaration(declarationOf({ a: node }));
  if (message === undefined) expect(admit).not.toThrow();
  else {
    // For a row with "/symbol" the expected pointer is "/properties/a/symbol".
    const place = { pointer: `/properties/a${pointer}` };
    expect(await findingOf(admit)).toMatchObject({ code, message, ...place });
  }
});

// In binary floating point 0.3 / 0.1 gives 2.9999999999999996, so the first row fails if the check
// wants an exact quotient. 2 ** 53 - 1 is the largest safe integer: one more is refused for an
// integer but fine for a double. The array row shows that the limit also holds for items.
test.for<[node: JsonObject, value: JsonValue, message?: string]>([
  [{ type: 'double', multipleOf: 0.1 }, 0.3],
  [{ type: 'double', multipleOf: 0.1 }, 0.35, 'default value: 0.35 is not a multiple of 0.1'],
  [{ type: 'integer' }, 2 ** 53 - 1],
  [{ type: 'integer' }, 2 ** 53, 'default value: integer exceeds safe execution range'],
  [{ type: 'double' }, 2 ** 53],
  [
    { type: 'array', items: { type: 'integer' } },
    [1, 2 ** 60],
    'default value: integer exceeds safe execution range',
  ],
])('judges with %j the default %j', async ([node, value, message]) => {
  const admit = () =>
    admitParameterDeclaration(declarationOf({ a: node }, { defaults: { a: value } }));
  if (message === undefined) expect(admit).not.toThrow();
  else expect((await findingOf(admit)).message).toBe(message);
});

test('checks further documents like the root, and reads units in what they bring', async () => {
  const uri = 'urn:zorlen:test:holes';
  const hole = { type: 'object', properties: { diameter: { type: 'double', unit: 'mm' } } };
  // The resource is a whole document with its own `$schema`, which the root reaches through
  // `$importdefs`.
  const holes = { ...documentOf('Holes'), definitions: { Hole: hole } };
  const declaration = declarationOf(
    { hole: { type: { $ref: '#/definitions/Hole' } } },
    { root: { $importdefs: uri }, resources: { [uri]: holes } },
  );
  expect(() => admitParameterDeclaration(declaration)).not.toThrow();

  // Takes the pinned `$schema` out and keeps the rest, so the missing pin is the one difference
  // from the admitted document.
  const { $schema: _, ...unpinned }: JsonObject = holes;
  // Gives a function rather than a result, because `findingOf` has to make the failing call
  // itself. The named resource replaces all resources of the declaration.
  const withResource =
    (resource: JsonObject, name = uri) =>
    () =>
      admitParameterDeclaration({ ...declaration, resources: { [name]: resource } });
  expect(await findingOf(withResource(unpinned))).toMatchObject({
    resource: uri,
    pointer: '/$schema',
  });
  // "holes" is no absolute URI, so this is refused by the shape check, before the import that no
  // longer resolves can matter.
  expect(await findingOf(withResource(holes, 'holes'))).toMatchObject({
    code: 'INVALID_REFERENCE',
    resource: 'holes',
  });
});

test('ends at types within themselves, and refuses types that unfold without end', async () => {
  // Node holds itself through the items of `parts`. The default is finite, with one part inside
  // the root, so walking the types has to end without help from the values.
  const node = {
    type: 'object',
    properties: {
      size: { type: 'double' },
      parts: { type: 'array', items: { type: { $ref: '#/definitions/Node' } } },
    },
  };
  const tree = declarationOf(
    { tree: { type: { $ref: '#/definitions/Node' } } },
    {
      root: { definitions: { Node: node } },
      defaults: { tree: { size: 1, parts: [{ size: 2 }] } },
    },
  );
  expect(() => admitParameterDeclaration(tree)).not.toThrow();

  // Each type from T0 to T39 has two fields of the next type, so T0 unfolds to 2 ** 40 numbers
  // from just 41 definitions. None of them contains itself, so a guard against recursion alone
  // wouldn't stop the walk.
  const doubling = Object.fromEntries(
    Array.from({ length: 40 }, (_, step) => {
      const next = { type: { $ref: `#/definitions/T${step + 1}` } };
      return [`T${step}`, { type: 'object', properties: { a: next, b: next } }];
    }),
  );
  const definitions = { ...doubling, T40: { type: 'double' } };
  const bomb = declarationOf(
    { a: { type: { $ref: '#/definitions/T0' } } },
    { root: { definitions } },
  );
  const finding = await findingOf(() => admitParameterDeclaration(bomb));
  // The pattern accepts any number, so the limit can change without this test.
  expect(finding.message).toMatch(/describes more than \d+ fields/);
});

// The value is built in a loop, and the limit has to be hit while copying, ahead of the later
// walks over the declaration.
test('refuses 10,000 levels before it copies them', () => {
  let deep: JsonValue = 1;
  for (let level = 0; level < 10_000; level++) deep = { a: deep };
  const declaration = declarationOf({}, { defaults: { deep } });
  expect(() => admitParameterDeclaration(declaration)).toThrow('PARAMETER_LIMIT');
});

// These rows pin no code or message, so they hold for whichever shape rule refuses first. The name
// in front serves the test's title.
test.for([
  ['no declaration', 5],
  ['an unknown member', { ...declarationOf({}), binding: {} }],
  ['no defaults', { schema: declarationOf({}).schema }],
  ['a binding that is no record', { ...declarationOf({}), bindings: { '/a': 'mm' } }],
])('refuses %s', async ([, declaration]) => {
  await findingOf(() => admitParameterDeclaration(declaration));
});
