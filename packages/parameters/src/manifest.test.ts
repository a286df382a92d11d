/*
 * Tests the life of a parameter contract: compiling it, admitting a copy of it against an
 * expectation, judging values with it and taking it out of a description. One small declaration is
 * compiled once at the top, and most tests share the resulting manifest. That manifest is frozen,
 * so tests that need a different one work on a clone or compile again.
 */
import { recordDigestOf, type PlainRecord } from '@zorlen/core';
import type { ParameterManifest } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  admitParameterManifest,
  isParameterManifestShape,
  type ManifestExpectation,
} from './manifest-admission.ts';
import { manifestOf } from './manifest-of.ts';
import { compileParameterManifest, type ManifestInput } from './manifest.ts';
import { admitParameterValues } from './parameter-values.ts';
import { declarationOf, digest, findingOf, manifestInputOf } from './fixtures/declarations.ts';

/**
 * Both groups of `required` are met by the defaults alone, so the empty value record is valid.
 * Only `/width` has a unit, which leaves `/hole/depth` free for a later test to bind.
 */
const declaration = declarationOf(
  {
    width: { type: 'double', minimum: 1 },
    hole: {
      type: 'object',
      properties: { diameter: { type: 'double' }, depth: { type: 'double' } },
      required: ['diameter', 'depth'],
    },
  },
  {
    root: { required: ['width', 'hole'] },
    defaults: { width: 10, hole: { diameter: 3, depth: 5 } },
    bindings: { '/width': { unit: 'mm' } },
  },
);
const input = manifestInputOf(declaration);
const manifest = await compileParameterManifest(input);
/**
 * What admission compares a candidate with. It takes the declared bindings, not the derived table,
 * because a candidate may add bindings of its own but not change or drop these.
 */
const expectation: ManifestExpectation = {
  scope: manifest.scope,
  source: manifest.source,
  identity: manifest.identity,
  producerDeclaration: {
    schema: manifest.schema,
    resources: manifest.resources,
    defaults: manifest.defaults,
    bindings: manifest.bindingDeclarations,
  },
};

test('gives equal contracts equal revisions, whatever the order of their members', async () => {
  const { schema, ...others } = declaration;
  // Only the top-level members of the schema change places. `toEqual` ignores member order anyway,
  // so it is the equal `revision` that proves the point. The explicit default mode must not show
  // either, since `storedResolution` drops it.
  const reordered = Object.fromEntries(Object.entries(schema).toReversed());
  const again = await compileParameterManifest({
    ...input,
    declaration: { ...others, schema: reordered },
    resolution: { mode: 'default' },
  });
  expect(again).toEqual(manifest);
  // The revision covers all the content except itself, so it has to be taken out before the digest
  // can be computed again.
  const { revision, ...content } = manifest;
  expect(revision).toBe(recordDigestOf(content));
});

// Each row replaces one member of an otherwise valid input, so the finding can only come from that
// member. The last row also shows the escaping of a slash in a file path.
test.for<[member: keyof ManifestInput, value: unknown, message: string, pointer: string]>([
  ['resolution', null, 'invalid parameter resolution identity', '/identity/resolution'],
  ['resolution', { other: 1 }, 'invalid parameter resolution identity', '/identity/resolution'],
  [
    'resolution',
    { mode: 'inferred' },
    'invalid parameter resolution identity',
    '/identity/resolution',
  ],
  [
    'resolution',
    { profile: 'other' },
    'invalid parameter resolution identity',
    '/identity/resolution',
  ],
  [
    'resolution',
    { sourceUnitDigest: 'sha256:1' },
    'identity.resolution.sourceUnitDigest must be a SHA-256 content digest',
    '/identity/resolution/sourceUnitDigest',
  ],
  [
    'dependency',
    'sha256:1',
    'identity.dependency must be a SHA-256 content digest',
    '/identity/dependency',
  ],
  ['source', { ...input.source, revision: '' }, 'invalid parameter source identity', '/source'],
  ['source', { ...input.source, capability: 'x' }, 'invalid parameter source identity', '/source'],
  ['source', null, 'parameter source identity must be a record', '/source'],
  ['scope', { ...input.scope, provider: 'x' }, 'invalid parameter scope identity', '/scope'],
  ['scope', { kind: 'provider', provider: 'x' }, 'invalid parameter scope identity', '/scope'],
  [
    'sourceFiles',
    { 'a/b': 'sha1:0' },
    'source file identity requires non-empty paths and SHA-256 digests or missing markers',
    '/identity/sourceFiles/a~1b',
  ],
])('refuses the %s %j', async ([member, value, message, pointer]) => {
  const finding = await findingOf(() => compileParameterManifest({ ...input, [member]: value }));
  expect(finding).toMatchObject({ code: 'INVALID_SCHEMA', message, pointer });
});

test('a project of many files leaves the contract its whole budget', async () => {
  const folder = 'long-name/'.repeat(100);
  // The folder alone has 1,000 characters, so the paths add up to more than 20 million characters
  // in 20,000 nodes. `manifestLimits` has to raise both limits by what the files take.
  const files = Array.from({ length: 20_000 }, (_, index) => [folder + index, 'missing'] as const);
  const large = await compileParameterManifest({
    ...input,
    sourceFiles: Object.fromEntries(files),
  });
  expect(isParameterManifestShape(large)).toBe(true);
});

