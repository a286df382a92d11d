/*
 * Tries the folders of earlier revisions on disk: what lies in them, what closing removes, and how
 * many stay. The helper records which roots are admitted, so that the tests can follow each folder
 * from opening to release.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { createRecording } from '../saving/recording.ts';
import { createRevisionFolders } from './revision-folders.ts';

/**
 * Given an earlier result and its directory, this makes a second copy over the same project and
 * place.
 */
async function openFolders(
  project = openProject(),
  directory = join(temporaryFolder(), 'earlier'),
) {
  await project.port.initStore();
  const admitted = new Set<string>();
  const known = new Set<string>();
  const folders = createRevisionFolders({
    port: project.port,
    putAwayRepositories: { has: async () => false },
    recording: createRecording(project.port),
    workspaceRoot: project.folder,
    directory,
    admitFolder(root) {
      admitted.add(root);
      return () => admitted.delete(root);
    },
    async foldersAdmitted() {
      // Admitted roots become known a turn later, so a root is found in `known` only if `open` has
      // waited for this.
      await new Promise(setImmediate);
      for (const root of admitted) known.add(root);
    },
  });
  return { ...project, directory, admitted, known, folders };
}

test('the files of a revision lie in a folder of their own, beside the packages of today', async () => {
  const { folder, git, save, folders, admitted, known, directory } = await openFolders();
  const large = Buffer.alloc(5 * 1024 * 1024, 'x');
  const id = await save(treeOf({ 'parts/a.scad': 'cube(1);', 'scan.stl': large }));
  symlinkSync('/etc', join(folder, 'link'));
  git('add', 'link');
  git('commit', '--quiet', '--message=A link');
  mkdirSync(join(folder, 'node_modules/screws'), { recursive: true });
  writeFileSync(join(folder, 'node_modules/screws/index.js'), 'export {}');

  const later = git('rev-parse', 'HEAD');
  for (const revisionId of [id, later]) {
    const { root } = await folders.open(revisionId);
    expect(readFileSync(join(root, 'parts/a.scad'), 'utf8')).toBe('cube(1);');
    expect(readFileSync(join(root, 'scan.stl')).equals(large)).toBe(true);
    expect(existsSync(join(root, 'node_modules/screws/index.js'))).toBe(true);
    // Lists the link itself, where `existsSync` would follow it.
    const links = readdirSync(root).filter((name) => name === 'link');
    expect(links).toEqual(revisionId === later ? ['link'] : []);
    expect(known).toContain(root); // a page may ask for its models at once
  }
  await folders.closeAll();
  expect([admitted.size, existsSync(directory)]).toEqual([0, false]);
  // Closing must not reach through to the project's own packages.
  expect(existsSync(join(folder, 'node_modules/screws/index.js'))).toBe(true);
});

test('a second copy leaves the folders of the first, and removes what a killed one has left', async () => {
  const first = await openFolders();
  const id = await first.save(treeOf({ a: '1' }));
  const { root } = await first.folders.open(id);
  // No lock is held for this place, so the second copy can take `abcdef.lock` and clear it. The
  // first copy's lock is still held, which spares its folders.
  const left = join(first.directory, 'abcdef/a');
  mkdirSync(left, { recursive: true });
  const second = await openFolders(first, first.directory);
  expect((await second.folders.open(id)).root).not.toBe(root);
  expect(existsSync(left)).toBe(false);
  await second.folders.closeAll();
  expect(readFileSync(join(root, 'a'), 'utf8')).toBe('1');
  await first.folders.closeAll();
  expect(existsSync(first.directory)).toBe(false);
});

test('only the folders that were asked for last stay, and one that can’t be made harms none', async () => {
  const { save, folders, admitted, directory } = await openFolders();
  const ids: string[] = [];
  for (const text of ['1', '2', '3', '4']) ids.push(await save(treeOf({ a: text })));
  // A file where the directory should be makes `mkdir` fail. That failure isn't remembered, so
  // opening works once the file is gone.
  writeFileSync(directory, ''); // as little use as a full disk
  await expect(folders.open(ids[0]!)).rejects.toThrow();
  rmSync(directory);
  // An unknown revision is dropped again and takes up none of the three places.
  await expect(folders.open('0'.repeat(40))).rejects.toThrow();
  const roots = await Promise.all(ids.map(async (id) => (await folders.open(id)).root));
  // Four are opened in order and three may stay, so “1” is closed and “2”, “3” and “4” remain.
  // `open` doesn't wait for that closing, hence the polling.
  await expect.poll(() => [...admitted].toSorted()).toEqual(roots.slice(1).toSorted());
  const { root } = await folders.open(ids[0]!);
  expect(readFileSync(join(root, 'a'), 'utf8')).toBe('1');
});
