/*
 * Checks the way from an authored JSON Schema to a parameter declaration and back to draft-07,
 * largely by verdicts on values instead of the projected text. `project` builds an admitted
 * declaration, and `admits` gives it a value as its defaults, so one call tells whether the
 * translated schema takes that value. Bindings, exact structure and refusals are read from
 * `createProjection`, which stops before a declaration is admitted. The tests at the end compile
 * manifests and compare their legacy schema and diagnostics.
 */
import type { JsonObject, JsonValue, PlainRecord } from '@zorlen/core';
import { jsonSchemaFromJson } from '@zorlen/json-schema';
import { quantityKinds, quantityReferences } from '@zorlen/units';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { ParameterAdmissionError } from '../admission-error.ts';
import { compileParameterManifest } from '../manifest.ts';
import { declarationOf, manifestInputOf } from '../fixtures/declarations.ts';
import {
  createProjection,
  projectJsonSchemaToParameterDeclaration,
} from './declaration-projection.ts';

/**
 * A minimal quantity that the cases spread and extend, often with the one keyword that makes it
 * invalid.
 */
const length = { type: 'number', 'x-qiv-unit': 'mm' };

/**
 * The empty defaults suit only schemas that require no member. A schema with required ones has to
 * come with defaults that fit.
 */
function project(schema: PlainRecord, defaults: JsonValue = {}) {
  const identity = { schemaId: 'urn:zorlen:test:parameters', schemaName: 'TestParameters' };
  return projectJsonSchemaToParameterDeclaration({ schema, defaults, ...identity });
}

function properties(members: JsonObject): JsonObject {
  return { type: 'object', properties: members };
}

/** Defaults are the values that a declaration is checked with. */
function admits(schema: PlainRecord, values: JsonValue): boolean {
  try {
    project(schema, values);
    return true;
  } catch (error) {
    // Only a failed admission counts as a refused value. A `ProjectionError` means that the schema
    // itself wasn't translated, so it is thrown on and fails the test instead of passing for a
    // "no". A schema that fails at admission gives false for any value, which is why refused
    // values are tested along with accepted ones.
    if (error instanceof ParameterAdmissionError) return false;
    throw error;
  }
}

/**
 * Written by hand because TypeScript can't infer the type of a constant whose initializer refers
 * to itself.
 */
interface Tree {
  size: number;
  parts?: Tree[] | undefined;
}
/**
 * `z.lazy` puts off reading `tree` until the constant has its value.
 */
const tree: z.ZodType<Tree> = z.object({
  size: z.number(),
  parts: z.lazy(() => z.array(tree)).optional(),
});
/**
 * The id makes zod write this type once as a definition and refer to it from both fields, so the
 * case covers shared references.
 */
const shared = z.object({ d: z.number() }).meta({ id: 'Shared' });

