/*
 * Applies batches and changesets through a provider on a real temporary folder, then compares the
 * receipts and what lies on the disk. A new folder and a provider without a large-object store are
 * made before each test, so tests share no files. Some tests call applyBatch and look at the
 * receipts of one phase; others go through applyChangesetToProvider, which also takes strings and
 * streams and orders the phases. Listings of the folder matter as much as contents: a temporary
 * file left behind would show up there.
 */
import { chmod, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import type { BatchEntry, EntryReceipt } from '@zorlen/types';
import { beforeEach, expect, test } from 'vitest';
import { applyChangesetToProvider } from '../../changes/changeset.ts';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import { NodeFsProvider } from '../provider.ts';

let folder: string;
let files: NodeFsProvider;

beforeEach(async () => {
  folder = await temporaryFolder();
  files = new NodeFsProvider(folder);
});

function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

/**
 * The text defaults to the path, for tests that only care whether the file gets written.
 */
function write(path: string, text = path): BatchEntry {
  return { op: 'write', path, data: bytesOf(text) };
}

/**
 * The code of an error wins over the outcome, so a failed entry shows why it failed. An entry
 * without a coded error shows its plain outcome.
 */
function outcomes(receipts: readonly EntryReceipt[]): string[] {
  return receipts.map(({ outcome, error }) => (error as { code?: string })?.code ?? outcome);
}

test('applies each kind of entry and answers in their order', async () => {
  await fill(folder, {
    old: 'old',
    log: 'one',
    gone: '',
    'tree/a/b': '',
    'from/file': 'moved',
    'from/other': 'other',
    taken: 'taken',
  });
  // The write to this file gives no mode, so it has to keep these bits although its bytes are
  // replaced.
  await chmod(join(folder, 'old'), 0o755);
  // The list is mixed on purpose: applyPhase makes the folder tree first, then runs writes beside
  // deletes, then the appends and moves. The tool at the end therefore finds its folder, and the
  // two appends must still land in the order given here.
  const receipts = await files.applyBatch([
    { op: 'append', path: 'log', data: bytesOf(' two') },
    write('old', 'new'),
    { op: 'append', path: 'log', data: bytesOf(' three') },
    { op: 'delete', path: 'gone' },
    { op: 'delete', path: 'tree', recursive: true },
    { op: 'move', from: 'from/file', to: 'to' },
    { op: 'move', from: 'from/other', to: 'taken', replace: true },
    { op: 'mkdir', path: 'deep/er', recursive: true },
    { op: 'write', path: 'deep/er/tool', data: new Blob(['#!']), mode: '100755' },
  ]);
  // The receipts follow the list above, not the order of the work. A write tells whether it made
  // the file: false for the old one, true for the tool.
  expect(receipts).toEqual([
    { outcome: 'applied', kind: 'file' },
    { outcome: 'applied', kind: 'file', created: false },
    { outcome: 'applied', kind: 'file' },
    { outcome: 'applied', kind: 'file' },
    { outcome: 'applied', kind: 'dir' },
    { outcome: 'applied', kind: 'file' },
    { outcome: 'applied', kind: 'file' },
    { outcome: 'applied', kind: 'dir', created: true },
    { outcome: 'applied', kind: 'file', created: true },
  ]);
  expect(await textOf(folder, 'log')).toBe('one two three');
  expect(await textOf(folder, 'to')).toBe('moved');
  expect(await textOf(folder, 'taken')).toBe('other');
  expect((await stat(join(folder, 'old'))).mode & 0o777).toBe(0o755);
  expect((await stat(join(folder, 'deep/er/tool'))).mode & 0o777).toBe(0o755);
  // Moving both files out of a folder leaves the empty folder in place.
  expect((await readdir(folder)).toSorted()).toEqual(['deep', 'from', 'log', 'old', 'taken', 'to']);
});

test('entries find the folders that earlier writes of the changeset create', async () => {
  // Only the first entry makes the folder: a write creates missing parents, while the move, the
  // append and the plain mkdir need theirs to exist.
  await fill(folder, { moved: 'moved' });
  const { state } = await applyChangesetToProvider(files, {
    entries: [
      { op: 'write', path: 'new/written', data: '' },
      { op: 'move', from: 'moved', to: 'new/moved' },
      { op: 'append', path: 'new/log', data: 'one' },
      { op: 'mkdir', path: 'new/folder' },
    ],
  });
  expect(state).toBe('applied');
  expect(await readdir(join(folder, 'new'))).toEqual(['folder', 'log', 'moved', 'written']);
});

test('each failure stays with its entry and leaves its target as it was', async () => {
  await fill(folder, { file: 'old', other: 'other', 'full/file': '', link: { link: 'file' } });
  // Entry by entry: create demands a free path, a link is refused instead of followed, an append
  // makes no parent folder, a delete without recursive wants an empty folder, and a move without
  // replace keeps what is at its goal. The last one fails because this provider was given no
  // store.
  const receipts = await files.applyBatch([
    { ...write('file', 'new'), create: true } as BatchEntry,
    write('fine'),
    write('full'),
    write('link'),
    { op: 'append', path: 'missing/log', data: bytesOf('') },
    { op: 'delete', path: 'nothing' },
    { op: 'delete', path: 'full' },
    { op: 'delete', path: 'full', kind: 'file' },
    { op: 'move', from: 'other', to: 'file' },
    { op: 'move', from: 'full', to: 'full/below' },
    { op: 'mkdir', path: 'full' },
    { op: 'write', path: 'stored', data: { oid: 'a'.repeat(64), size: 1 } },
  ]);
  expect(outcomes(receipts)).toEqual([
    'EEXIST',
    'applied',
    'EISDIR',
    'ELOOP',
    'ENOENT',
    'ENOENT',
    'ENOTEMPTY',
    'EISDIR',
    'EEXIST',
    'EINVAL',
    'EEXIST',
    'ENOTSUP',
  ]);
  // These refusals come before the target is touched, so no receipt may leave open whether its
  // change took place.
  expect(receipts.map(({ outcome }) => outcome)).not.toContain('uncertain');
  expect(await textOf(folder, 'file')).toBe('old');
  expect((await readdir(folder)).toSorted()).toEqual(['file', 'fine', 'full', 'link', 'other']);
  // The sixth entry deletes a path with nothing there. Its error must not give away where the root
  // lies on the disk.
  expect(String(receipts[5]?.error)).not.toContain(folder);
});

test('starts nothing after an abort', async () => {
  const signal = AbortSignal.abort(new Error('enough'));
  // The write goes to the publisher and the mkdir to applyChanges, so both ways have to heed the
  // signal. Each answers with the reason of the abort itself.
  const receipts = await files.applyBatch([write('a'), { op: 'mkdir', path: 'b' }], { signal });
  expect(receipts).toEqual([
    { outcome: 'failed', error: signal.reason },
    { outcome: 'failed', error: signal.reason },
  ]);
  expect(await readdir(folder)).toEqual([]);
});

test('takes files from the large-object store by their ids', async () => {
  const store = await temporaryFolder();
  const oid = sha256Hex(bytesOf('large'));
  // The store nests an object under the first two and the next two digits of its id, as
  // largeObjectPath expects.
  await fill(store, { [`${oid.slice(0, 2)}/${oid.slice(2, 4)}/${oid}`]: 'large' });
  // The stored object is read-only; the file made from it must not take that over.
  await chmod(join(store, oid.slice(0, 2), oid.slice(2, 4), oid), 0o444);
  const withStore = new NodeFsProvider(folder, { largeObjectStore: () => store });
  expect(withStore.capabilities.largeObjectSources).toBe(true);
  // The capability has to be absent, since a key that holds undefined would fail this check.
  expect(files.capabilities).not.toHaveProperty('largeObjectSources');

  // The second id is well formed but has no object, so the copy fails with ENOENT. The third isn't
  // 64 hex digits and is refused before a path is made of it.
  const receipts = await withStore.applyBatch([
    { op: 'write', path: 'large.bin', data: { oid, size: 5 } },
    { op: 'write', path: 'absent.bin', data: { oid: 'b'.repeat(64), size: 5 } },
    { op: 'write', path: 'sly.bin', data: { oid: '../../../etc/passwd', size: 5 } },
  ]);
  expect(receipts[0]).toEqual({
    outcome: 'applied',
    kind: 'file',
    created: true,
    largeObject: { oid, size: 5 },
  });
  expect(outcomes(receipts)).toEqual(['applied', 'ENOENT', 'EINVAL']);
  expect(await textOf(folder, 'large.bin')).toBe('large');
  // A new file gets the usual permissions: with a mask of 0o022 that is 0o644.
  expect((await stat(join(folder, 'large.bin'))).mode & 0o777).toBe(0o666 & ~process.umask());
});

test('applies the phases of a changeset one after another', async () => {
  // The delete stands first but runs last, as its phase is later than that of entries without one.
  // By then the move has emptied the folder, so it can go without recursive; run first, it would
  // find nothing there.
  const { entries, state } = await applyChangesetToProvider(files, {
    entries: [
      { op: 'delete', path: 'a', phase: 1 },
      { op: 'write', path: 'a/b', data: 'text' },
      { op: 'append', path: 'a/b', data: ' and more' },
      { op: 'move', from: 'a/b', to: './c' },
      { op: 'write', path: 'd', data: ReadableStream.from([bytesOf('str'), bytesOf('eam')]) },
    ],
  });
  expect(state).toBe('applied');
  expect(entries).toHaveLength(5);
  expect(await readdir(folder)).toEqual(['c', 'd']);
  expect(await textOf(folder, 'c')).toBe('text and more');
  expect(await textOf(folder, 'd')).toBe('stream');
});
