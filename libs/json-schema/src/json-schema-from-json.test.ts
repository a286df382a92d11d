/*
 * Covers deriving a schema from an example value and finding the type that several types share.
 * Lists get the most cases, because one `items` schema has to fit all elements, and each derived
 * schema is also run against its own example.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import { expect, test } from 'vitest';
import { validateJsonSchemaValue } from './json-schema-value.ts';
import { getCommonTypeFromArrayOfTypes, jsonSchemaFromJson } from './json-schema-from-json.ts';

test('an example becomes a closed and complete schema with its values as defaults', async () => {
  // Parsing makes `__proto__` an own property, whereas in an object literal it would set the
  // prototype. The expected object uses a computed key for the same reason.
  const example = JSON.parse(
    '{"width": 10, "label": "x", "boltSize": {"h": 2.5}, "tags": ["a", "b"], "none": null, "__proto__": true, "empty": []}',
  );
  const schema = await jsonSchemaFromJson(example);
  expect(schema).toEqual({
    $schema: 'http://json-schema.org/draft-07/schema#',
    type: 'object',
    properties: {
      width: { type: 'number', default: 10 },
      label: { type: 'string', default: 'x' },
      boltSize: {
        type: 'object',
        title: 'Bolt Size',
        properties: { h: { type: 'number', default: 2.5 } },
        required: ['h'],
        additionalProperties: false,
      },
      tags: { type: 'array', items: { type: 'string', default: 'a' } },
      none: {},
      ['__proto__']: { type: 'boolean', default: true },
      empty: { type: 'array' },
    },
    required: ['__proto__', 'boltSize', 'empty', 'label', 'none', 'tags', 'width'],
    additionalProperties: false,
    title: 'Root',
  });
  // `toEqual` ignores the order of keys, so the order is checked separately.
  expect(Object.keys(schema).at(0)).toBe('$schema');
  expect(Object.keys(schema).at(-1)).toBe('title');
});

// `undefined` means that no `items` is expected. The first element gives the schema and its
// default: `[null, 1]` gives `{}`, which admits anything, while `[1, null]` starts from a number
// that null doesn't fit, so `items` is dropped. The `toString` row has a key that every object
// inherits.
test.for<[list: JsonValue, items: JsonObject | undefined]>([
  [[1, 2.5], { type: 'number', default: 1 }],
  [[1, 'a'], undefined],
  [[1, null], undefined],
  [[null, 1], {}],
  [[[1, 2], []], { type: 'array', items: { type: 'number', default: 1 } }],
  [[[1], ['a']], undefined],
  [[{ x: 1 }, { x: 1, y: 2 }], undefined],
  [[{ x: 1 }, { toString: 1 }], undefined],
])('%j passes its own schema', async ([list, items]) => {
  const schema = await jsonSchemaFromJson({ list });
  expect(schema).toHaveProperty('properties.list', { type: 'array', ...(items && { items }) });
  expect(validateJsonSchemaValue(schema, { list })).toBe(true);
});

test('an example of 10,000 levels is refused', async () => {
  // The message is matched so that a stack overflow, which also rejects, wouldn't pass.
  let example = {};
  for (let level = 0; level < 10_000; level += 1) example = { example };
  await expect(jsonSchemaFromJson(example)).rejects.toThrow('levels');
});

// Undefined entries are skipped, integer widens to number in either order, and an empty list has
// no common type.
test.for<[types: (string | undefined)[], common: string | undefined]>([
  [['integer', 'number'], 'number'],
  [['number', 'integer'], 'number'],
  [[undefined, 'string', undefined, 'string'], 'string'],
  [['string', 'number'], undefined],
  [['integer', 'integer'], 'integer'],
  [[], undefined],
])('%j have the common type %s', ([types, common]) => {
  expect(getCommonTypeFromArrayOfTypes(types)).toBe(common);
});
