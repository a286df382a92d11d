import { expect, test } from 'vitest';
import {
  checkProjectManifestReplacement,
  convertLegacyProjectManifestBytes,
  describeProjectManifestIssue,
  legacyManifestSchemaUrl,
  parseProjectManifestBytes,
  projectManifestMaxBytes,
  projectManifestSchemaUrl,
} from './manifest.ts';

const bytes = (value: unknown): Uint8Array => new TextEncoder().encode(JSON.stringify(value));
const manifest = {
  $schema: projectManifestSchemaUrl,
  name: 'Vise',
  tags: ['tool'],
  assets: { main: { entryPath: 'vise.ts' } },
};

test('a manifest of full size is read, also behind a byte-order mark', () => {
  const text = `\uFEFF${JSON.stringify(manifest)}`;
  const full = new TextEncoder().encode(text.padEnd(projectManifestMaxBytes - 2)); // the mark has 3 bytes
  expect(full.length).toBe(projectManifestMaxBytes);
  expect(parseProjectManifestBytes(full)).toEqual({ success: true, data: manifest });
});

test.for<[name: string, bytes: Uint8Array, line: string | RegExp]>([
  [
    'one byte too many',
    new Uint8Array(projectManifestMaxBytes + 1),
    'qiv.json is larger than 262144 bytes.',
  ],
  ['no JSON', new TextEncoder().encode('{'), /^qiv\.json is not valid JSON: ./],
  ['a list', bytes([]), `$schema is missing; expected ${projectManifestSchemaUrl}.`],
  [
    'another schema',
    bytes({ $schema: 'x' }),
    '$schema "x" is not supported by this version of Qiv.',
  ],
  [
    'a schema that is no text',
    bytes({ $schema: 2 }),
    '$schema 2 is not supported by this version of Qiv.',
  ],
  [
    'a bad member',
    bytes({ ...manifest, assets: { main: { entryPath: 1 } } }),
    /^assets\.main\.entryPath: ./,
  ],
  ['a bad item', bytes({ ...manifest, tags: [1] }), /^tags\.0: ./],
])('refuses %s', ([, input, line]) => {
  const read = parseProjectManifestBytes(input);
  if (read.success) throw new Error('It was accepted.');
  const expected = typeof line === 'string' ? line : expect.stringMatching(line);
  expect(describeProjectManifestIssue(read.issue)).toEqual([expected]);
});

test('the manifest may not be replaced by one that holds more than it may', () => {
  expect(checkProjectManifestReplacement(bytes(manifest))).toBeUndefined();
  const refusal = checkProjectManifestReplacement(bytes({ ...manifest, files: [] }))?.split('\n');
  expect(refusal?.[0]).toBe('qiv.json must stay a valid Qiv project manifest.');
  expect(refusal?.at(-1)).toMatch(/^It holds only \$schema, name, .* need no manifest entry\.$/);
});

test('the older form gives the project id and a manifest of today; neither passes for the other', () => {
  const legacy = { ...manifest, $schema: legacyManifestSchemaUrl, id: 'p-1' };
  expect(convertLegacyProjectManifestBytes(bytes(legacy))).toEqual({
    success: true,
    data: { projectId: 'p-1', manifest },
  });
  expect(convertLegacyProjectManifestBytes(bytes({ ...legacy, id: '../p' }))).toMatchObject({
    success: false,
    issue: { code: 'manifest-invalid', issues: [{ path: ['id'] }] },
  });
  const issue = { code: 'manifest-unknown-schema', supported: projectManifestSchemaUrl };
  expect(convertLegacyProjectManifestBytes(bytes(manifest))).toMatchObject({
    success: false,
    issue,
  });
  expect(parseProjectManifestBytes(bytes(legacy))).toMatchObject({ success: false, issue });
});
