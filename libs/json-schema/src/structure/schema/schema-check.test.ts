/* oxlint-disable unicorn/no-thenable -- "then" is a keyword of schemas */
import { describe, expect, test } from 'vitest';
import { documentWithValue, exampleDocument } from '../fixtures/example-document.ts';
import { checkSchema } from './schema-check.ts';

type Members = Record<string, unknown>;

/**
 * Reduces each finding to its code and path, so the tests fix what is found, where and in which
 * order, while the wording of messages stays free to change.
 */
function faultsOf(document: unknown): string[] {
  return checkSchema(document).map(({ code, path }) => `${code} ${path}`);
}

/**
 * The name goes into the pointer as it stands, so a test has to write escapes itself: `a~1b` for
 * the key `a/b`, `my%20size` for a key with a space. That also lets tests pass malformed ones such
 * as `a~2b` and `%zz`.
 */
function ref(name: string): Members {
  return { $ref: `#/definitions/${name}` };
}

/**
 * Types that the cases below refer to. `fasteners` has neither `type` nor a composition keyword,
 * which makes it a namespace; one type in it is named `default` to show that a name isn't taken
 * for the keyword. `Tree` and `Leaves` contain each other, but only through properties and items,
 * so their values can end.
 */
const definitions = {
  Hole: { type: 'object', properties: { diameter: { type: 'double' } } },
  Cover: { type: 'string', enum: ['flat', 'domed'] },
  Base: { type: 'object', abstract: true, properties: { id: { type: 'string' } } },
  Length: { type: 'decimal' },
  'my size': { type: 'int32' },
  fasteners: { 'a/b': { type: 'string' }, default: { type: 'object', properties: {} } },
  Tree: {
    type: 'object',
    properties: { left: { type: [ref('Tree'), 'null'] }, leaves: { type: ref('Leaves') } },
  },
  Leaves: { type: 'array', items: { type: ref('Tree') } },
};

// Rows that must give no finding, many of them close to a fault. Property names such as `toString`
// and `$ref` must be read as names. The `__proto__` row goes through `JSON.parse` because an
// object literal would set the prototype instead of making an own key. In the last row `default`
// and `examples` hold what looks like broken schemas, but is data.
describe('sound schemas', () => {
  test.for<Members>([
    { type: 'object', properties: { toString: { type: 'string' }, $ref: { type: 'string' } } },
    { type: 'object', properties: JSON.parse('{"__proto__": {"type": "string"}}') },
    { type: 'object', properties: { 'x-qiv-width': { type: 'any' } }, 'x-note': { type: 'none' } },
    { type: { $ref: '#/definitions/my%20size', description: 'how large it is' } },
    { type: ref('fasteners/a~1b') },
    { type: ref('Tree') },
    { type: ref('Bracket') },
    { type: ['string', ref('Hole'), 'null'] },
    { type: ref('Length'), minimum: '0.50' },
    { type: ['int32', 'string'], minimum: 3, maxLength: 5 },
    { type: 'int64', minimum: '-9223372036854775808', multipleOf: '10' },
    { type: 'array', contains: { type: 'string' }, minContains: 0 },
    { type: 'set', items: { type: 'string' }, uniqueItems: true },
    { type: 'string', pattern: '^[a-z]+$', format: 'unheard-of' },
    { type: 'object', $extends: '#/definitions/Base', properties: {}, required: ['id'] },
    {
      type: 'object',
      properties: { a: { type: 'string' }, b: { type: 'string' } },
      required: [['a'], ['b']],
    },
    {
      type: 'tuple',
      properties: { x: { type: 'double' }, y: { type: 'double' } },
      tuple: ['y', 'x'],
    },
    {
      type: 'object',
      properties: { kind: { type: 'string' }, size: { type: 'int8' } },
      if: { properties: { kind: { type: 'string', const: 'large' } } },
      then: { required: ['size'] },
    },
    { anyOf: [{ type: 'string' }, { not: { type: 'any' } }] },
    { type: 'any', default: { $ref: 1, type: 5 }, examples: [{ type: 'none' }] },
  ])('%j', (schema) => {
    expect(faultsOf(documentWithValue(schema, definitions))).toEqual([]);
  });
});

