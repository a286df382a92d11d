/*
 * Runs captures over a Git repository on disk and holds the trees they give against what Git
 * itself makes of the folder. openCaptures wires the port, the files and the records of one
 * checkout together. Its capture names the same place each time, so every call after the first
 * builds on what the last one noted, and the order of edits and captures is what a test is about.
 * Tests that call captureLater have their files count as old, while the others meet files written
 * just now.
 */
import {
  chmodSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { createRandom } from '@zorlen/core/testing';
import { NodeFsProvider } from '@zorlen/filesystem';
import { afterEach, expect, test, vi } from 'vitest';
import { maximumHeldFileBytes } from '../capture/holding.ts';
import type { CheckoutPlace } from '../contract/port.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { revisionOf, textsOf } from '../fixtures/revisions.ts';
import { createNativeGitRevisionPort } from '../git/port.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { maximumHeldBytes } from '../merge/deferred.ts';
import { revisionTreeId } from '../objects/tree-ids.ts';
import { createCaptures } from './captures.ts';
import { createFilteredFiles } from './filtered-files.ts';
import { createOwnRepositories } from './own-repositories.ts';
import { createRecording } from './recording.ts';
import { createStayingFiles } from './staying-files.ts';

// Date.now and the functions of node:fs are shared by all tests here, so a spy left in place would
// give the next one a wrong clock or a full disk.
afterEach(() => void vi.restoreAllMocks());

/**
 * The one provider and the one port are handed out as well as used within, so a spy that a test
 * sets on them later sees the calls of the captures.
 */
function openCaptures() {
  const { folder, git } = createRepository();
  const port = createNativeGitRevisionPort({ repositoryPath: folder });
  const files = new NodeFsProvider(folder);
  const filesOf = () => files;
  const captures = createCaptures({
    workspaceRoot: folder,
    port,
    recording: createRecording(port),
    stayingFiles: createStayingFiles({
      port,
      filesOf,
      // The records lie in .git, where "git add --all" doesn't pick them up. In the folder itself
      // they would be in Git's tree and spoil the comparisons.
      recordPathOf: () => join(folder, '.git/ignored.json'),
      isAgentThere: async () => false,
    }),
    filteredFiles: createFilteredFiles({
      port,
      recordPathOf: () => join(folder, '.git/filtered.json'),
    }),
    ownRepositories: createOwnRepositories({
      port,
      recordPathOf: () => join(folder, '.git/left.json'),
    }),
    filesOf,
  });
  // There is no baseRevisionId, so the captures have no head to go by unless a test passes a place
  // of its own.
  const place: CheckoutPlace = { id: 'live', projectId: 'project', root: folder, kind: 'live' };
  return { folder, git, files, port, captures, capture: () => captures.capture(place) };
}

/** Files that were written a moment ago are read again each time, so all of this happens long ago. */
function captureLater() {
  // The real function is taken out before the spy replaces it, or the mock would call itself. A
  // file written at 12:00:00 then seems a minute old. The time at which Git is asked moves along,
  // so a .gitignore written just before a capture isn't taken for a new rule.
  const { now } = Date;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000);
}

