/*
 * Runs captures on real temporary folders and checks the resulting trees against Git, expected
 * texts or the reads that were made. Most tests write files through `openFolder`, capture once,
 * change the disk, and capture again with the first tree as `previous`. The provider is shared
 * between a test and its captures, so a spy on it counts, refuses or alters the reads. File times
 * and `Date.now` are set by hand where a result depends on whether an earlier reading can still be
 * relied on.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { createRandom } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { createRepository, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, textsOf } from '../fixtures/revisions.ts';
import { readLfsPointer } from '../large-objects/pointer.ts';
import { largeFileRule, largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import { parseTemporarySibling, temporarySiblingOf } from '../records/temporary-siblings.ts';
import { captureFolder, captureRevisionTree, type CaptureOptions } from './capture.ts';

/**
 * Only the folder `.git` itself is matched, so `.gitattributes` is still captured. The prefix also
 * covers what lies below, such as `ignored/x`.
 */
const exclude = (path: string) => path === '.git' || path.startsWith('ignored');

function openFolder(folder = temporaryFolder()) {
  const files = new NodeFsProvider(folder);
  return {
    folder,
    files,
    // The modification time is the same for each write unless a test passes another. A rewrite of
    // equal size then shows only in the change time, which `utimesSync` can't set back.
    write(path: string, text: string | Uint8Array, seconds = 1_700_000_000) {
      mkdirSync(join(folder, path, '..'), { recursive: true });
      writeFileSync(join(folder, path), text);
      utimesSync(join(folder, path), seconds, seconds);
    },
    capture: (options: Partial<CaptureOptions> = {}) =>
      captureRevisionTree(files, { exclude, ...options }),
  };
}

const pathsOf = (tree: ImmutableRevisionTree) =>
  Array.from(tree.entries(), ({ path }) => path).toSorted();

test.each([1, 2, 3])('captures random edits as Git does (%i)', async (seed) => {
  const random = createRandom(seed * 7919);
  const { folder: root, git } = createRepository();
  const { capture, write } = openFolder(root);
  // Few names make edits hit each other's paths: depths of 1 to 3 give 4 + 16 + 64 = 84 paths. One
  // name has a space and a letter outside ASCII.
  const names = ['a', 'b', 'c.txt', 'Ö d'];
  const pathAt = (depth: number): string =>
    Array.from({ length: depth }, () => names[random(names.length)]).join('/');
  /** A watch tells where something really happened, also when it was done through a link. */
  const realPathOf = (path: string) => relative(root, realpathSync(join(root, path)));
  // Resolves the parent only, as the last part may be a link itself or be gone already. If `b`
  // links to the folder `a`, then `b/c.txt` becomes `a/c.txt`.
  const placeOf = (path: string) => join(realPathOf(dirname(path)), basename(path));
  const edit = (): string[] => {
    const path = pathAt(1 + random(3));
    try {
      switch (random(6)) {
        case 0:
          rmSync(join(root, path), { recursive: true });
          return [placeOf(path)];
        case 1: {
          // Both places are resolved before the rename. If `b` is a link and moves to `b/c.txt`,
          // the way to the second path is gone afterwards.
          const [from, to] = [path, pathAt(1 + random(2))].map(placeOf) as [string, string];
          renameSync(join(root, from), join(root, to));
          return [from, to];
        }
        case 2:
          chmodSync(join(root, path), 0o755);
          // `chmod` follows links, so the path to report is that of the target. The same holds for
          // the write below.
          return [realPathOf(path)];
        case 3:
          symlinkSync(['a', 'b/c.txt', 'nowhere'][random(3)]!, join(root, path));
          return [placeOf(path)];
        default:
          write(path, String(random(1000)));
          return [realPathOf(path)];
      }
    } catch {
      return []; // there is no such file, or a folder in its place
    }
  };

  let tree = await capture();
  for (let round = 0; round < 12; round += 1) {
    const changedPaths = Array.from({ length: 1 + random(6) }, edit).flat();
    // What a watch reports can lie in a folder that is gone since. Then everything is looked at.
    tree = await capture({ previous: tree, changedPaths }).catch(() => capture({ previous: tree }));
    rmSync(join(root, '.git/index'), { force: true }); // it takes a file of the same size and second for the same
    git('add', '--all');
    // One id covers names, modes, link targets and contents, so any difference from Git shows
    // here.
    expect(revisionTreeId(tree, 'sha1')).toBe(git('write-tree'));
    // Files written a moment ago are read again, but equal records are kept, and without real
    // changes the very same tree comes back.
    expect(await capture({ previous: tree })).toBe(tree);
  }
});