test('admits what middleware added to the bindings', async () => {
  const bindings = { ...declaration.bindings, '/hole/depth': { unit: 'mm' } };
  const effective = await compileParameterManifest({
    ...input,
    declaration: { ...declaration, bindings },
  });
  // `structuredClone` doesn't carry over frozenness, so the check below shows that admission
  // freezes what it returns.
  const admitted = await admitParameterManifest(structuredClone(effective), expectation);
  expect(admitted).toEqual(effective);
  expect(Object.isFrozen(admitted.bindings)).toBe(true);
});

/**
 * Edits a clone, because the shared manifest is frozen and would throw on a write. The calls run
 * while the table below is built, before the first test starts.
 */
function changed(change: (copy: PlainRecord & ParameterManifest) => void): unknown {
  const copy = structuredClone(manifest) as never;
  change(copy);
  return copy;
}
/**
 * `Object.assign` gets past the readonly types of the manifest.
 */
const setAt = (record: object, key: string, value: unknown) =>
  Object.assign(record, { [key]: value });

// Rows name only the members of the finding that matter to them, as `toMatchObject` ignores the
// others. In the first row the derived table says `cm` while the declaration beside it still says
// `mm`. In the last, `/bindings/~1width` is the pointer `/width` escaped into a single segment,
// because bindings are keyed by pointers.
test.for<[name: string, candidate: unknown, finding: object]>([
  [
    'an edited table',
    changed(({ bindings }) => setAt(bindings['/width']!, 'unit', 'cm')),
    { message: 'manifest derived tables do not match the complete declaration', pointer: '' },
  ],
  [
    'a forged revision',
    changed((copy) => setAt(copy, 'revision', digest)),
    { pointer: '/revision', expected: manifest.revision, actual: digest },
  ],
  [
    'another context',
    changed(({ identity }) => setAt(identity, 'dependency', `sha256:${'1'.repeat(64)}`)),
    { message: 'manifest identity does not match the trusted execution context' },
  ],
  [
    'a replaced default',
    changed(({ defaults }) => setAt(defaults, 'width', 12)),
    {
      message: 'effective declaration replaced producer-authored semantics',
      pointer: '/defaults/width',
    },
  ],
  [
    'a dropped binding',
    changed((copy) => setAt(copy, 'bindingDeclarations', {})),
    { pointer: '/bindings/~1width' },
  ],
])('refuses %s', async ([, candidate, finding]) => {
  expect(await findingOf(() => admitParameterManifest(candidate, expectation))).toMatchObject({
    code: 'METADATA_CONFLICT',
    ...finding,
  });
});

test('tells manifests from anything else', () => {
  expect(isParameterManifestShape(manifest)).toBe(true);
  expect(isParameterManifestShape({ ...manifest, diagnostics: {} })).toBe(false);
  // A function has no place in JSON, so one deep in the schema is enough to fail the shape.
  expect(isParameterManifestShape({ ...manifest, schema: { f: () => {} } })).toBe(false);
  expect(isParameterManifestShape(null)).toBe(false);
});

// An `undefined` message means that the values are admitted. With `{ hole: { depth: 7 } }` the
// check sees a diameter of 3 from the defaults beside the depth of 7.
test.for<[values: unknown, message: string | undefined]>([
  [{}, undefined],
  [{ width: 2 }, undefined],
  // The group is complete only together with its defaults.
  [{ hole: { depth: 7 } }, undefined],
  [{ hole: { depth: 'deep' } }, 'default value: "deep" is not a number'],
  [{ width: 0 }, 'default value: 0 is below the minimum 1'],
  [[], 'parameter values must be an object'],
])('judges the values %j', async ([values, message]) => {
  // Kept as a function, since both branches have to call it themselves to catch what it throws.
  const admit = () => admitParameterValues(manifest, values);
  if (message === undefined) expect(admit).not.toThrow();
  else expect((await findingOf(admit)).message).toBe(message);
});

/**
 * The constant `kind` and the ban on additional properties make the alternatives exclude each
 * other: a disc with a `side` fits neither.
 */
const shapeOf = (kind: string, size: string) => ({
  type: 'object',
  properties: { kind: { type: 'string', const: kind }, [size]: { type: 'double' } },
  required: ['kind', size],
  additionalProperties: false,
});

test('takes values of another alternative than that of the defaults', async () => {
  const shape = { oneOf: [shapeOf('disc', 'radius'), shapeOf('square', 'side')] };
  const defaults = { shape: { kind: 'disc', radius: 1 } };
  const shapes = await compileParameterManifest(
    manifestInputOf(declarationOf({ shape }, { defaults })),
  );
  // Laid over the defaults, the square would still carry the disc's `radius: 1`, which its
  // alternative forbids. It passes because the values are then judged on their own. Without `side`
  // they fail that second check too.
  expect(() => admitParameterValues(shapes, { shape: { kind: 'square', side: 2 } })).not.toThrow();
  expect(() => admitParameterValues(shapes, { shape: { kind: 'square' } })).toThrow();
});

test('takes the contract out of a description, or tells why there is none', () => {
  const parameters = structuredClone(manifest);
  expect(manifestOf({ success: true, parameters })).toEqual(manifest);
  // Looks at the clone that was handed in, not at the result: `manifestOf` freezes the
  // description's own object, down to its nested members.
  expect(Object.isFrozen(parameters.schema)).toBe(true);
  const issues = [{ message: 'Line 3: unexpected token', code: 'RUNTIME' }] as never;
  expect(() => manifestOf({ success: false, issues })).toThrow('Line 3: unexpected token');
});
