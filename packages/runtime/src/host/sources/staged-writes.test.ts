/*
 * Checks that staged files are written in order, skipping those already on disk, and that the
 * caches and the listener hear of what was done before a failure. `prepare` wraps a memory file
 * system that records each write and fails on one chosen name.
 */
import { sha256Hex } from '@zorlen/core';
import { expect, test } from 'vitest';
import { adaptInlineFileSystem, MemoryFileSystem } from '../../memory-file-system/index.ts';
import { createWorkerState } from '../state.ts';
import { writeFilesAndInvalidate } from './staged-writes.ts';

const bytesOf = (text: string) => new TextEncoder().encode(text);

async function prepare() {
  const files = new MemoryFileSystem();
  await files.writeFile('same.txt', 'same');
  const written: string[] = [];
  const told: string[] = [];
  const { sources } = createWorkerState();
  const filesystem = {
    ...adaptInlineFileSystem(files),
    async writeFile(path: string, content: Uint8Array | string) {
      if (path === 'full.txt') throw new Error('the disk is full');
      written.push(path);
      await files.writeFile(path, content);
    },
  };
  const write = (stage: Record<string, string>) =>
    writeFilesAndInvalidate(
      Object.fromEntries(Object.entries(stage).map(([path, text]) => [path, bytesOf(text)])),
      { filesystem, sources, onWritten: (paths) => told.push(...paths) },
    );
  return { write, written, told, sources, files };
}

test('files that are written are known, also when a later one fails', async () => {
  const { write, written, told, sources, files } = await prepare();
  // "same.txt" has the hash found on disk, so it is told but not written. "full.txt" throws, which
  // ends the loop before "b.txt"; the two before it are still reported from the `finally` block.
  const stage = { 'same.txt': 'same', 'new/folder/a.txt': 'a', 'full.txt': '', 'b.txt': 'b' };
  await expect(write(stage)).rejects.toThrow('the disk is full');
  expect(written).toEqual(['new/folder/a.txt']);
  expect(told).toEqual(['same.txt', 'new/folder/a.txt']);
  expect(sources.fileHashCache.get('new/folder/a.txt')).toBe(sha256Hex(bytesOf('a')));
  expect(await files.exists('b.txt')).toBe(false);
});

test('two names of one file are refused before anything is written', async () => {
  const { write, written } = await prepare();
  // Both keys become one path, so the map holds 1 entry for 2 keys and the call throws before it
  // looks at the disk.
  await expect(write({ 'a.txt': '1', './a.txt': '2' })).rejects.toThrow(
    'Staged runtime paths must be unique after canonicalization',
  );
  await expect(write({ 'a.txt': '1', '../a.txt': '2' })).rejects.toThrow('leaves its root');
  expect(written).toEqual([]);
});
