/*
 * Tests how the JSON Schemas of two export steps are merged, how pinned options are left out and
 * how defaults are read. The schemas are derived from zod types, so the expectations also show
 * which options the derivation counts as required. Most cases share one source, with an optional
 * `unit` and a required `quality`.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { deriveJsonSchema } from './derived-schemas.ts';
import { inputDefaults, mergeJsonSchemas, omitJsonSchemaProperties } from './option-schemas.ts';

const entry = (schema: z.ZodType) => deriveJsonSchema(schema, 'test');
const source = entry(z.object({ unit: z.string().default('mm'), quality: z.string() }));
/**
 * No options at all: a merge hands back the other entry itself, which `toBe` checks below.
 */
const empty = { schema: {}, defaults: {} };

test('a transcoded export takes the options of both its steps', () => {
  const target = entry(z.object({ binary: z.boolean().default(true), precision: z.number() }));
  const { schema, defaults } = mergeJsonSchemas(
    { ...source, defaults: { unit: 'mm' } },
    { ...target, defaults: { binary: true } },
  );
  expect(Object.keys(schema['properties']!)).toEqual(['unit', 'quality', 'binary', 'precision']);
  // `unit` and `binary` have defaults, so callers may leave them out.
  expect(schema['required']).toEqual(['quality', 'precision']);
  expect(defaults).toEqual({ unit: 'mm', binary: true });
  expect(mergeJsonSchemas(empty, target)).toBe(target);
  expect(mergeJsonSchemas(source, empty)).toBe(source);
});

test('each branch of a union takes the options of the source too', () => {
  const binary = z.object({ kind: z.literal('binary') });
  const target = entry(
    z.union([binary, z.object({ kind: z.literal('text'), digits: z.number() })]),
  );
  const { anyOf } = mergeJsonSchemas(source, target).schema as { anyOf: { properties: object }[] };
  expect(anyOf.map(({ properties }) => Object.keys(properties))).toEqual([
    ['unit', 'quality', 'kind'],
    ['unit', 'quality', 'kind', 'digits'],
  ]);
  // `true` is a valid JSON Schema but has no properties that the source's could join.
  expect(() => mergeJsonSchemas(source, { schema: { oneOf: [true] }, defaults: {} })).toThrow(
    new TypeError('Cannot merge source schema into a boolean target schema branch.'),
  );
});

test('an option of both steps is refused until the source one is pinned', () => {
  const target = entry(z.object({ unit: z.string(), quality: z.string() }));
  expect(() => mergeJsonSchemas(source, target, { source: 'glb', target: 'obj' })).toThrow(
    "Export option schema collision between glb and obj: unit, quality. Rename one owner's option or pin the source option on the transcoder edge.",
  );
  // With both names gone, the `required` key goes too instead of staying as an empty list.
  const free = omitJsonSchemaProperties(source, ['unit', 'quality']);
  expect(free).toEqual({ schema: { type: 'object', properties: {} }, defaults: {} });
  expect(mergeJsonSchemas(free, target).schema['required']).toEqual(['unit', 'quality']);
});

test('defaults are told only where the schema takes them as they are', () => {
  const shape = z.object({ a: z.number().default(1), b: z.object({ c: z.number().default(2) }) });
  expect(entry(shape).defaults).toEqual({}); // "b" is missing
  // Read straight from the schema, the default of `a` is found even though `{}` wouldn't parse.
  // The default of `c` lies a level deeper and isn't collected.
  expect(inputDefaults(entry(shape).schema)).toEqual({ a: 1 });
  // The first branch takes `{}` and fills in `a`, so its default is told.
  expect(entry(z.union([shape.omit({ b: true }), z.object({ d: z.string() })])).defaults).toEqual({
    a: 1,
  });
  expect(() => entry(z.object({ at: z.date() }))).toThrow('Failed to derive JSON Schema for test.');
});
