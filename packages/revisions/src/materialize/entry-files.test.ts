/*
 * Checks which changes may land ahead of the rest: the manifest, and the main model it names
 * unless something in the earlier tree is in its way.
 */
import { projectManifestSchemaUrl } from '@zorlen/project';
import { expect, test } from 'vitest';
import { treeOf } from '../fixtures/revisions.ts';
import { entryFilesOf } from './entry-files.ts';

test.each([
  ['', true],
  ['parts/other.scad', true],
  ['parts/main.scad', true],
  ['parts/Main.scad', false], // one file on many disks, and still there
  ['parts/main.scad/deep', false],
  ['Parts/other.scad', false], // the folder would keep this name
  ['parts', false],
])('beside "%s", whether the main model can land first: %s', (present, isFirst) => {
  // An empty name adds no entry, so the first row starts without a folder "parts".
  const from = treeOf({ 'other.scad': '', ...(present && { [present]: '' }) });
  const manifest = JSON.stringify({
    $schema: projectManifestSchemaUrl,
    name: 'Plate',
    assets: { main: { entryPath: 'parts/main.scad' } },
  });
  // Nothing blocks "parts/b.scad" in the first row either, yet it must wait, since the manifest
  // doesn't name it.
  const to = treeOf({ 'qiv.json': manifest, 'parts/main.scad': '', 'parts/b.scad': '' });
  const landsFirst = entryFilesOf(from, to);
  const paths = ['qiv.json', 'parts/main.scad', 'parts/b.scad'].filter((path) =>
    landsFirst({ path, before: from.file(path), after: to.file(path) }),
  );
  expect(paths).toEqual(['qiv.json', ...(isFirst ? ['parts/main.scad'] : [])]);
});