test.each([1, 2, 3])('a look at everything finds what nobody has told of (%i)', async (seed) => {
  captureLater();
  const random = createRandom(seed * 7919);
  const { folder, git, capture } = openCaptures();
  const names = ['a', 'b', 'c.txt', 'd.log'];
  // The same few names serve for files and folders at each depth, so edits often hit what earlier
  // ones made: "a" may be a file in one round and a folder or link in the next.
  const pathAt = (depth: number) =>
    join(folder, ...Array.from({ length: depth }, () => names[random(names.length)]!));
  const edit = () => {
    const path = pathAt(1 + random(3));
    // 6 and 7 both fall to the default, so writing a file is twice as likely as any other edit and
    // the folder doesn't run empty.
    switch (random(8)) {
      case 0:
        return rmSync(path, { recursive: true });
      case 1:
        return renameSync(path, pathAt(1 + random(2)));
      case 2:
        return chmodSync(path, 0o755);
      case 3:
        // "a" may be a folder or even the link itself, and "nowhere" is never made, so that link
        // leads to nothing.
        return symlinkSync(['a', 'b/c.txt', 'nowhere'][random(3)]!, path);
      case 4:
        // The rules can hit "d.log" and whatever is called "b", file or folder. The empty text
        // lifts them again, so files that were left out have to come back.
        return writeFileSync(join(dirname(path), '.gitignore'), ['*.log', 'b', ''][random(3)]!);
      case 5:
        return mkdirSync(path, { recursive: true });
      default:
        mkdirSync(dirname(path), { recursive: true });
        return writeFileSync(path, String(random(1000)));
    }
  };

  for (let round = 0; round < 12; round += 1) {
    for (let count = 1 + random(4); count > 0; count -= 1) {
      try {
        edit();
      } catch {
        // There is no such file, or a folder in its place.
      }
    }
    const tree = await capture();
    rmSync(join(folder, '.git/index'), { force: true }); // what is in it would never be ignored
    git('add', '--all');
    // The id covers paths, modes, link targets and contents at once, so one comparison shows any
    // difference from Git.
    expect(revisionTreeId(tree, 'sha1'), `round ${round}`).toBe(git('write-tree'));
    // Git never ignores what its index has, so the files just added would otherwise change what it
    // tells the next capture.
    rmSync(join(folder, '.git/index'), { force: true });
    // It must be the very same object, not just an equal one: where nothing has changed, the last
    // tree is given back.
    expect(await capture()).toBe(tree);
  }
});

test('a look at everything follows no links that have taken the place of folders', async () => {
  captureLater();
  const { folder, capture } = openCaptures();
  for (const path of ['a', 'b', 'c', 'empty']) mkdirSync(join(folder, path));
  for (const path of ['a/1', 'b/2', 'c/3']) writeFileSync(join(folder, path), path);
  await capture();
  // Followed, "a" would lead through the whole disk, "b" to itself without end, and "empty" would
  // bring the file of "c" a second time.
  const links = { a: { to: '/' }, b: { to: 'b' }, empty: { to: 'c' } };
  for (const [path, { to }] of Object.entries(links)) {
    rmSync(join(folder, path), { recursive: true });
    symlinkSync(to, join(folder, path));
  }
  expect(textsOf(await capture())).toEqual({ ...links, 'c/3': 'c/3' });
});

test('a folder that is as it was two captures ago has changed since the last one', async () => {
  captureLater();
  const { folder, capture } = openCaptures();
  for (const path of ['a', 'b']) mkdirSync(join(folder, path));
  for (const path of ['a/one', 'b/two']) writeFileSync(join(folder, path), path);
  const before = textsOf(await capture());
  writeFileSync(join(folder, 'a/new'), 'new');
  expect(textsOf(await capture())).toEqual({ ...before, 'a/new': 'new' });
  // Now "a" is as the first capture saw it. Were its digest from then still in use, "a" would seem
  // unchanged and "a/new" would stay in the tree, so foldersAfter drops the digests of what was
  // captured again.
  rmSync(join(folder, 'a/new'));
  expect(textsOf(await capture())).toEqual(before);
});

test('a look at everything lists only folders in which something has changed', async () => {
  captureLater();
  const { folder, files, capture } = openCaptures();
  const listOne = vi.spyOn(files, 'readdirAsIs');
  const listMany = vi.spyOn(files, 'readdirsAsIs');
  for (const path of ['a/one', 'a/two', 'b/c/three', 'four']) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), path);
  }
  await capture();
  writeFileSync(join(folder, 'b/c/three'), 'changed');
  await capture();
  // The capture before left "b/c" without a digest, so this one still has to list it. Only the
  // next can do without.
  await capture(); // compares what was captured again just now
  listOne.mockClear();
  listMany.mockClear();
  await capture();
  // Only Linux tells where a folder lies that somebody holds, which digests need.
  if (process.platform !== 'linux') return;
  expect(listOne).not.toHaveBeenCalled();
  expect(listMany).not.toHaveBeenCalled();
});

