/*
 * Checks which calls `withHostContentCalls` adds to a handler set, and what they answer. Each test
 * wraps a few fake handlers, mostly the one-file set from `reader`, and calls the result as a
 * client would. What the set offers besides `readFile` decides what can be derived, so the tests
 * differ mainly in the handlers they add.
 */
import { sha256Hex } from '@zorlen/core';
import { expect, test, vi } from 'vitest';
import { refusal } from '../../errors.ts';
import type { FileSystemBridgeHandlers } from '../calls.ts';
import { withHostContentCalls } from './content-calls.ts';

const content = new TextEncoder().encode('0123456789');

/**
 * The ENOENT refusal matters: it is what `readMany` turns into `null` and `hashFiles` into
 * "missing" instead of failing as a whole.
 */
async function readFile(path: string): Promise<Uint8Array> {
  if (path !== 'a') throw refusal('ENOENT', 'no such file', path);
  return content;
}

/** Handlers that have one file, "a", and do nothing but read it. */
function reader(others: FileSystemBridgeHandlers = {}): FileSystemBridgeHandlers {
  return { readFile: readFile as never, ...others };
}

test('whoever can read a file can answer everything about its bytes', async () => {
  const served = withHostContentCalls(reader());
  const sha256 = sha256Hex(content);
  expect(await served.readMany!(['b', 'a'])).toEqual([null, content]);
  expect(await served.hashFiles!(['b', 'a'])).toEqual({ a: sha256, b: 'missing' });
  expect(await served.readFileWithDigest!('a')).toEqual({ content, sha256 });
  // The range would end at 17, but the file has 10 bytes, so only the last two come back.
  expect(await served.readRange!('a', { position: 8, length: 9 })).toEqual(content.slice(8));
  const { apply, facts, glob, grep, indexStats } = served;
  // These need `apply` or `statTree`, which the reader lacks. They have to be absent, so that a
  // caller can tell they aren't offered.
  expect([apply, facts, glob, grep, indexStats].every((call) => call === undefined)).toBe(true);

  const unreadable = { exists: async () => true };
  // Without `readFile` nothing is derived, and the very same object comes back.
  expect(withHostContentCalls(unreadable)).toBe(unreadable);
});

test('what the handlers can do themselves is left to them', async () => {
  const hashFiles = vi.fn(async () => ({ a: 'f' }));
  const served = withHostContentCalls(reader({ hashFiles }));
  expect(await served.hashFiles!(['a'])).toEqual({ a: 'f' });
});

test('many files are read in one go, but for those that may stand for bytes still to come', async () => {
  const small = new Uint8Array(3);
  const found = new Map([
    ['a', new Uint8Array(130)],
    ['b', small],
  ]);
  // The batch has 130 bytes for "a", yet the answer must be what `readFile` gives. The 3 bytes of
  // "b" are taken from the batch, as `readFile` would refuse that path. "c" is in neither, hence
  // `null`.
  const served = withHostContentCalls(reader({ readSmallFiles: async () => found }));
  expect(await served.readMany!(['b', 'a', 'c'])).toEqual([small, content, null]);
});

test('no read gives a file whose bytes are still to come', async () => {
  const placeholder = new Uint8Array(130);
  const served = withHostContentCalls({
    readFile: (async () => placeholder) as never,
    // Every path asked about counts as pending, so each way of reading has to refuse.
    pendingPaths: async (paths) => [...paths],
  });
  for (const read of [
    served.readFile!('a'),
    served.readMany!(['a']),
    served.readFileWithDigest!('a'),
    served.readRange!('a'),
  ]) {
    await expect(read).rejects.toMatchObject({ code: 'EAGAIN' });
  }
});

test('an index tells of the files and searches their names', async () => {
  const row = { type: 'file', size: 3, mtimeMs: 0 } as const;
  const rows = [
    { ...row, path: 'b', type: 'dir' } as const,
    { ...row, path: 'b/c.kcl' },
    { ...row, path: 'd' },
  ];
  const statTree = vi.fn(async () => rows);
  const served = withHostContentCalls(reader({ statTree }));
  // The directory's own size of 3 isn't counted: 3 + 3 = 6 bytes for the two files.
  expect(await served.indexStats!()).toEqual({ files: 2, directories: 1, bytes: 6 });
  // The rows are relative to the folder asked for, so the result gets "src/" put in front, and the
  // slash at the end of the scope is dropped before the listing.
  expect(await served.glob!('**/*.kcl', { path: 'src/' })).toEqual(['src/b/c.kcl']);
  expect(statTree).toHaveBeenLastCalledWith('src', undefined);
});
