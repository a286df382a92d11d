/*
 * Checks the memory file system through its public methods: paths, copies, hashes, refusals,
 * renames and watch events. The tables start from a small tree, attach a recursive watch after the
 * setup, run one action, then compare both the events and the sorted paths, so a half-done change
 * shows in either. The last test goes through the adapter instead.
 */
import { sha256Hex } from '@zorlen/core';
import type { WatchEvent } from '@zorlen/types';
import { expect, test } from 'vitest';
import { adaptInlineFileSystem, MemoryFileSystem } from './index.ts';

test('a file brings the folders above it', async () => {
  const files = await filesAt('a/b/c.txt', 'a/d.txt');
  await files.mkdir('a/e/f', { recursive: true });
  // A recursive call on a path that is there does nothing, even if a file holds it; the listing
  // below still has d.txt.
  await files.mkdir('a/d.txt', { recursive: true });
  expect(await files.readdir('')).toEqual(['a']);
  // The folder b comes first because a/b/c.txt was written before a/d.txt; e holds no file, so it
  // follows the files.
  expect(await files.readdir('a')).toEqual(['b', 'd.txt', 'e']);
  expect(await files.readdir('nowhere')).toEqual([]);
  expect(await files.stat('a/b')).toMatchObject({ type: 'dir', size: 0 });
  // The path is brought to a/d.txt. Its content is nine ASCII characters with the quotes, plus
  // three bytes for the euro sign: 12.
  expect(await files.stat('a/./d.txt')).toMatchObject({ type: 'file', size: 12 });
  expect(await files.exists('a/b/c')).toBe(false);
});

test('what is read is a copy, as text or as bytes', async () => {
  const files = await filesAt('text');
  await files.writeFile('bytes', Buffer.from('Größe'));
  // Would wipe the stored bytes if the read had handed them out.
  (await files.readFile('bytes')).fill(0);
  expect(await files.readFile('bytes', 'utf8')).toBe('Größe');
  expect(await files.readFile('text')).toEqual(new TextEncoder().encode('"text"€'));
});

test('files have the hashes of their bytes, and what is no file has none', async () => {
  const files = await filesAt('a/text');
  const text = sha256Hex(await files.readFile('a/text'));
  const hashes = await files.hashFiles(['a/text', 'a', 'b']);
  expect(hashes).toEqual({ 'a/text': text, a: 'missing', b: 'missing' });
});

// Each row has the full message and the call that fails with it. The root's path is empty, so its
// messages end after the colon and space.
test.for<[failure: string, act: (files: MemoryFileSystem) => Promise<unknown>]>([
  ['ENOENT: no such file: a', (files) => files.readFile('a')],
  ['ENOENT: no such file or directory: x', (files) => files.stat('x')],
  ['ENOENT: no such file or directory: x/y', (files) => files.mkdir('x/y')],
  ['ENOENT: no such file or directory: x', (files) => files.rmdir('x')],
  ['ENOENT: no such file or directory: x', (files) => files.rename('x', 'y')],
  ['EEXIST: file already exists: a', (files) => files.mkdir('a')],
  ['EISDIR: illegal operation on a directory: a', (files) => files.unlink('a')],
  ['ENOTDIR: not a directory: a/f', (files) => files.rmdir('a/f')],
  ['ENOTEMPTY: directory not empty: b', (files) => files.rmdir('b')],
  ['EINVAL: the root itself stays as it is: ', (files) => files.rename('', 'b')],
  ['EINVAL: the root itself stays as it is: ', (files) => files.writeFile('', 'text')],
  ['The path leaves its root: "../f"', (files) => files.rename('a/f', '../f')],
])('refuses with "%s" and changes nothing', async ([failure, act]) => {
  const files = await filesAt('a/f');
  await files.mkdir('b/c', { recursive: true });
  // Watching starts after the setup, so just the action can add events.
  const events = watched(files);
  await expect(act(files)).rejects.toMatchObject({ message: failure });
  expect(events).toEqual([]);
  expect(await pathsIn(files)).toEqual(['a', 'a/f', 'b', 'b/c']);
});

// Each row starts from the folders a and a/s and the file a/f. Folders that are made or removed
// give no event, and a moved folder gives one reset.
test.for<
  [
    name: string,
    act: (files: MemoryFileSystem) => Promise<void>,
    events: WatchEvent[],
    paths: string[],
  ]