test('reads only files that may have changed', async () => {
  const { files, write, capture } = openFolder();
  for (const path of ['old', 'edited', 'in/old', 'ignored/x']) write(path, path);
  // The first capture believes it runs a minute later. Otherwise its readings would be too close
  // to the writes to be relied on, and the second capture would read all files again.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
  const first = await capture();
  later.mockRestore();
  expect(pathsOf(first)).toEqual(['edited', 'in/old', 'old']);

  // The new text has six bytes like the old one, so the size can't give the edit away.
  write('edited', 'EDITED', 1_700_000_001);
  const readFile = vi.spyOn(files, 'readFile');
  const second = await capture({ previous: first });
  expect(readFile.mock.calls.flat()).toEqual(['edited']);
  expect(textsOf(second)).toMatchObject({ edited: 'EDITED', old: 'old' });
  expect(second.root.folders.get('in')).toBe(first.root.folders.get('in'));

  // Whoever writes right after a read may leave the times as they were.
  readFile.mockClear();
  await capture({ previous: second });
  // `edited` was read right after its write, so that reading isn't settled. The others keep their
  // readings from the capture a minute ahead.
  expect(readFile.mock.calls.flat()).toEqual(['edited']);
});

test('looks again only at the named paths, and refuses those that don’t fit the disk', async () => {
  const { folder, write, capture } = openFolder();
  for (const path of ['a/b/c', 'a/d', 'e']) write(path, path);
  const first = await capture();
  write('e', 'changed', 1_700_000_001);
  rmSync(join(folder, 'a/b'), { recursive: true });
  write('a/b', 'a file now');
  // `a/b/c` is dropped as it lies below `a/b`. `e` has changed too but isn't named, so its old
  // text stays in the tree.
  const second = await capture({ previous: first, changedPaths: ['a/b', 'a/b/c'] });
  expect(textsOf(second)).toEqual({ 'a/b': 'a file now', 'a/d': 'a/d', e: 'e' });
  // None of these can be found under that spelling: the folder `none` is missing, `e` is written
  // small, and `a/d` is a file with nothing below it.
  for (const path of ['none/x', 'E', 'a/d/x']) {
    await expect(capture({ previous: first, changedPaths: [path] })).rejects.toThrow(
      `The change set does not match the disk at ${path}.`,
    );
  }
});

test('leaves out what is no file, and tells what can’t be saved', async () => {
  const { folder, files, write } = openFolder();
  for (const path of ['a/b', 'a/locked', 'locked/c', 'a\\b.scad', 'ignored/a\\b'])
    write(path, path);
  write(temporarySiblingOf('a/b', 'backup'), 'moved aside');
  execFileSync('mkfifo', [join(folder, 'pipe')]);
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), Buffer.of(0xff)]), 'not UTF-8');
  // The pipe, the temporary sibling and the ignored file are left out without a word. Only names
  // that a tree can't have are reported, and the byte 0xff shows up as the replacement character.
  const whole = await captureFolder(files, { exclude });
  expect(pathsOf(whole.tree)).toEqual(['a/b', 'a/locked', 'locked/c']);
  expect([...whole.unsaved]).toEqual([
    ['a\\b.scad', 'name'],
    ['\ufffd', 'name'],
  ]);

  write('a/b', 'changed');
  write('a/locked', 'changed');
  vi.spyOn(files, 'readSmallFiles').mockResolvedValue(new Map());
  const locked = new Set(['a/locked', 'locked']);
  for (const name of ['readFile', 'readdirAsIs'] as const) {
    // Bound before the spy takes its place, or the replacement would call itself.
    const read = files[name].bind(files) as (path: string) => Promise<never>;
    // The code matters: an error without one ends the whole capture, as a later test shows.
    const refusal = Object.assign(new Error('EACCES'), { code: 'EACCES' });
    const readUnlessLocked = (path: string) =>
      locked.has(path) ? Promise.reject(refusal) : read(path);
    vi.spyOn(files, name).mockImplementation(readUnlessLocked);
  }
  renameSync(join(folder, 'a\\b.scad'), join(folder, 'b.scad'));
  const { tree, unsaved } = await captureFolder(files, {
    exclude,
    previous: whole.tree,
    previouslyUnsaved: whole.unsaved,
    changedPaths: ['a', 'b.scad', 'locked'],
  });
  // What can't be read keeps its earlier files: `a/locked` has its old text though the disk says
  // `changed`, and the refused folder `locked` brings back `locked/c`.
  expect(textsOf(tree)).toEqual({
    'a/b': 'changed',
    'a/locked': 'a/locked',
    'b.scad': 'a\\b.scad',
    'locked/c': 'locked/c',
  });
  // The renamed file's old note is gone although the root wasn't named: its folder was listed and
  // still has an unnameable entry, so notes there are made anew.
  expect(Object.fromEntries(unsaved)).toEqual({
    'a/locked': 'unreadable',
    locked: 'unreadable',
    '\ufffd': 'name',
  });
});

