/*
 * Tests configurations from their definition to the validation of a submitted value. One small
 * schema with a default, a unit and an optional trimmed text serves several tests, and its
 * definition is built once when the module loads. The refusal tables each change one thing in
 * otherwise good input, so the expected message belongs to that change.
 */
import { recordDigestOf, type JsonValue } from '@zorlen/core';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { defineConfiguration } from './define-configuration.ts';
import { materializeConfigurationJsonSchema } from './json-schema-export.ts';
import { admitNativeConfigurationProjection } from './native-projection.ts';
import { validateConfiguration } from './validate-configuration.ts';

/**
 * The input and the output differ on purpose: `feed` may be left out of the input but is there in
 * the output, and `note` loses its outer spaces.
 */
const schema = z.object({
  workOffset: z.enum(['G54', 'G55']),
  feed: z.number().positive().meta({ 'x-qiv-unit': 'mm/min' }).default(500),
  note: z.string().trim().optional(),
});
const identity = { id: 'test.job', version: '1.0.0' };
const defaults = { workOffset: 'G54' };
const definition = defineConfiguration({ ...identity, schema, defaults });

test('describes both sides as JSON Schema and, where it can, as parameters', async () => {
  const { manifest, canonicalManifest, manifestDigest } = definition;
  expect(manifest.parameters.input).toMatchObject({
    status: 'usable',
    declaration: {
      schema: { $id: 'urn:zorlen:configuration:test.job:1.0.0:input', name: 'ConfigurationInput' },
      defaults,
      bindings: { '/feed': { unit: 'mm/min' } },
    },
  });
  // Nothing is required of an input, but the output has no defaults to fit its own schema with.
  expect(manifest.parameters.output).toEqual({
    status: 'unsupported',
    defaults: {},
    diagnostics: [
      { code: 'NATIVE_PROJECTION_UNSUPPORTED', reason: expect.stringContaining('workOffset') },
    ],
  });
  // The exported schema still requires `workOffset`, although the defaults above supply it. `feed`
  // has a default in the schema and `note` is optional, so neither is listed.
  expect(manifest.legacyProjection.inputSchema).toMatchObject({ required: ['workOffset'] });
  // Parsing the canonical text and digesting it again gives the same digest, so a receiver of the
  // text alone can check it.
  expect(await manifestDigest()).toBe(recordDigestOf(JSON.parse(canonicalManifest)));
});

// The clones share no objects with the definition, so a projection has to be admitted by what it
// contains. The forged ones are no object at all, have one member too many, or hold an empty
// diagnostic.
test('admits stored projections again, and no others', () => {
  const { input, output } = definition.manifest.parameters;
  expect(admitNativeConfigurationProjection(structuredClone(input))).toEqual(input);
  expect(admitNativeConfigurationProjection(structuredClone(output))).toEqual(output);
  for (const forged of [null, { ...input, more: 1 }, { ...output, diagnostics: [{}] }]) {
    expect(() => admitNativeConfigurationProjection(forged)).toThrow('INVALID_NATIVE_PROJECTION');
  }
});

test('takes the JSON Schema of a schema with transforms from elsewhere', () => {
  const lengthOf = z.object({ a: z.string().transform((text) => text.length) });
  const jsonSchema = z.object({ a: z.string() });
  // A transform's result can't be written as JSON Schema, so the export throws until another
  // schema describes the values. The definition still keeps `lengthOf` itself for validation.
  expect(() => defineConfiguration({ ...identity, schema: lengthOf })).toThrow();
  expect(defineConfiguration({ ...identity, schema: lengthOf, jsonSchema }).schema).toBe(lengthOf);
  expect(() => defineConfiguration({ ...identity, schema, jsonSchema: {} })).toThrow(
    'Standard JSON Schema capability is required',
  );
  expect(() => defineConfiguration({ ...identity, id: ' ', schema })).toThrow('INVALID_IDENTITY');
});

const sharedPart = { type: 'string' };
/**
 * Points to itself through `not`, so a walk that didn't remember where it had been would never
 * end.
 */
const cycle: { not?: object } = {};
cycle.not = cycle;
const aliased = 'JSON Schema capability returned aliased or cyclic data';