test('what would take too much memory is in the store alone, and is read no second time', async () => {
  captureLater();
  const { folder, files, git, capture } = openCaptures();
  const write = (name: string, size: number) =>
    writeFileSync(join(folder, name), Buffer.alloc(size, `${name} `));
  // Makes one file more than fits. With limits of 10 in all and 3 a file, sizes 0, 3, 6 and 9 give
  // four files, 12 together, so one must go to the store.
  for (let size = 0; size <= maximumHeldBytes; size += maximumHeldFileBytes) {
    write(`small-${size}`, maximumHeldFileBytes);
  }
  // These are five and six times what a single file may hold in memory, so they are deferred
  // whatever room is left.
  for (const name of ['large', 'larger']) write(name, maximumHeldFileBytes * name.length);
  const tree = await capture();
  const held = Array.from(tree.entries(), ({ content }) => content.length);
  expect(held.reduce((sum, size) => sum + size, 0)).toBeLessThanOrEqual(maximumHeldBytes);
  expect(Math.max(...held)).toBe(maximumHeldFileBytes);
  const ids = Array.from(tree.entries(), ({ deferred }) => deferred?.oid ?? []).flat();
  const known = git('cat-file', '--batch-check', { input: ids.join('\n') });
  // Git prints "blob" only for ids that it has: the two large files and the one small file that
  // was too much.
  expect(known.match(/ blob /g)?.length).toBe(3);
  git('add', '--all');
  expect(revisionTreeId(tree, 'sha1')).toBe(git('write-tree'));
  const reads = [vi.spyOn(files, 'readFile'), vi.spyOn(files, 'readSmallFiles')];
  expect(await capture()).toBe(tree);
  for (const read of reads) expect(read).not.toHaveBeenCalled();
});

test('what is edited goes into the store with the save, and leaves the memory then', async () => {
  captureLater();
  const { folder, git, port, captures, capture } = openCaptures();
  writeFileSync(join(folder, 'table'), 'begun');
  await capture();
  const objects = git('count-objects');
  const table = (letter: string) => Buffer.alloc(maximumHeldFileBytes * 2, letter);
  // Each version is twice the size that a first capture would hold, yet stays in memory, since
  // most edits are never saved.
  for (const letter of 'abc') {
    writeFileSync(join(folder, 'table'), table(letter));
    expect((await capture()).file('table')?.content).toEqual(new Uint8Array(table(letter)));
  }
  expect(git('count-objects')).toBe(objects);

  const saved = await capture();
  const { treeId } = await port.writeRevision(revisionOf(saved));
  // Only now may the bytes go, as the revision with them has been written. The tree keeps the id
  // in their place, from which the tree id and the contents below still come out the same.
  await captures.forgetBytes('live', saved);
  const after = await capture();
  expect(after.file('table')).toMatchObject({ content: { length: 0 } });
  expect(revisionTreeId(after, 'sha1')).toBe(treeId);
  expect(await port.readContents([after.file('table')!.deferred!])).toEqual(
    new Map([[git('hash-object', 'table'), new Uint8Array(table('c'))]]),
  );
});

test.each([
  ['keep it from Git LFS', '*.stl -filter\n'],
  ['no longer name it', ''],
])('a large file moves into the history once the attributes %s', async (_what, attributes) => {
  captureLater();
  const { folder, git, capture } = openCaptures();
  writeFileSync(join(folder, '.gitattributes'), '*.stl filter=lfs\n');
  writeFileSync(join(folder, 'scan.stl'), Buffer.alloc(largeObjectThresholdBytes + 1, 'scan '));
  expect((await capture()).file('scan.stl')).toHaveProperty('largeObject');
  // The scan itself isn't touched, so the capture must see from the attributes alone that it has
  // to be read anew.
  writeFileSync(join(folder, '.gitattributes'), attributes);
  const tree = await capture();
  git('add', '--all');
  expect(revisionTreeId(tree, 'sha1')).toBe(git('write-tree'));
});