test('large files go to the large-object store, and no part of them stays in memory', async () => {
  const { port, folder } = openProject();
  await port.initStore({ createSetupFiles: false });
  const { write, capture } = openFolder(folder);
  // One byte more than the threshold, as a file of exactly that size isn't large yet.
  const large = Buffer.alloc(largeObjectThresholdBytes + 1, 'x');
  // This line exempts logs, so the same bytes go to the store for `scan.stl` but stay in the tree
  // for `all.log`.
  write('.gitattributes', '*.log -filter');
  write('scan.stl', large);
  write('all.log', large);
  const largeFiles = {
    ruleFor: async (attributes: ReadonlyMap<string, string>) => largeFileRule(attributes, {}),
    store: port.storeLargeObject,
  };
  const tree = await capture({ largeFiles });
  const { content, largeObject } = tree.file('scan.stl')!;
  expect(readLfsPointer(content)).toEqual(largeObject);
  expect(Buffer.from((await port.readLargeObject(largeObject!))!).equals(large)).toBe(true);
  expect(tree.get('all.log')?.length).toBe(large.length);
  expect(readdirSync(join(folder, '.git/lfs/objects')).length).toBe(1);
});

test('a file that can’t be read ends the capture, and so does its signal', async () => {
  const { files, write, capture } = openFolder();
  for (const path of ['a', 'b']) write(path, path);
  vi.spyOn(files, 'readSmallFiles').mockResolvedValue(new Map());
  vi.spyOn(files, 'readFile').mockRejectedValue(new Error('EIO: a bad disk'));
  await expect(capture()).rejects.toThrow('EIO');
  // Reads still fail here, yet the signal's own reason is what comes out.
  await expect(capture({ signal: AbortSignal.abort(new Error('enough')) })).rejects.toThrow(
    'enough',
  );
});

test.each(['', 'who'])(
  'a file that is just being written, and is "%s" so far, is read again',
  async (begun) => {
    const { folder, files, capture } = openFolder();
    const part = join(folder, 'part');
    writeFileSync(part, 'old');
    writeFileSync(part, begun);
    // Puts the capture within a millisecond of the write, when times can't show whether the file
    // changes again.
    vi.spyOn(Date, 'now').mockReturnValue(Math.ceil(statSync(part).mtimeMs));
    // A clock left standing would reach the tests after this one.
    onTestFinished(() => void vi.restoreAllMocks());
    vi.spyOn(files, 'readFile').mockImplementationOnce(async () => {
      writeFileSync(part, 'whole');
      // The file is completed during the first read, which returns 0 of 0 listed bytes or 2 of 3.
      // In the empty case, the length alone reveals nothing. The next read is the real one.
      return Buffer.from(begun.slice(0, 2)) as never;
    });
    expect(textsOf(await capture())).toEqual({ part: 'whole' });
  },
);

test('temporary siblings name the file that they stand beside', () => {
  const path = temporarySiblingOf('a/b.kcl', 'backup');
  expect(parseTemporarySibling(path)).toEqual({ originalPath: 'a/b.kcl', role: 'backup' });
  // A role that isn't known makes it an ordinary file, which a capture must not leave out.
  expect(parseTemporarySibling(path.replace('backup', 'other'))).toBeUndefined();
  expect(parseTemporarySibling('a/b.kcl')).toBeUndefined();
});