// These are values that JSON can't hold, or that serializing would quietly change: a hole would
// become null, a named member of a list would vanish, and a shared part would be written twice.
test.for<[name: string, exported: unknown, message: string]>([
  ['a part at two places', { properties: { a: sharedPart, b: sharedPart } }, aliased],
  ['a cycle', cycle, aliased],
  [
    'a hole',
    { enum: Array(1) },
    'JSON Schema capability returned a sparse or accessor-backed array',
  ],
  [
    'a named member of a list',
    { enum: Object.assign([1], { more: 1 }) },
    'JSON Schema capability returned a non-JSON array property',
  ],
  [
    'a getter',
    Object.defineProperty({}, 'type', { get: () => 'string', enumerable: true }),
    'JSON Schema capability returned a non-JSON property',
  ],
  ['a function', { type: () => 'string' }, 'CONFIGURATION_NOT_JSON'],
  ['a list', [], 'JSON Schema capability returned a non-object schema'],
])('refuses an exported schema with %s', ([, exported, message]) => {
  expect(() => materializeConfigurationJsonSchema(exported)).toThrow(message);
});

/**
 * A request that passes, which the tests below spread and override. The empty pointer names the
 * whole value.
 */
const request = {
  definition,
  manifestDigest: await definition.manifestDigest(),
  formRevision: 0,
  value: { workOffset: 'G55', note: ' a ' } as JsonValue,
  explicitPointers: ['', '/workOffset'],
};

test('gives the checked value with its digest', async () => {
  const value = { workOffset: 'G55', feed: 500, note: 'a' };
  const { manifestDigest, formRevision } = request;
  // The digest is that of the checked value, with `feed` filled in as 500 and ' a ' trimmed to
  // 'a', not that of the submitted one.
  const effectiveDigest = recordDigestOf(value);
  const answer = await validateConfiguration(request);
  expect(answer).toEqual({ type: 'valid', manifestDigest, formRevision, value, effectiveDigest });
  // Object.isFrozen is also true of a primitive such as false, so it is the comparison above that
  // settles that the answer is valid.
  expect(Object.isFrozen(answer.type === 'valid' && answer.value)).toBe(true);
});

test('answers wrong values with their places', async () => {
  const value = { workOffset: 'G55', feed: -1 };
  expect(await validateConfiguration({ ...request, value })).toMatchObject({
    type: 'invalid',
    issues: [{ code: 'STANDARD_SCHEMA', pointer: '/feed' }],
  });
});

/**
 * Gives `k0` to `k128`, one more than the 128 pointers that are allowed. All of them are present
 * in the value, so only their number can be refused.
 */
const many = Object.fromEntries(Array.from({ length: 129 }, (_, index) => [`k${index}`, index]));
const manyPointers = Object.keys(many).map((key) => `/${key}`);

// The first case has two faults, and its message shows that the manifest digest is checked before
// the revision. `/feed` is absent because pointers are held against the submitted value, before
// defaults are filled in. `/constructor` is refused although the value has such a member.
test.for<[change: object, message: string]>([
  [{ manifestDigest: 'sha256:0', formRevision: -1 }, 'MANIFEST_CHANGED'],
  [{ formRevision: 1.5 }, 'INVALID_REVISION'],
  [{ explicitPointers: {} }, 'INVALID_POINTERS'],
  [{ explicitPointers: ['/note', '/note'] }, 'INVALID_POINTERS'],
  [{ value: many, explicitPointers: manyPointers }, 'INVALID_POINTERS'],
  [{ explicitPointers: ['/note~2'] }, 'INVALID_POINTER'],
  [{ explicitPointers: ['note'] }, 'INVALID_POINTER'],
  [{ explicitPointers: ['/feed'] }, 'ABSENT_POINTER'],
  [{ value: { constructor: 1 }, explicitPointers: ['/constructor'] }, 'ABSENT_POINTER'],
  [{ signal: AbortSignal.abort(new Error('Closed.')) }, 'Closed.'],
])('refuses a request with %j', async ([change, message]) => {
  await expect(validateConfiguration({ ...request, ...change })).rejects.toThrow(message);
});

test('takes 128 pointers, also into lists', async () => {
  // 127 names and one list element make exactly 128. The schema doesn't know these members, but
  // z.object drops unknown ones instead of refusing them.
  const explicitPointers = manyPointers.slice(0, 127).concat('/list/0');
  const value = { workOffset: 'G54', list: [1], ...many };
  const answer = await validateConfiguration({ ...request, value, explicitPointers });
  expect(answer.type).toBe('valid');
});
