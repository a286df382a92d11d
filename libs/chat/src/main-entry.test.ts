/*
 * Tests how the main model of a project is read from its manifest and recorded there. The manifest
 * lives in one string behind a few file methods, and a write replaces that string. So a test can
 * call recordFirstModel several times and look at what each call has left.
 */
import { projectManifestSchemaUrl } from '@zorlen/project';
import { expect, test } from 'vitest';
import { readManifest, recordFirstModel, refusalOf } from './main-entry.ts';

function filesWith(manifest: unknown) {
  let text = manifest === undefined ? undefined : JSON.stringify(manifest);
  const files = {
    // Undefined stands for a project without a manifest: exists answers false, and readManifest
    // returns before it would call readFile.
    exists: async () => text !== undefined,
    readFile: async () => text!,
    writeFile: async (_: string, written: string) => void (text = written),
  };
  return { files: files as never, read: () => (text === undefined ? undefined : JSON.parse(text)) };
}

const $schema = projectManifestSchemaUrl;

test.each([
  [
    { name: 'Arm', assets: { main: { entryPath: 'a.kcl' } } },
    { name: 'Arm', main: 'a.kcl' },
  ],
  [{ name: 5, assets: { main: { entryPath: '' } } }, { name: '' }],
  [{ name: 'Arm', assets: [] }, { name: 'Arm' }],
])('reads %j', async (json, reading) => {
  expect(await readManifest(filesWith(json).files)).toEqual({ json, ...reading });
});

test('makes the first model the main one, and never breaks the manifest', async () => {
  const project = filesWith({ $schema, name: 'Arm', tags: ['robot'] });
  expect(await recordFirstModel(project.files, 'arm.kcl')).toContain('main model');
  const manifest = {
    $schema,
    name: 'Arm',
    tags: ['robot'],
    assets: { main: { entryPath: 'arm.kcl' } },
  };
  expect(project.read()).toEqual(manifest);
  // arm.kcl is the main model by now, so this call returns early and writes nothing.
  expect(await recordFirstModel(project.files, 'hand.kcl')).toBeUndefined();
  expect(project.read()).toEqual(manifest);
  expect(await recordFirstModel(filesWith(undefined).files, 'arm.kcl')).toBeUndefined();

  const broken = filesWith({ name: 'Arm' });
  const refusal = await recordFirstModel(broken.files, 'a "b".kcl');
  // A text of '{}' is refused in the same words, because the issue told of is the missing $schema
  // in both.
  expect(refusal).toBe(refusalOf('a "b".kcl', '{}'));
  expect(refusal).toMatch(
    /\(\$schema is missing; .*\); fix it and set assets\.main\.entryPath to "a \\"b\\"\.kcl"\.$/,
  );
  expect(broken.read()).toEqual({ name: 'Arm' });
});
