/*
 * Runs the checked write and delete against a real folder and lets other programs interfere at
 * chosen moments. An operation compares the files with its preconditions, and its guard compares
 * them again and then asks the claim right before the change. The tests use that order: a mocked
 * look at the folder puts a save before the second compare, and a writer that saves from
 * assertCurrent puts one after it. What counts is that a foreign save survives and is answered as
 * a conflict with its bytes.
 */
import { readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sha256Hex } from '@zorlen/core';
import { playScanner } from '@zorlen/core/testing';
import type { WritePrecondition } from '@zorlen/types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import { NodeFsProvider } from '../provider.ts';
import { RootFolder } from '../root-folder.ts';
import {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
  type ClaimWriter,
} from './checked.ts';
import { isTemporarySibling } from './siblings.ts';

let folder: string;
let files: NodeFsProvider;

beforeEach(async () => {
  folder = await temporaryFolder();
  await fill(folder, { 'part.json': 'old', other: 'other' });
  files = new NodeFsProvider(folder);
});

function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

/**
 * A claim that is never lost.
 */
const current: ClaimWriter = { assertCurrent: () => undefined };

/**
 * Only the given preconditions are compared; the path of the write isn't added to them.
 */
function write(
  preconditions: readonly WritePrecondition[],
  { data = 'new', path = 'part.json', writer = current } = {},
) {
  const input = { path, data: bytesOf(data), preconditions };
  return writeNodeFileCheckedWithAuthority(files, input, writer);
}

test.each<[string, WritePrecondition[]]>([
  ['its bytes', [{ path: 'part.json', expected: bytesOf('old') }]],
  ['its digest', [{ path: 'part.json', expectedSha256: sha256Hex(bytesOf('old')) }]],
  [
    'other files',
    [
      { path: 'other', expected: bytesOf('other') },
      { path: 'x', expected: null },
    ],
  ],
])('writes a file when %s are as expected', async (_, preconditions) => {
  // In the third case no precondition names the written file. It is replaced all the same, since
  // only a path that was looked at and found empty makes the write insist on creating.
  expect(await write(preconditions)).toEqual({ status: 'applied', content: bytesOf('new') });
  expect(await textOf(folder, 'part.json')).toBe('new');
});

test('answers every precondition that does not hold, and changes nothing', async () => {
  // The third precondition holds, so four give three conflicts. The last shows that a missing file
  // isn't the same as an empty one.
  const result = await write([
    { path: 'part.json', expected: null },
    { path: 'other', expectedSha256: sha256Hex(bytesOf('others')) },
    { path: 'other', expected: bytesOf('other') },
    { path: 'missing', expected: bytesOf('') },
  ]);
  expect(result).toEqual({
    status: 'conflict',
    conflicts: [
      { path: 'part.json', actual: bytesOf('old') },
      { path: 'other', actual: bytesOf('other') },
      { path: 'missing', actual: null },
    ],
  });
  expect(await textOf(folder, 'part.json')).toBe('old');
});

test('waits on Windows until a virus scanner has left the file', async () => {
  // What playScanner returns is run when the test ends, also when an expectation fails.
  onTestFinished(playScanner());
  expect(await write([{ path: 'part.json', expected: bytesOf('old') }])).toMatchObject(applied);
  const preconditions = [{ path: 'part.json', expected: bytesOf('new') }];
  const deletion = { path: 'part.json', preconditions };
  expect(await deleteNodeFileCheckedWithAuthority(files, deletion, current)).toMatchObject(applied);
  expect(await readdir(folder)).toEqual(['other']);
});

/**
 * Declared below its first use, which works because test bodies run only after the whole module
 * was evaluated.
 */
const applied = { status: 'applied' };

test('tells when the file holds the new bytes already', async () => {
  const preconditions = [{ path: 'part.json', expected: bytesOf('old') }];
  // The first compare already shows equal bytes, so the operation answers before anything is
  // published.
  expect(await write(preconditions, { data: 'old' })).toEqual({
    status: 'unchanged',
    content: bytesOf('old'),
  });
});

test("an editor's save while the new bytes are written is a conflict", async () => {
  // The last look at the folder comes when the new bytes lie beside the old ones.
  vi.spyOn(RootFolder.prototype, 'leadsTo').mockImplementationOnce(async () => {
    // Proves the moment: the new bytes lie in their temporary file, so the first compare is over
    // and the one in the guard is still to come.
    expect((await readdir(folder)).some(isTemporarySibling)).toBe(true);
    await writeFile(join(folder, 'part.json'), 'edited');
    // The folder counts as unmoved, so that the compare and not this look has to find the edit.
    return true;
  });
  expect(await write([{ path: 'part.json', expected: bytesOf('old') }])).toEqual({
    status: 'conflict',
    conflicts: [{ path: 'part.json', actual: bytesOf('edited') }],
  });
  // The temporary file has to go after a conflict too.
  expect((await readdir(folder)).toSorted()).toEqual(['other', 'part.json']);
});