// Schemas in the forms that zod writes, with values that it takes and others that it refuses.
test.for<[name: string, schema: z.ZodType, values: JsonValue[]]>([
  ['a number', z.number().min(1).lt(5).multipleOf(0.5), [2, 1, 0.5, 5, 4.5, 1.3, '2', null]],
  ['a nullable number', z.number().positive().nullable(), [null, 1, 0, 'x', false]],
  ['a whole number', z.int32(), [1, -(2 ** 31), 2 ** 31, 1.5]],
  ['a text', z.string().min(2).max(3).regex(/^a/), ['ab', 'a', 'abcd', 'b', 5]],
  ['texts with a format', z.union([z.email(), z.uuid()]), ['a@b.org', 'a@b', 'x']],
  ['a choice', z.enum(['a', 'b']), ['a', 'b', 'c', null]],
  ['a mixed choice', z.literal(['x', 1, null, true]), ['x', 1, null, true, false, 2, 'y']],
  ['a list', z.array(z.number()).min(1).max(2), [[1], [], [1, 2], [1, 2, 3], ['1'], {}]],
  ['a vector', z.tuple([z.number(), z.number()]), [[1, 2], [1], [1, 2, 3], [1, 'x']]],
  ['a pair', z.tuple([z.string(), z.number()]), [['a', 1], ['a'], [1, 'a'], ['b', 2, 3]]],
  ['a record', z.record(z.string(), z.number()), [{ a: 1 }, {}, { b: 'x' }, []]],
  [
    'a full record',
    z.record(z.enum(['a', 'b']), z.number()),
    [{ a: 1, b: 2 }, { a: 1 }, { a: 1, b: 2, c: 3 }],
  ],
  ['a strict object', z.strictObject({ a: z.number().optional() }), [{}, { a: 1 }, { b: 1 }]],
  [
    'alternatives',
    z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('a'), size: z.number() }),
      z.object({ kind: z.literal('b') }),
    ]),
    [{ kind: 'b' }, { kind: 'a', size: 1 }, { kind: 'a' }, { kind: 'c' }, {}],
  ],
  [
    'a tree',
    tree,
    [
      { size: 1, parts: [{ size: 2 }] },
      { size: 1, parts: [{ parts: [] }] },
    ],
  ],
  [
    'a shared type',
    z.object({ a: shared, b: shared.describe('other') }),
    [
      { a: { d: 1 }, b: { d: 2 } },
      { a: { d: 1 }, b: { d: 'x' } },
    ],
  ],
  ['anything', z.json(), [[{ a: [null] }], 'x', {}]],
  ['nothing', z.strictObject({ a: z.never().optional() }), [{}, { a: 1 }]],
])('judges %s as zod does', ([, schema, values]) => {
  // Each schema sits in a member of an object, so numbers, texts and lists can be judged the same
  // way as objects. The input side is asked for because `safeParse` is also given input.
  const authored = z.toJSONSchema(z.object({ field: schema }), { target: 'draft-07', io: 'input' });
  for (const field of values) {
    // The expected verdict is zod's own, so the values above need no marks for valid or invalid.
    // Having `field` on both sides only makes a failure show which value it was.
    expect({ field, isValid: admits(authored, { field }) }).toEqual({
      field,
      isValid: schema.safeParse(field).success,
    });
  }
});

test('reads what kernels derive from the defaults of a model', async () => {
  // One member for each kind of value: number, text, object, nested list, null and empty list.
  const defaults = {
    width: 10,
    label: 'x',
    hole: { depth: 2 },
    points: [[1, 2]],
    none: null,
    list: [],
  };
  const schema = await jsonSchemaFromJson(defaults);
  // The defaults must fit the schema derived from them. Each later line then changes one thing:
  // the type of a member, an item of an inner list, and a member that the defaults don't have,
  // which shows that the derived schema is closed.
  expect(admits(schema, defaults)).toBe(true);
  expect(admits(schema, { ...defaults, width: 'wide' })).toBe(false);
  expect(admits(schema, { ...defaults, points: [[1, 'x']] })).toBe(false);
  expect(admits(schema, { ...defaults, more: 1 })).toBe(false);
});

test('reads what Python workers write', () => {
  // This brings together `$defs`, a nullable number written as `anyOf` with its unit beside it,
  // references with a default next to them, and a list of fixed length in `prefixItems`.
  const schema = {
    $defs: {
      Hole: {
        type: 'object',
        title: 'Hole',
        properties: {
          diameter: { ...length, title: 'Diameter', exclusiveMinimum: 0 },
          depth: {
            anyOf: [{ type: 'number' }, { type: 'null' }],
            default: null,
            'x-qiv-unit': 'mm',
          },
        },
        required: ['diameter'],
      },
      Finish: { enum: ['raw', 'painted'], title: 'Finish', type: 'string' },
    },
    type: 'object',
    properties: {
      holes: { type: 'array', items: { $ref: '#/$defs/Hole' } },
      finish: { $ref: '#/$defs/Finish', default: 'raw' },
      origin: { type: 'array', prefixItems: [length, length], minItems: 2, maxItems: 2 },
    },
    required: ['holes'],
  };
  expect(createProjection(schema).bindings).toEqual({
    '/holes/*/depth': { unit: 'mm' },
    '/holes/*/diameter': { unit: 'mm' },
    '/origin/*': { unit: 'mm' },
  });
  // The null tries the nullable `depth`. The refused values below break one rule each: a diameter
  // of 0 against the exclusive minimum, a finish outside the choice, and three numbers where two
  // are the maximum.
  const holes = [{ diameter: 2, depth: null }];
  expect(admits(schema, { holes, finish: 'painted', origin: [0, 0] })).toBe(true);
  expect(admits(schema, { holes: [{ diameter: 0 }] })).toBe(false);
  expect(admits(schema, { holes, finish: 'blue' })).toBe(false);
  expect(admits(schema, { holes, origin: [0, 0, 0] })).toBe(false);
});

