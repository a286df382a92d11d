/* oxlint-disable unicorn/no-thenable -- "then" is a keyword of schemas */
import { describe, expect, test } from 'vitest';
import { documentWithValue, exampleDocument } from '../fixtures/example-document.ts';
import { prepareInstanceCheck } from './instance-check.ts';

type Members = Record<string, unknown>;

const definitions = {
  Hole: { type: 'object', properties: { diameter: { type: 'double' } }, required: ['diameter'] },
  Cover: { type: 'string', enum: ['flat', 'domed'] },
  Shape: { type: 'object', abstract: true, properties: { area: { type: 'double' } } },
  Circle: {
    type: 'object',
    $extends: '#/definitions/Shape',
    properties: { radius: { type: 'double' } },
    required: ['area', 'radius'],
    additionalProperties: false,
  },
  Tree: { type: 'object', properties: { child: { type: { $ref: '#/definitions/Tree' } } } },
};

/** The codes and places of the faults of a value, whose schema stands at "value". */
function faultsOf(schema: Members, value: unknown): string[] {
  const check = prepareInstanceCheck(documentWithValue(schema, definitions));
  return check({ value }).map(({ code, path }) => `${code} ${path.replace('#/value', '')}`);
}

test('names the choices that a value is none of', () => {
  const choices = ['flat', 'domed'].map((name) => ({ type: 'string', const: name }));
  const check = prepareInstanceCheck(documentWithValue({ oneOf: choices }, definitions));
  expect(check({ value: 'Flat' })).toMatchObject([
    { message: '"Flat" is none of "flat", "domed"' },
  ]);
});

const textOfInt128 = String(2n ** 127n);

describe('types', () => {
  test.for<[type: string, fitting: unknown[], ...misfits: [value: unknown, code: string][]]>([
    ['string', ['', 'a'], [1, 'STRING_EXPECTED']],
    ['boolean', [true], ['true', 'BOOLEAN_EXPECTED']],
    ['null', [null], [0, 'NULL_EXPECTED']],
    ['double', [1.5, -0], ['1', 'NUMBER_EXPECTED'], [NaN, 'NUMBER_EXPECTED']],
    ['float', [3.4e38], [3.5e38, 'NUMBER_EXPECTED']],
    ['integer', [2 ** 53, -3], [1.5, 'INTEGER_EXPECTED'], ['1', 'INTEGER_EXPECTED']],
    ['int8', [-128, 127], [128, 'INT_RANGE_INVALID'], [-129, 'INT_RANGE_INVALID']],
    ['uint32', [0, 4294967295], [-1, 'INT_RANGE_INVALID'], [4294967296, 'INT_RANGE_INVALID']],
    [
      'int64',
      ['9223372036854775807', '-9223372036854775808'],
      ['9223372036854775808', 'INT_RANGE_INVALID'],
      [5, 'DECIMAL_EXPECTED'],
      ['05', 'DECIMAL_EXPECTED'],
      ['1.0', 'DECIMAL_EXPECTED'],
    ],
    ['int128', [`-${textOfInt128}`], [textOfInt128, 'INT_RANGE_INVALID']],
    [
      'uint128',
      [String(2n ** 128n - 1n)],
      ['-1', 'DECIMAL_EXPECTED'],
      ['9'.repeat(1_000_000), 'INT_RANGE_INVALID'],
    ],
    ['decimal', ['5', '-0.50'], ['.5', 'DECIMAL_EXPECTED'], ['1e3', 'DECIMAL_EXPECTED']],
    [
      'date',
      ['2024-02-29', '0001-01-01'],
      ['2023-02-29', 'DATE_FORMAT_INVALID'],
      ['2024-13-01', 'DATE_FORMAT_INVALID'],
      [20240229, 'DATE_EXPECTED'],
    ],
    ['time', ['12:30:00', '12:30:00.5+02:00'], ['24:00:00', 'TIME_FORMAT_INVALID']],
    [
      'datetime',
      ['2024-02-29T12:30:00Z'],
      ['2024-02-29T12:30:00', 'DATETIME_FORMAT_INVALID'],
      ['2024-02-30T12:30:00Z', 'DATETIME_FORMAT_INVALID'],
    ],
    [
      'duration',
      ['P1Y2M3DT4H5M6.5S', 'P2W', 'PT1S'],
      ['P', 'DURATION_FORMAT_INVALID'],
      ['P1DT', 'DURATION_FORMAT_INVALID'],
      ['P1W2D', 'DURATION_FORMAT_INVALID'],
    ],
    ['uuid', ['123E4567-e89b-12d3-a456-426614174000'], ['123e4567', 'UUID_FORMAT_INVALID']],
    [
      'uri',
      ['https://[::1]/a?b#c', '../up', 'urn:a:b', ''],
      ['a b', 'URI_FORMAT_INVALID'],
      ['%2', 'URI_FORMAT_INVALID'],
      ['1a:b', 'URI_FORMAT_INVALID'],
    ],
    ['jsonpointer', ['', '/a~1b', '#/a'], ['a', 'JSONPOINTER_FORMAT_INVALID']],
    ['binary', ['', 'YWI='], ['YWI', 'BINARY_ENCODING_INVALID'], [1, 'BINARY_EXPECTED']],
    ['any', [null, [{}]]],
  ])('%s', ([type, fitting, ...misfits]) => {
    for (const value of fitting) expect(faultsOf({ type }, value), String(value)).toEqual([]);
    for (const [value, code] of misfits) {
      expect(faultsOf({ type }, value), String(value)).toEqual([`INSTANCE_${code} `]);
    }
  });
});