>([
  [
    'a write',
    (files) => files.writeFile('b/g', ''),
    [{ type: 'change', path: 'b/g' }],
    ['a', 'a/f', 'a/s', 'b', 'b/g'],
  ],
  [
    'a deletion, also of nothing',
    async (files) => {
      // The second call finds no file, yet the deletion is announced again.
      await files.unlink('a/f');
      await files.unlink('a/f');
    },
    [
      { type: 'delete', path: 'a/f' },
      { type: 'delete', path: 'a/f' },
    ],
    ['a', 'a/s'],
  ],
  [
    'a renamed file, whose new folder is there too',
    (files) => files.rename('a/f', 'b/g'),
    [{ type: 'rename', oldPath: 'a/f', newPath: 'b/g' }],
    ['a', 'a/s', 'b', 'b/g'],
  ],
  ['a renamed folder', (files) => files.rename('a', 'b'), [{ type: 'reset' }], ['b', 'b/f', 'b/s']],
  [
    'a folder renamed into itself',
    (files) => files.rename('a', 'a/s/a'),
    [{ type: 'reset' }],
    ['a', 'a/s', 'a/s/a', 'a/s/a/f', 'a/s/a/s'],
  ],
  [
    'a file renamed to itself',
    (files) => files.rename('a/f', 'a/f'),
    [{ type: 'rename', oldPath: 'a/f', newPath: 'a/f' }],
    ['a', 'a/f', 'a/s'],
  ],
  ['a new folder', (files) => files.mkdir('c'), [], ['a', 'a/f', 'a/s', 'c']],
  ['a removed folder', (files) => files.rmdir('a/s'), [], ['a', 'a/f']],
])('a watch hears of %s', async ([, act, expected, paths]) => {
  const files = await filesAt('a/f');
  await files.mkdir('a/s');
  const events = watched(files);
  await act(files);
  expect(events).toEqual(expected);
  expect(await pathsIn(files)).toEqual(paths);
});

test('a watch hears only of what it asked for, and only until it ends', async () => {
  const files = await filesAt();
  const events: WatchEvent[] = [];
  // Without recursive, src/deep/b lies too deep; the glob drops src/a.tmp, and lib/a is outside.
  const request = { paths: ['src'], excludes: ['**/*.tmp'] };
  const endWatch = files.watch(request, (event) => events.push(event));
  for (const path of ['src/a', 'src/a.tmp', 'src/deep/b', 'lib/a']) await files.writeFile(path, '');
  endWatch();
  await files.writeFile('src/a', '');
  expect(events).toEqual([{ type: 'change', path: 'src/a' }]);
  // A wrong path throws from watch itself, before any change.
  expect(() => files.watch({ paths: ['..'] }, () => undefined)).toThrow('leaves its root');
});

test('an adapted file system offers a watch that is open at once, and outlives its user', async () => {
  const files = await filesAt('a');
  const adapted = adaptInlineFileSystem(files);
  const events: WatchEvent[] = [];
  const handle = adapted.watchReady!({ paths: ['a'] }, (event) => events.push(event));
  await handle.ready;
  await adapted.writeFile('a', 'b');
  handle.unsubscribe();
  // Resolves by the unsubscribe above; the test would hang here otherwise.
  await handle.closed;
  await adapted.writeFile('a', 'c');
  await adapted.dispose();
  expect(events).toEqual([{ type: 'change', path: 'a' }]);
  expect(await files.readFile('a', 'utf8')).toBe('c');
});

/** Each file holds its own path. */
async function filesAt(...paths: string[]): Promise<MemoryFileSystem> {
  const files = new MemoryFileSystem();
  // The euro sign takes three bytes in UTF-8, so a size counted in characters would be wrong.
  for (const path of paths) await files.writeFile(path, `"${path}"€`);
  return files;
}

function watched(files: MemoryFileSystem): WatchEvent[] {
  const events: WatchEvent[] = [];
  // The function that ends the watch is dropped, so the list goes on filling for the rest of the
  // test.
  files.watch({ paths: [''], recursive: true }, (event) => events.push(event));
  return events;
}

async function pathsIn(files: MemoryFileSystem, folder = ''): Promise<string[]> {
  // A file's path lists as empty, which ends the recursion at files as well as at empty folders.
  const names = await files.readdir(folder);
  const paths = names.map((name) => (folder === '' ? name : `${folder}/${name}`));
  const below = await Promise.all(paths.map((path) => pathsIn(files, path)));
  return [...paths, ...below.flat()].toSorted();
}