test('files that would fill the disk are refused before any is copied, as long as they are new', async () => {
  const { folder, git, port, captures, capture } = openCaptures();
  const disk = { free: 0 };
  const { promises } = process.getBuiltinModule('node:fs');
  vi.spyOn(promises, 'statfs').mockImplementation(async () => {
    // With blocks of 1,000,000 bytes, the number in disk.free is the free space in megabytes.
    const { free: bavail } = disk;
    return { bavail, blocks: 100_000, bsize: 1_000_000 } as never;
  });
  const write = (path: string, megabytes: number) => {
    writeFileSync(join(folder, path), path);
    // Lengthening the file this way fills it with zeros, and the path at its start keeps the
    // contents of any two files different.
    truncateSync(join(folder, path), megabytes * 1_000_000);
  };
  for (const index of Array(5).keys()) write(`photo-${index}`, 9);
  disk.free = 80;
  const message = 'The new files take 45 MB in the history, and only 80 MB are free on the disk.';
  await expect(capture()).rejects.toMatchObject({ code: 'DISK_FULL', message });
  expect(git('count-objects')).toBe('0 objects, 0 kilobytes');
  disk.free = 100; // a single scan mustn't keep everything else from being saved
  const tree = await capture();
  // For 45 MB of new files, 80 MB free was too little, so 60 would be as well. It passes because
  // the last capture has these files already.
  disk.free = 60;
  expect((await capture()).size).toBe(5); // whoever was written just now is read again
  const { commitId: head } = await port.writeRevision(revisionOf(tree));
  // Without the memo, only the head can tell that the five photos aren't new. The refusal below
  // names 40 MB, not 85, so just "photo-5" counts.
  captures.forget('live');
  const place = { id: 'live', projectId: 'project', root: folder, kind: 'live' } as const;
  await captures.capture({ ...place, baseRevisionId: head });
  write('photo-5', 40);
  const again = captures.capture({ ...place, baseRevisionId: head });
  await expect(again).rejects.toThrow('The new files take 40 MB');
});

test('a key that comes right after its ignore rule is left out, also when Git has told the rules before', async () => {
  const { folder, port, git, capture } = openCaptures();
  const { ignoredPaths } = port;
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  write('a.scad', '');
  // Both files come after Git has answered, so the capture finds a .gitignore newer than its
  // question and starts over. The second try knows that ignore file and has Git's answer with the
  // new rule.
  vi.spyOn(port, 'ignoredPaths').mockImplementationOnce(async (...asked) => {
    const told = await ignoredPaths(...asked);
    write('.gitignore', '.env\n');
    write('.env', 'secret');
    return told;
  });
  expect(textsOf(await capture())).toEqual({ '.gitignore': '.env\n', 'a.scad': '' });
  // Looks through every object in the store, since a key left out of the tree could still have
  // been copied there by the first try.
  expect(git('cat-file', '--batch-all-objects', '--batch')).not.toContain('secret');
});

test('an ignore file from the future, as archives have them, keeps nothing from being saved', async () => {
  const { folder, capture } = openCaptures();
  writeFileSync(join(folder, 'a.scad'), '');
  writeFileSync(join(folder, '.gitignore'), '.env\n');
  // An hour ahead, the file seems newer than the question at each try. The second one lets it pass
  // because path, size and times are as the first found them, or it would start over without end.
  const later = new Date(Date.now() + 3_600_000);
  utimesSync(join(folder, '.gitignore'), later, later);
  expect(textsOf(await capture())).toEqual({ '.gitignore': '.env\n', 'a.scad': '' });
});