const any = { type: 'any' };
const text = { type: 'string' };
const number = { type: 'double' };
const sets = { type: 'object', properties: { a: any, b: any }, required: [['a'], ['b']] };
const tagged = { type: 'choice', choices: { circle: number, square: text } };
const inline = {
  type: 'choice',
  $extends: '#/definitions/Shape',
  selector: 'shape',
  choices: { circle: { type: { $ref: '#/definitions/Circle' } } },
};

describe('keywords', () => {
  test.for<
    [schema: Members, fitting: unknown[], ...misfits: [value: unknown, ...faults: string[]][]]
  >([
    [
      { ...number, minimum: 1, exclusiveMaximum: 3 },
      [1, 2.9],
      [0, 'NUMBER_MINIMUM'],
      [3, 'NUMBER_EXCLUSIVE_MAXIMUM'],
    ],
    [
      { type: 'decimal', exclusiveMinimum: '9007199254740993.10', multipleOf: '0.05' },
      ['9007199254740993.15'],
      ['9007199254740993.1', 'NUMBER_EXCLUSIVE_MINIMUM'],
      ['9007199254740993.11', 'NUMBER_MULTIPLE_OF'],
    ],
    [{ type: 'decimal', maximum: '-0.5' }, ['-0.50', '-10'], ['-0.49', 'NUMBER_MAXIMUM']],
    [{ ...number, multipleOf: 0.1 }, [0.3, 0], [0.35, 'NUMBER_MULTIPLE_OF']],
    [
      { ...text, minLength: 3, maxLength: 3 },
      ['a😀b'],
      ['a😀', 'STRING_MIN_LENGTH'],
      ['abcd', 'STRING_MAX_LENGTH'],
    ],
    [{ ...text, pattern: '^[A-Z]' }, ['Test'], ['test', 'STRING_PATTERN_MISMATCH']],
    [{ ...text, enum: ['a', 'b'] }, ['a'], ['c', 'ENUM_MISMATCH']],
    [{ ...number, const: 0 }, [-0], [1, 'CONST_MISMATCH']],

    [
      { type: 'array', items: text, minItems: 1, maxItems: 2 },
      [['a']],
      [[], 'MIN_ITEMS'],
      [['a', 1, 'c'], 'STRING_EXPECTED /1', 'MAX_ITEMS'],
      ['a', 'ARRAY_EXPECTED'],
    ],
    [
      { type: 'set', items: any },
      [[1, '1', { a: 1 }, '{"a":1}']],
      [
        [
          { a: 0, b: [1] },
          { b: [1], a: -0 },
        ],
        'SET_DUPLICATE /1',
      ],
    ],
    [
      { type: 'array', contains: text, maxContains: 1 },
      [[1, 'a']],
      [[1], 'MIN_CONTAINS'],
      [['a', 'b'], 'MAX_CONTAINS'],
    ],
    [{ type: 'array', contains: text, minContains: 0 }, [[1]]],
    [
      { type: 'tuple', properties: { x: number, name: text }, tuple: ['name', 'x'] },
      [['a', 1]],
      [['a'], 'TUPLE_LENGTH_MISMATCH'],
      [[1, 1], 'STRING_EXPECTED /0'],
    ],

    [
      { type: 'object', properties: { a: text }, required: ['a'], additionalProperties: false },
      [{ a: '' }],
      [{}, 'REQUIRED_PROPERTY_MISSING'],
      [{ a: 1, 'b/c': 2 }, 'STRING_EXPECTED /a', 'ADDITIONAL_PROPERTY_NOT_ALLOWED /b~1c'],
      [JSON.parse('{"a": "", "__proto__": 1}'), 'ADDITIONAL_PROPERTY_NOT_ALLOWED /__proto__'],
    ],
    [
      { type: 'object', properties: { toString: text }, required: ['toString'] },
      [{ toString: '' }],
      [{}, 'REQUIRED_PROPERTY_MISSING'],
    ],
    [
      { type: 'object', additionalProperties: number },
      [{ a: 1 }],
      [{ a: '' }, 'NUMBER_EXPECTED /a'],
    ],
    [
      sets,
      [{ a: 1 }],
      [{}, 'REQUIRED_PROPERTY_MISSING'],
      [{ a: 1, b: 1 }, 'REQUIRED_PROPERTY_MISSING'],
    ],
    [
      { type: 'object', dependentRequired: { a: ['b'] } },
      [{ b: 1 }],
      [{ a: 1 }, 'DEPENDENT_REQUIRED'],
    ],
    [
      { type: 'object', minProperties: 1, maxProperties: 1 },
      [{ a: 1 }],
      [{}, 'MIN_PROPERTIES'],
      [{ a: 1, b: 1 }, 'MAX_PROPERTIES'],
    ],
    [
      {
        type: 'object',
        patternProperties: { '^n': number },
        additionalProperties: false,
        properties: { n: any },
      },
      [{ n: 1 }],
      [{ n: '' }, 'NUMBER_EXPECTED /n'],
      [{ n2: 1 }, 'ADDITIONAL_PROPERTY_NOT_ALLOWED /n2'],
    ],
    [
      { type: 'object', propertyNames: { ...text, maxLength: 1 } },
      [{ a: 1 }],
      [{ ab: 1 }, 'MAP_KEY_INVALID /ab'],
    ],
    [{ type: 'object', has: number }, [{ a: '', b: 1 }], [{ a: '' }, 'MIN_CONTAINS']],
    [
      { type: 'map', values: number, minEntries: 1 },
      [{ a: 1 }],
      [{}, 'MAP_MIN_ENTRIES'],
      [{ a: '' }, 'NUMBER_EXPECTED /a'],
    ],

    [
      tagged,
      [{ circle: 1 }],
      [{}, 'CHOICE_NO_MATCH'],
      [{ oval: 1 }, 'CHOICE_UNKNOWN'],
      [{ circle: 1, square: '' }, 'CHOICE_MULTIPLE_MATCHES'],
      [{ circle: '' }, 'NUMBER_EXPECTED /circle'],
    ],
    [
      inline,
      [{ shape: 'circle', area: 1, radius: 1 }],
      [{ area: 1 }, 'CHOICE_SELECTOR_MISSING'],
      [{ shape: 1 }, 'CHOICE_SELECTOR_NOT_STRING'],
      [{ shape: 'toString' }, 'CHOICE_UNKNOWN'],
      [
        { shape: 'circle', radius: 1, colour: 1 },
        'ADDITIONAL_PROPERTY_NOT_ALLOWED /colour',
        'REQUIRED_PROPERTY_MISSING',
      ],
    ],

    [
      { type: ['null', { $ref: '#/definitions/Hole' }] },
      [null, { diameter: 1 }],
      [{}, 'TYPE_MISMATCH'],
    ],
    [
      { type: { $ref: '#/definitions/Cover' }, maxLength: 4 },
      ['flat'],
      ['domed', 'STRING_MAX_LENGTH'],
      ['x', 'ENUM_MISMATCH'],
    ],
    [
      { allOf: [text, { ...text, minLength: 1 }] },
      ['a'],
      [1, 'STRING_EXPECTED', 'STRING_EXPECTED'],
    ],
    [{ anyOf: [text, number] }, ['a', 1], [null, 'ANY_OF_NONE_MATCHED']],
    [
      { oneOf: [number, { type: 'integer' }] },
      [1.5],
      [1, 'ONE_OF_INVALID_COUNT'],
      ['', 'ONE_OF_INVALID_COUNT'],
    ],
    [{ ...any, not: text }, [1], ['', 'NOT_MATCHED']],
    [
      {
        type: 'object',
        if: { required: ['a'] },
        then: { required: ['b'] },
        else: { required: ['c'] },
      },
      [{ a: 1, b: 1 }, { c: 1 }],
      [{ a: 1 }, 'REQUIRED_PROPERTY_MISSING'],
      [{}, 'REQUIRED_PROPERTY_MISSING'],
    ],
  ])('%j', ([schema, fitting, ...misfits]) => {
    for (const value of fitting) expect(faultsOf(schema, value), JSON.stringify(value)).toEqual([]);
    for (const [value, ...faults] of misfits) {
      expect(faultsOf(schema, value), JSON.stringify(value)).toEqual(
        faults.map((fault) => `INSTANCE_${fault.includes(' ') ? fault : `${fault} `}`),
      );
    }
  });

  test.for<[format: string, fitting: string, misfit: string]>([
    ['email', 'a.b@example.com', 'a..b@example.com'],
    ['ipv4', '192.168.0.1', '192.168.00.1'],
    ['ipv6', '::ffff:1.2.3.4', '1::2::3'],
    ['hostname', 'a-b.example', '-a.example'],
    ['uri', 'urn:a', 'a/b'],
    ['uri-reference', 'a/b', 'a\\b'],
    ['date', '2024-02-29', '2024-2-29'],
    ['time', '12:30:00Z', '12:30'],
    ['date-time', '2024-02-29T12:30:00Z', '2024-02-29'],
    ['uuid', '123e4567-e89b-12d3-a456-426614174000', 'x'],
  ])('format %s', ([format, fitting, misfit]) => {
    expect(faultsOf({ ...text, format }, fitting)).toEqual([]);
    expect(faultsOf({ ...text, format }, misfit)).toEqual([
      expect.stringMatching(/^INSTANCE_FORMAT_\w+_INVALID $/),
    ]);
  });
});