// Each row has a schema, an object that it takes and one that it refuses. Where `a` must be null,
// equal to 'x' and not a number, no value fits, so the valid object leaves it out. The reference
// `my%20size%25` has to be decoded to reach the definition `my size%`. The `__proto__` row needs
// `JSON.parse`, because in an object literal that name would set the prototype instead of adding a
// member.
test.for<[schema: JsonObject, valid: JsonObject, invalid: JsonObject]>([
  // Keywords without a type let all other values pass.
  [{ properties: { a: { minimum: 3 } } }, { a: 'x' }, { a: 2 }],
  [
    { properties: { a: { type: ['string', 'number'], maxLength: 1, maximum: 1 } } },
    { a: 1 },
    { a: 'xy' },
  ],
  [{ anyOf: [{ required: ['a'] }, { required: ['b'] }] }, { b: 1 }, { c: 1 }],
  [JSON.parse('{"if":{"required":["a"]},"then":{"required":["b"]}}'), { b: 1 }, { a: 1 }],
  [
    { dependencies: { a: ['b'], c: { properties: { d: { type: 'string' } } } } },
    { d: 1 },
    { c: 1, d: 1 },
  ],
  [{ dependentRequired: { a: ['b'] } }, { a: 1, b: 1 }, { a: 1 }],
  [{ patternProperties: { '^n': { type: 'number' } } }, { n1: 1, m: 'x' }, { n1: 'x' }],
  [{ properties: { a: { type: ['string', 'null'], enum: ['x', null] } } }, { a: null }, { a: 'y' }],
  [
    { properties: { a: { type: 'string', oneOf: [{ const: 'x', title: 'X' }] } } },
    { a: 'x' },
    { a: 'y' },
  ],
  [{ properties: { a: { enum: ['x', 'x', 1] } } }, { a: 'x' }, { a: 'y' }],
  [{ properties: { a: false } }, { b: 1 }, { a: 1 }],
  [{ properties: { a: { type: 'null', enum: ['x'], not: { type: 'number' } } } }, {}, { a: null }],
  [
    {
      definitions: { 'my size%': { type: 'number' } },
      properties: { a: { $ref: '#/definitions/my%20size%25' } },
    },
    { a: 1 },
    { a: 'x' },
  ],
  [
    { $ref: '#/definitions/P', definitions: { P: properties({ a: { type: 'number' } }) } },
    { a: 1 },
    { a: 'x' },
  ],
  [
    JSON.parse('{"properties":{"__proto__":{"type":"number"}}}'),
    {},
    JSON.parse('{"__proto__":"x"}'),
  ],
])('%j takes %j, but not %j', ([schema, valid, invalid]) => {
  // Both verdicts are needed: a projection that took everything would pass the first, and one that
  // refused everything the second.
  expect(admits(schema, valid)).toBe(true);
  expect(admits(schema, invalid)).toBe(false);
});