test('a file that appears in the last moment is a conflict where none was expected', async () => {
  const preconditions = [{ path: 'new.json', expected: null }];
  // The guard asks the claim after its compare, so this file appears when the compare has passed.
  // Creating then fails with EEXIST, and the guard runs once more to find the bytes that are there
  // now.
  const writer = { assertCurrent: () => writeFile(join(folder, 'new.json'), 'theirs') };
  expect(await write(preconditions, { path: 'new.json', writer })).toEqual({
    status: 'conflict',
    conflicts: [{ path: 'new.json', actual: bytesOf('theirs') }],
  });
});

test("an editor's save after the last compare is neither overwritten nor deleted", async () => {
  const preconditions = [{ path: 'part.json', expected: bytesOf('old') }];
  // Saves as many editors do, by renaming a new file over the old one, and does so after the
  // compare of the guard. For the delete, changeOnceChecked sees that the entry is another one and
  // repeats the guard, whose compare then finds the edit before anything is unlinked.
  const writer = {
    async assertCurrent() {
      await writeFile(join(folder, 'saved'), 'edited');
      await rename(join(folder, 'saved'), join(folder, 'part.json'));
    },
  };
  const conflict = {
    status: 'conflict',
    conflicts: [{ path: 'part.json', actual: bytesOf('edited') }],
  };
  expect(await write(preconditions, { writer })).toEqual(conflict);
  // The first half left the edited text. Without the old bytes the delete would stop at its first
  // compare and never reach the late save.
  await writeFile(join(folder, 'part.json'), 'old');
  const deletion = { path: 'part.json', preconditions };
  expect(await deleteNodeFileCheckedWithAuthority(files, deletion, writer)).toEqual(conflict);
  expect(await textOf(folder, 'part.json')).toBe('edited');
});

test('changes nothing once the claim is lost', async () => {
  const preconditions = [{ path: 'part.json', expected: bytesOf('old') }];
  const writer = { assertCurrent: () => Promise.reject(new Error('The claim is lost.')) };
  // The claim is asked before the file is replaced or unlinked, so its loss must be reported as a
  // change that surely did not happen.
  const lost = { message: 'The claim is lost.', applicationState: 'known-not-applied' };
  await expect(write(preconditions, { writer })).rejects.toMatchObject(lost);
  await expect(
    deleteNodeFileCheckedWithAuthority(files, { path: 'part.json', preconditions }, writer),
  ).rejects.toMatchObject(lost);
  expect(await textOf(folder, 'part.json')).toBe('old');
  // Only the two files from the setup remain, with no temporary one beside them.
  expect((await readdir(folder)).length).toBe(2);
});

test('deletes a file that is as expected', async () => {
  const remove = (path: string, expected: Uint8Array | null) =>
    deleteNodeFileCheckedWithAuthority(
      files,
      { path, preconditions: [{ path, expected }] },
      current,
    );
  // The calls build on each other: wrong bytes leave the file, the right ones remove it, and the
  // last finds it gone as expected and has nothing to do.
  expect(await remove('part.json', bytesOf('new'))).toMatchObject({ status: 'conflict' });
  expect(await remove('part.json', bytesOf('old'))).toEqual({
    status: 'applied',
    content: new Uint8Array(),
  });
  expect(await remove('part.json', null)).toMatchObject({ status: 'unchanged' });
  expect(await files.exists('part.json')).toBe(false);
});

test('refuses providers without checked operations', async () => {
  const refused = { code: 'CHECKED_WRITE_UNSUPPORTED', applicationState: 'known-not-applied' };
  // The operations are looked up by the provider object before the input is used, so an object
  // that was never given any is refused whatever the input says.
  const input = { path: 'a', data: bytesOf(''), preconditions: [] };
  await expect(writeNodeFileCheckedWithAuthority({}, input, current)).rejects.toMatchObject({
    ...refused,
    message: 'Node filesystem provider has no checked-write implementation.',
  });
  await expect(deleteNodeFileCheckedWithAuthority({}, input, current)).rejects.toMatchObject({
    ...refused,
    message: 'Node filesystem provider has no checked-delete implementation.',
  });
});