describe('documents', () => {
  const closed = { type: 'object', properties: {}, additionalProperties: false, maxProperties: 0 };

  test('$schema and $uses of a value speak about it, at its root only', () => {
    const check = prepareInstanceCheck(exampleDocument({ ...closed }));
    expect(check({ $schema: 'urn:example:bracket', $uses: [] })).toEqual([]);
    expect(faultsOf(closed, { $schema: 'x' })).toHaveLength(2);
  });

  test('$root names the type of the values', () => {
    const check = prepareInstanceCheck(
      exampleDocument({ $root: '#/definitions/Cover', definitions }),
    );
    expect(check('flat')).toEqual([]);
    expect(check('round')).toHaveLength(1);
  });

  test('a library describes no values', () => {
    const [finding] = prepareInstanceCheck(exampleDocument({ definitions }))({});
    expect(finding?.code).toBe('INSTANCE_ROOT_UNRESOLVED');
  });

  test('an unsound document is refused before it meets a value', () => {
    const document = documentWithValue({ type: 'none' });
    expect(() => prepareInstanceCheck(document)).toThrow(/^#\/properties\/value\/type: /);
  });
});

describe('hostile values and schemas end', () => {
  test('10,000 levels', () => {
    let value: Members = {};
    for (let level = 0; level < 10_000; level += 1) value = { child: value };
    const tree = { type: { $ref: '#/definitions/Tree' } };
    expect(faultsOf(tree, value)).toEqual(['INSTANCE_MAX_DEPTH_EXCEEDED #']);
    expect(faultsOf(tree, { child: { child: {} } })).toEqual([]);
  });

  test.for<[name: string, length: number, link: (next: Members) => Members]>([
    ['10,000 references in a row', 10_000, (next) => ({ type: next })],
    ['work that doubles 60 times', 60, (next) => ({ allOf: [{ type: next }, { type: next }] })],
  ])('%s', ([, length, link]) => {
    const types: Members = { [`T${length}`]: text };
    for (let index = 0; index < length; index += 1) {
      types[`T${index}`] = link({ $ref: `#/definitions/T${index + 1}` });
    }
    const check = prepareInstanceCheck(
      exampleDocument({ $root: '#/definitions/T0', definitions: types }),
    );
    expect(check('a').map(({ code }) => code)).toEqual(['INSTANCE_MAX_DEPTH_EXCEEDED']);
  });

  test('a pattern that runs for ever refuses the value, whatever its answer is used for', () => {
    const endless = { ...text, pattern: '^(a+)+$' };
    const value = `${'a'.repeat(50)}!`;
    const refusal = 'INSTANCE_STRING_PATTERN_MISMATCH ';
    expect(faultsOf(endless, value)).toEqual([refusal]);
    expect(faultsOf({ ...any, not: endless }, value)).toContain(refusal);
    expect(faultsOf({ anyOf: [endless, number, text] }, value)).toEqual([refusal]);
    expect(faultsOf(endless, 'aaa')).toEqual([]);
  });
});