// The pointer of each row is relative to the schema in it. The list with a single text item is
// refused because nothing closes it: it has neither `additionalItems: false` nor `maxItems`, so
// its length isn't fixed. The last row gives a unit to additional members, whose names aren't
// known, so there is no field that could carry the binding.
test.for<[schema: JsonObject, code: string, pointer: string, message: string | RegExp]>([
  [
    { type: 'number', format: 'date' },
    'UNSUPPORTED_FORMAT',
    '/format',
    /^numeric format must be float/,
  ],
  [
    { type: 'integer', format: 'float' },
    'UNSUPPORTED_FORMAT',
    '/format',
    /^numeric format must be float/,
  ],
  [
    { type: 'string', format: 'int32' },
    'UNSUPPORTED_FORMAT',
    '/format',
    /^numeric format must be float/,
  ],
  [
    { type: 'integer', format: 'int64' },
    'UNSUPPORTED_FORMAT',
    '/format',
    'int64 values need string encoding in the parameter carrier',
  ],
  [
    { ...length, 'x-ogc-unit': 'cm' },
    'METADATA_CONFLICT',
    '/x-ogc-unit',
    'conflicting Qiv and OGC unit annotations',
  ],
  [
    { type: 'number', 'x-ogc-unit': 'mm', 'x-ogc-unitLang': 'QUDT' },
    'UNSUPPORTED_UNIT_LANGUAGE',
    '/x-ogc-unitLang',
    'QUDT unit URIs have no UCUM mapping; declare UCUM',
  ],
  [
    { type: 'number', 'x-ogc-unitLang': 'UCUM' },
    'INVALID_QUANTITY',
    '/x-ogc-unitLang',
    'OGC unit language requires an OGC unit',
  ],
  [
    { type: 'number', 'x-qiv-quantity-kind': quantityKinds.length },
    'INVALID_QUANTITY',
    '/x-qiv-quantity-kind',
    'semantic quantity fields require an admitted unit',
  ],
  [
    { ...length, 'x-qiv-space': 'point' },
    'INVALID_QUANTITY',
    '/x-qiv-space',
    /^point space requires/,
  ],
  [
    { ...length, 'x-qiv-space': 'linear', 'x-qiv-reference': 'x' },
    'INVALID_QUANTITY',
    '/x-qiv-reference',
    /^point space requires/,
  ],
  [{ type: 'object', properties: 5 }, 'INVALID_SCHEMA', '/properties', /must be an object/],
  [{ type: 'text' }, 'INVALID_SCHEMA', '/type', /must be a JSON type/],
  [{ dependentRequired: { b: 'c' } }, 'INVALID_SCHEMA', '/dependentRequired', /lists of names/],
  [{ enum: [{ a: 1 }] }, 'NATIVE_PROJECTION_UNSUPPORTED', '', /a choice among objects or lists/],
  [
    { type: 'array', items: [{ type: 'string' }] },
    'NATIVE_PROJECTION_UNSUPPORTED',
    '',
    /fixed length/,
  ],
  [{ unevaluatedProperties: false }, 'NATIVE_PROJECTION_UNSUPPORTED', '', /unevaluatedProperties/],
  [
    { type: 'object', additionalProperties: length },
    'NATIVE_PROJECTION_UNSUPPORTED',
    '/additionalProperties',
    /without a field of its own/,
  ],
])('refuses %j', ([schema, code, pointer, message]) => {
  // The schema becomes member `a`, hence the prefix of the pointer. A message given as text must
  // match in full, one given as a pattern only in part.
  expect(() => createProjection(properties({ a: schema }))).toThrow(
    expect.objectContaining({
      code,
      pointer: `/properties/a${pointer}`,
      message: typeof message === 'string' ? message : expect.stringMatching(message),
    }),
  );
});

// The first two are malformed: `%` starts no valid percent escape, and JSON pointers know only
// `~0` and `~1`. In `a%2Fb` the escape decodes to a slash, which separates segments, so the
// definition named `a/b` isn't found; that would take `a~1b`. The path `List/enum` does exist, but
// a list of values stands there and not a schema.
test.for<[reference: string, code: string]>([
  ['#/definitions/%', 'INVALID_REFERENCE'],
  ['#/definitions/~2', 'INVALID_REFERENCE'],
  ['#/definitions/None', 'UNRESOLVED_REFERENCE'],
  ['#/definitions/a%2Fb', 'UNRESOLVED_REFERENCE'],
  ['https://example.org/schema', 'UNRESOLVED_REFERENCE'],
  ['#/definitions/Loop', 'CYCLIC_REFERENCE'],
  ['#/definitions/List/enum', 'NON_SCHEMA_REFERENCE'],
])('refuses the reference %s', ([reference, code]) => {
  const definitions = {
    'a/b': { type: 'number' },
    Loop: { $ref: '#/definitions/Back' },
    Back: { $ref: '#/definitions/Loop' },
    List: { enum: [1] },
  };
  // All rows share these definitions, so each one differs only in the reference that `a` makes.
  const schema = { ...properties({ a: { $ref: reference } }), definitions };
  expect(() => createProjection(schema)).toThrow(expect.objectContaining({ code }));
});