// Each row holds a schema and all the findings it must give, in order. Paths are relative to the
// schema, so a code followed by a bare space means a fault of the schema itself. Some rows show
// that a reference is followed for one rule and not for another: `minItems` is refused because
// `Hole` is an object, while `const` is refused beside a reference to `Cover` although that is a
// string type.
describe('faults of a schema', () => {
  test.for<[schema: unknown, ...faults: string[]]>([
    ['text', 'SCHEMA_INVALID_TYPE '],
    [{}, 'SCHEMA_MISSING_TYPE '],
    [ref('Hole'), 'SCHEMA_MISSING_TYPE ', 'SCHEMA_REF_NOT_IN_TYPE /$ref'],
    [{ type: 'toString' }, 'SCHEMA_TYPE_INVALID /type'],
    [{ type: 5 }, 'SCHEMA_KEYWORD_INVALID_TYPE /type'],
    [{ type: [] }, 'SCHEMA_TYPE_ARRAY_EMPTY /type'],
    [{ type: ['string', 'object'] }, 'SCHEMA_TYPE_INVALID /type/1'],
    [{ type: [{ type: 'string' }] }, 'SCHEMA_TYPE_OBJECT_MISSING_REF /type/0'],
    [{ type: ref('constructor') }, 'SCHEMA_REF_NOT_FOUND /type'],
    [{ type: ref('fasteners') }, 'SCHEMA_REF_NOT_FOUND /type'],
    [{ type: ref('Hole/properties/diameter') }, 'SCHEMA_REF_NOT_FOUND /type'],
    [{ type: ref('a~2b') }, 'SCHEMA_REF_NOT_FOUND /type'],
    [{ type: ref('%zz') }, 'SCHEMA_REF_NOT_FOUND /type'],
    [{ type: ref('Base') }, 'SCHEMA_TYPE_INVALID /type'],
    [{ type: 'string', name: '5 holes' }, 'SCHEMA_NAME_INVALID /name'],

    [{ type: 'object', properties: [] }, 'SCHEMA_PROPERTIES_NOT_OBJECT /properties'],
    [
      { type: 'object', additionalProperties: 1 },
      'SCHEMA_ADDITIONAL_PROPERTIES_INVALID /additionalProperties',
    ],
    [{ type: 'object', required: 'a' }, 'SCHEMA_REQUIRED_NOT_ARRAY /required'],
    [{ type: 'object', required: [1] }, 'SCHEMA_REQUIRED_ITEM_NOT_STRING /required/0'],
    [{ type: 'object', required: ['a'] }, 'SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED /required/0'],
    [{ type: 'string', required: [] }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /required'],
    [{ type: 'set' }, 'SCHEMA_ARRAY_MISSING_ITEMS '],
    [{ type: 'map' }, 'SCHEMA_MAP_MISSING_VALUES '],
    [{ type: 'tuple', properties: {} }, 'SCHEMA_TUPLE_MISSING_DEFINITION '],
    [{ type: 'tuple', properties: {}, tuple: 'a' }, 'SCHEMA_TUPLE_ORDER_NOT_ARRAY /tuple'],
    [
      { type: 'tuple', properties: { a: { type: 'any' } }, tuple: ['b'] },
      'SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED /tuple/0',
      'SCHEMA_REQUIRED_PROPERTY_NOT_DEFINED /tuple',
    ],
    [{ type: 'choice' }, 'SCHEMA_CHOICE_MISSING_CHOICES '],
    [{ type: 'choice', choices: [] }, 'SCHEMA_CHOICES_NOT_OBJECT /choices'],

    [{ type: 'string', enum: 'a' }, 'SCHEMA_ENUM_NOT_ARRAY /enum'],
    [{ type: 'string', enum: [] }, 'SCHEMA_ENUM_EMPTY /enum'],
    [{ type: 'double', enum: [0, -0] }, 'SCHEMA_ENUM_DUPLICATES /enum'],
    [{ type: 'int8', enum: [1, 200] }, 'SCHEMA_KEYWORD_INVALID_TYPE /enum/1'],
    [{ type: ['string', 'null'], enum: ['a'] }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /enum'],
    [{ type: ref('Cover'), const: 'flat' }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /const'],

    [{ type: 'string', minimum: 1 }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /minimum'],
    [{ type: ref('Hole'), minItems: 1 }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /minItems'],
    [{ type: 'decimal', minimum: 1 }, 'SCHEMA_NUMBER_CONSTRAINT_INVALID /minimum'],
    [{ type: 'int32', maximum: '1' }, 'SCHEMA_NUMBER_CONSTRAINT_INVALID /maximum'],
    [{ type: 'double', multipleOf: 0 }, 'SCHEMA_POSITIVE_NUMBER_CONSTRAINT_INVALID /multipleOf'],
    [{ type: 'string', minLength: -1 }, 'SCHEMA_INTEGER_CONSTRAINT_INVALID /minLength'],
    [{ type: 'string', pattern: 1 }, 'SCHEMA_PATTERN_NOT_STRING /pattern'],
    [{ type: 'string', pattern: '(' }, 'SCHEMA_PATTERN_INVALID /pattern'],
    [
      { type: 'object', patternProperties: { '[': { type: 'any' } } },
      'SCHEMA_PATTERN_INVALID /patternProperties/[',
    ],
    [
      { type: 'object', propertyNames: { type: 'int8' } },
      'SCHEMA_KEYWORD_INVALID_TYPE /propertyNames',
    ],
    [
      { type: 'object', dependentRequired: { a: 'b' } },
      'SCHEMA_KEYWORD_INVALID_TYPE /dependentRequired',
    ],
    [
      { type: 'array', items: { type: 'any' }, uniqueItems: 1 },
      'SCHEMA_UNIQUE_ITEMS_NOT_BOOLEAN /uniqueItems',
    ],
    [
      { type: 'double', exclusiveMinimum: 2, maximum: 1 },
      'SCHEMA_MIN_GREATER_THAN_MAX /exclusiveMinimum',
    ],
    [{ type: 'decimal', minimum: '10.00', maximum: '9.5' }, 'SCHEMA_MIN_GREATER_THAN_MAX /minimum'],
    [{ anyOf: {} }, 'SCHEMA_COMPOSITION_NOT_ARRAY /anyOf'],
    [{ oneOf: [] }, 'SCHEMA_COMPOSITION_EMPTY /oneOf'],

    [{ type: 'string', abstract: true }, 'SCHEMA_CONSTRAINT_INVALID_FOR_TYPE /abstract'],
    [
      { type: 'object', abstract: true, additionalProperties: false },
      'SCHEMA_KEYWORD_INVALID_TYPE /additionalProperties',
    ],
    [{ type: 'object', $extends: [] }, 'SCHEMA_KEYWORD_EMPTY /$extends'],
    [{ type: 'object', $extends: '#/definitions/None' }, 'SCHEMA_REF_NOT_FOUND /$extends'],
    [
      { type: 'object', $extends: '#/definitions/Base', properties: { id: { type: 'string' } } },
      'SCHEMA_KEYWORD_INVALID_TYPE /properties/id',
    ],
  ])('%j', ([schema, ...faults]) => {
    // Codes have no spaces, and `replace` with a string changes the first match only, so the
    // prefix lands right before the path. `SCHEMA_ENUM_EMPTY /enum` becomes `SCHEMA_ENUM_EMPTY
    // #/properties/value/enum`.
    expect(faultsOf(documentWithValue(schema, definitions))).toEqual(
      faults.map((fault) => fault.replace(' ', ' #/properties/value')),
    );
  });
});

// Here the rows are whole documents, so their paths are written in full, and a row without faults
// must be sound. The row with `$schema: 'extended'` is written out by hand because it has to lack
// `$id` and `name`.
describe('documents', () => {
  test.for<[document: unknown, ...faults: string[]]>([
    [exampleDocument({ type: 'string' })],
    [exampleDocument({ $root: '#/definitions/Hole', definitions })],
    [exampleDocument({ definitions })],
    [exampleDocument({ oneOf: [{ type: 'string' }] })],
    [null, 'SCHEMA_NULL #'],
    [[], 'SCHEMA_INVALID_TYPE #'],
    [exampleDocument(), 'SCHEMA_ROOT_MISSING_TYPE #'],
    [exampleDocument({ type: ['string', 'null'] }), 'SCHEMA_KEYWORD_INVALID_TYPE #/type'],
    [
      { type: 'any', $schema: 'extended' },
      'SCHEMA_KEYWORD_INVALID_TYPE #/$schema',
      'SCHEMA_KEYWORD_INVALID_TYPE #/$id',
      'SCHEMA_KEYWORD_INVALID_TYPE #/name',
    ],
    [
      exampleDocument({ type: 'any', $root: '#/definitions/Base', definitions }),
      'SCHEMA_KEYWORD_INVALID_TYPE #/$root',
      'SCHEMA_TYPE_INVALID #/$root',
    ],
    [
      // Names of types may be keywords; what stands below them is checked all the same.
      exampleDocument({ definitions: { sizes: { enum: { type: 'none' }, default: 5 } } }),
      'SCHEMA_TYPE_INVALID #/definitions/sizes/enum/type',
      'SCHEMA_INVALID_TYPE #/definitions/sizes/default',
    ],
  ])('%#: %j', ([document, ...faults]) => {
    expect(faultsOf(document)).toEqual(faults);
  });
});

// A type that leads back to itself with no object or list between can never be resolved. An alias
// loop is reported once, at `A`, though `B` is part of it. A loop of extensions is reported at
// both types, since each finds itself among its ancestors. For choices the `selector` decides:
// with it the loop is a fault, without it the same reference is allowed.
describe('types within themselves', () => {
  test.for<[name: string, definitions: Members, ...faults: string[]]>([
    [
      'an alias',
      { A: { type: ref('B') }, B: { type: ref('A') } },
      'SCHEMA_REF_CIRCULAR #/definitions/A',
    ],
    ['a union', { A: { type: ['null', ref('A')] } }, 'SCHEMA_REF_CIRCULAR #/definitions/A'],
    [
      'a composition',
      { A: { allOf: [{ not: { type: ref('A') } }] } },
      'SCHEMA_REF_CIRCULAR #/definitions/A',
    ],
    [
      'an inline choice',
      { A: { type: 'choice', selector: 'kind', choices: { a: { type: ref('A') } } } },
      'SCHEMA_REF_CIRCULAR #/definitions/A',
    ],
    [
      'an extension',
      {
        A: { type: 'object', $extends: '#/definitions/B' },
        B: { type: 'object', $extends: ['#/definitions/A'] },
      },
      'SCHEMA_REF_CIRCULAR #/definitions/A/$extends',
      'SCHEMA_REF_CIRCULAR #/definitions/B/$extends',
    ],
    ['a tagged choice', { A: { type: 'choice', choices: { a: { type: ref('A') } } } }],
  ])('%s', ([, types, ...faults]) => {
    // The first element only names the test and is skipped here.
    expect(faultsOf(exampleDocument({ definitions: types }))).toEqual(faults);
  });
});

/**
 * Makes a document with the types T0 to T`length`, each built by `link` from a reference to the
 * next, and the last a plain string. With a length of 2, T0 leads to T1 and T1 to T2, the string.
 * The document stays flat however long the chain is.
 */
function chain(length: number, link: (next: Members) => Members): Members {
  const types: Members = { [`T${length}`]: { type: 'string' } };
  for (let index = 0; index < length; index += 1) types[`T${index}`] = link(ref(`T${index + 1}`));
  return exampleDocument({ definitions: types });
}

// Depth and length that could exhaust the call stack must end in ordinary findings, or in none,
// and not in an exception.
describe('hostile documents end', () => {
  test('10,000 levels', () => {
    let schema: Members = { type: 'string' };
    // Wraps from the inside out in a loop, so that building the schema needs no recursion itself.
    for (let level = 0; level < 10_000; level += 1) schema = { type: 'array', items: schema };
    // Nesting that is too deep gives one finding for the whole document, at its root and not at
    // the level where the limit is passed.
    expect(faultsOf(documentWithValue(schema))).toEqual(['SCHEMA_MAX_DEPTH_EXCEEDED #']);
  });

  test('10,000 references in a row', () => {
    // A long chain is no fault, as nothing in it is nested. `minLength` on each link makes the
    // check find out that the chain ends in a string. Following it anew from every type would take
    // about 50 million steps in all: 10,000 from T0, 9,999 from T1 and so on.
    expect(faultsOf(chain(10_000, (next) => ({ type: next, minLength: 1 })))).toEqual([]);
  });

  test('10,000 types in a line of descent', () => {
    // `$extends` takes the pointer as text, so it is taken out of the reference object.
    const document = chain(10_000, ({ $ref }) => ({ type: 'object', $extends: $ref }));
    // Types near the end have few ancestors and stay within the limit: T9999 has just one. The
    // number of findings thus depends on the limit, and the test asks only that no other code
    // turns up.
    expect(new Set(checkSchema(document).map(({ code }) => code))).toEqual(
      new Set(['SCHEMA_MAX_DEPTH_EXCEEDED']),
    );
  });
});