test('gives nullable quantities a type of their own', () => {
  // The same object serves both fields, to show that even equal quantities get separate
  // definitions, numbered in order.
  const nullable = { type: ['number', 'null'], minimum: 0, 'x-qiv-unit': 'mm', title: 'A' };
  const schema = properties({ a: nullable, b: nullable });
  // The title stays with the field, while the type and its limit move into the definition. The
  // bindings name the fields, not the generated types.
  expect(createProjection(schema)).toEqual({
    schema: {
      type: 'object',
      properties: {
        a: { title: 'A', type: [{ $ref: '#/definitions/qivNullableQuantity0' }, 'null'] },
        b: { title: 'A', type: [{ $ref: '#/definitions/qivNullableQuantity1' }, 'null'] },
      },
      definitions: {
        qivNullableQuantity0: { type: 'number', minimum: 0 },
        qivNullableQuantity1: { type: 'number', minimum: 0 },
      },
    },
    bindings: { '/a': { unit: 'mm' }, '/b': { unit: 'mm' } },
  });
  // An author's definition with a generated name leads to a refusal, as one of the two would
  // otherwise replace the other.
  const definitions = { qivNullableQuantity0: {} };
  expect(() => createProjection({ ...schema, definitions })).toThrow(
    'NATIVE_PROJECTION_UNSUPPORTED: reserved definition name',
  );
});

test('refuses a quantity in a type that nothing refers to', () => {
  expect(() => createProjection({ type: 'object', definitions: { Size: length } })).toThrow(
    'NATIVE_PROJECTION_UNSUPPORTED: semantic annotation in an unreferenced definition',
  );
});

test('a pattern that would run for ever refuses the value', () => {
  // The nested quantifiers can split a run of `a` in exponentially many ways. Four of them match
  // at once, but sixty followed by a `b` make the engine try the splits before it can fail. The
  // expected false means that the attempt is cut off and counts as a refused value.
  const schema = properties({ name: { type: 'string', pattern: '^(a+)+$' } });
  expect(admits(schema, { name: 'aaaa' })).toBe(true);
  expect(admits(schema, { name: `${'a'.repeat(60)}b` })).toBe(false);
});

test('refuses schemas beyond its budget', () => {
  let deep: JsonObject = {};
  // The nesting is built by a loop and goes far beyond `maximumDepth`, which is 96. The walk stops
  // at depth 97 with the coded error, well before the other levels are visited.
  for (let level = 0; level < 10_000; level++) deep = { not: deep };
  expect(() => createProjection(deep)).toThrow('SCHEMA_LIMIT: depth or node budget exceeded');
});

test('gives manifests a draft-07 schema that says the same', async () => {
  // Carries all four quantity keywords, so the round trip shows that none of them gets lost.
  const point = {
    type: 'number',
    'x-qiv-unit': 'Cel',
    'x-qiv-quantity-kind': quantityKinds.temperature,
    'x-qiv-space': 'point',
    'x-qiv-reference': quantityReferences.thermodynamicAbsoluteZero,
  };
  // Written in just the forms that the legacy projection produces, because the result is compared
  // whole: `definitions`, a list in `items` with both length limits, and a titled reference inside
  // `allOf`. An equivalent schema with `prefixItems` would come back in the draft-07 form and fail
  // the comparison.
  const schema = {
    $schema: 'http://json-schema.org/draft-07/schema#',
    type: 'object',
    properties: {
      width: { ...length, minimum: 1, description: 'Outer width' },
      bed: point,
      steps: { type: 'integer', format: 'int32' },
      pair: {
        type: 'array',
        items: [{ type: 'string' }, { type: 'number' }],
        additionalItems: false,
        minItems: 2,
        maxItems: 2,
      },
      hole: { title: 'Hole', allOf: [{ $ref: '#/definitions/Hole' }] },
      spare: { anyOf: [{ $ref: '#/definitions/Hole' }, { type: 'null' }] },
    },
    required: ['width'],
    definitions: { Hole: properties({ diameter: length }) },
  };
  // `width` is required and at least 1, so the defaults have to give it.
  const input = manifestInputOf(project(schema, { width: 2 }));
  expect((await compileParameterManifest(input)).legacyProjection).toEqual(schema);
});

// These rows start from JSON Structure, since some of its types have no authored form here. The
// `minimum` of a decimal is text and is dropped, as draft-07 limits are numbers. The sets in
// `required` become a `oneOf` inside `allOf`. In the last row `additionalProperties: false` goes,
// because it would rule out the inherited member `base`.
test.for<[structure: JsonObject, legacy: JsonObject]>([
  [{ type: 'decimal', minimum: '1' }, { type: 'string' }],
  [{ type: ['int32', 'null'] }, { type: ['integer', 'null'], format: 'int32' }],
  [{ type: 'datetime' }, { type: 'string', format: 'date-time' }],
  [
    { type: 'map', values: { type: 'string' }, maxEntries: 2 },
    { type: 'object', additionalProperties: { type: 'string' }, maxProperties: 2 },
  ],
  [
    { type: 'set', items: { type: 'float' } },
    { type: 'array', items: { type: 'number', format: 'float' }, uniqueItems: true },
  ],
  [
    { type: 'choice', choices: { a: { type: 'string' } } },
    {
      type: 'object',
      properties: { a: { type: 'string' } },
      additionalProperties: false,
      minProperties: 1,
      maxProperties: 1,
    },
  ],
  [
    {
      type: 'object',
      properties: { a: { type: 'any' }, b: { type: 'any' } },
      required: [['a'], ['b']],
    },
    {
      type: 'object',
      properties: { a: {}, b: {} },
      allOf: [{ oneOf: [{ required: ['a'] }, { required: ['b'] }] }],
    },
  ],
  [
    { type: 'object', $extends: '#/definitions/Base', additionalProperties: false },
    { type: 'object', allOf: [{ $ref: '#/definitions/Base' }] },
  ],
])('writes %j as %j for readers of JSON Schema', async ([structure, legacy]) => {
  // Each row gets this definition, though only the one with `$extends` refers to it.
  const Base = { type: 'object', abstract: true, properties: { base: { type: 'string' } } };
  const declaration = declarationOf({ field: structure }, { root: { definitions: { Base } } });
  const { legacyProjection } = await compileParameterManifest(manifestInputOf(declaration));
  // Comparing the properties alone leaves the definitions and the root keywords out of the rows.
  expect(legacyProjection.properties).toEqual({ field: legacy });
});

test('tells that fields of one schema node disagree', async () => {
  const declaration = project(properties({ holes: { type: 'array', items: { type: 'number' } } }));
  // These replace the bindings of the projection. All three fields are items of one list and so
  // share the schema node `/properties/holes/items`, which can carry only one unit.
  const bindings = {
    '/holes/0': { unit: 'mm' },
    '/holes/1': { unit: 'cm' },
    '/holes/2': { unit: 'm' },
  };
  const input = manifestInputOf({ ...declaration, bindings });
  const { diagnostics, legacyProjection } = await compileParameterManifest(input);
  // One entry is expected for three units: the second binding starts the dispute, and the third
  // finds the node already disputed. `toMatchObject` also compares the length of a list, so a
  // further diagnostic would fail.
  expect(diagnostics).toMatchObject([
    {
      message: 'bindings sharing this schema node disagree, so it carries none',
      pointer: '/properties/holes/items',
    },
  ]);
  expect(legacyProjection).toMatchObject(properties({ holes: { items: { type: 'number' } } }));
});
