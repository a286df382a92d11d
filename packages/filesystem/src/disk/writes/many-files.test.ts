/*
 * Changes forty real files in one call and checks receipts, contents and leftovers. The callback
 * given as `assertCurrent` runs once the drafts are written and before any is put in its place, so
 * an edit made there hits the gap between preparing and placing. What the thread then declines is
 * tried again alone, which is where codes such as ESTALE and EEXIST come from.
 */
import { chmod, lstat, readdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { EntryReceipt } from '@zorlen/types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { fill, temporaryFolder, textOf } from '../../fixtures/folders.ts';
import { NodeFsProvider } from '../provider.ts';
import type { ClaimWriter } from './checked.ts';
import { changeNodeFilesCheckedWithAuthority, type CheckedChange } from './many-files.ts';

let folder: string;
let files: NodeFsProvider;

/** As many as make it worth to flush the whole volume. */
const names = Array.from({ length: 40 }, (_, index) => `part-${index}`);

beforeEach(async () => {
  folder = await temporaryFolder();
  await fill(folder, Object.fromEntries(names.map((name) => [`parts/${name}`, `old ${name}`])));
  files = new NodeFsProvider(folder);
});

function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

/**
 * Null has to stay null, since empty bytes would mean an empty file and not a missing one.
 */
function change(path: string, expected: string | null, data: string | null): CheckedChange {
  const [before, after] = [expected, data].map((text) => (text === null ? null : bytesOf(text)));
  return { path, expected: before!, data: after! };
}

/**
 * Forty steps are above the sixteen from which a volume flush is tried, and below the smallest
 * share of 64, so one thread gets them all.
 */
const replacements = names.map((name) => change(`parts/${name}`, `old ${name}`, `new ${name}`));

function apply(changes: readonly CheckedChange[], assertCurrent: ClaimWriter['assertCurrent']) {
  return changeNodeFilesCheckedWithAuthority(files, changes, { assertCurrent });
}

/**
 * An error's code goes before the outcome; applied and skipped receipts carry no error and show
 * their outcome.
 */
function outcomesOf(receipts: readonly EntryReceipt[]): string[] {
  return receipts.map(({ outcome, error }) => (error as { code?: string })?.code ?? outcome);
}

const modeOf = async (path: string) => (await lstat(join(folder, path))).mode & 0o777;

test('replaces, creates and removes files, and leaves nothing else behind', async () => {
  await chmod(join(folder, 'parts/part-0'), 0o750);
  await chmod(join(folder, 'parts/part-1'), 0o755);
  const receipts = await apply(
    [
      ...replacements.slice(0, 1),
      { ...replacements[1]!, mode: '100644' },
      { ...replacements[2]!, mode: '100755' },
      ...replacements.slice(3, 39),
      change('parts/part-39', 'old part-39', null),
      change('new/deep/file', null, 'created'),
      { ...change('tool', null, 'run'), mode: '100755' },
    ],
    () => undefined,
  );
  expect(new Set(outcomesOf(receipts))).toEqual(new Set(['applied']));
  // The set above would hide a missing receipt, so they are counted too: 39 replaced, one removed
  // and two created make 42.
  expect(receipts).toHaveLength(42);
  for (const name of names.slice(0, 39)) {
    expect(await textOf(folder, 'parts', name)).toBe(`new ${name}`);
  }
  expect((await readdir(join(folder, 'parts'))).toSorted()).toEqual(names.slice(0, 39).toSorted());
  expect(await readdir(join(folder, 'new/deep'))).toEqual(['file']);
  expect((await readdir(folder)).toSorted()).toEqual(['new', 'parts', 'tool']);
  const modes = ['parts/part-0', 'parts/part-1', 'parts/part-2', 'tool'].map(modeOf);
  // Without a mode, part-0 keeps its 0o750. For part-1, 0o755 & 0o666 gives 0o644. The mode
  // "100755" gives 0o755 whether the file is old or new.
  expect(await Promise.all(modes)).toEqual([0o750, 0o644, 0o755, 0o755]);
});

test('removes files on Windows, where names are synced by their files', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  // Two steps are too few for a volume flush, so names are synced target by target, also that of
  // the removed file.
  const receipts = await apply(
    [replacements[0]!, change('parts/part-1', 'old part-1', null)],
    () => undefined,
  );
  expect(outcomesOf(receipts)).toEqual(['applied', 'applied']);
});

// Each row holds a name, the edit, the code expected for part-7 and the text found there
// afterwards, which is absent when the file is gone.
test.each<[string, (path: string) => Promise<void>, string, string?]>([
  ['a save', (path) => writeFile(path, 'mine'), 'ESTALE', 'mine'],
  [
    'a save that replaces the file',
    async (path) => {
      await writeFile(`${path}.new`, 'mine');
      await rename(`${path}.new`, path);
    },
    'ESTALE',
    'mine',
  ],
  ['a removal', (path) => rm(path), 'ESTALE'],
  [
    'a link',
    async (path) => {
      await rm(path);
      // The link leads to exactly the expected bytes, so comparing contents alone would let it
      // pass.
      await writeFile(join(folder, 'mine'), 'old part-7');
      await symlink('../mine', path);
    },
    'ELOOP',
    'old part-7',
  ],
])('%s in the last moment is kept, and told', async (_what, edit, code, kept) => {
  const edited = join(folder, 'parts/part-7');
  const receipts = await apply(replacements, () => edit(edited));
  // Files after part-7 are applied despite its failure: the thread had placed them before the
  // receipts were made, and only changes not done by then are skipped.
  expect(outcomesOf(receipts)).toEqual(names.map((name) => (name === 'part-7' ? code : 'applied')));
  expect(await textOf(edited).catch(() => undefined)).toBe(kept);
  expect((await readdir(join(folder, 'parts'))).filter((name) => name.startsWith('.'))).toEqual([]);
});

test('a file that appears in the last moment is kept where none was expected', async () => {
  const created = names.map((name) => change(`new/${name}`, null, 'new'));
  // The folder `new` exists by now, because getting ready creates the parents of files that are
  // expected to be missing.
  const receipts = await apply(created, () => writeFile(join(folder, 'new/part-3'), 'mine'));
  expect(outcomesOf(receipts)[3]).toBe('EEXIST');
  expect(await textOf(folder, 'new/part-3')).toBe('mine');
  // Forty entries are the 39 created files and the one that was kept, with no draft among them.
  expect(await readdir(join(folder, 'new'))).toHaveLength(40);
});

test('writes nothing through a folder that a link has taken the place of', async () => {
  const outside = await temporaryFolder();
  // The same names and contents as expected, so only the check of where the path leads can keep
  // these files from being replaced.
  await fill(outside, Object.fromEntries(names.map((name) => [name, `old ${name}`])));
  const receipts = await apply(replacements, async () => {
    // The held folder moves along with its new name, so the path no longer leads to it and its
    // drafts are discarded.
    await rename(join(folder, 'parts'), join(folder, 'moved'));
    await symlink(outside, join(folder, 'parts'));
  });
  expect(outcomesOf(receipts)).not.toContain('applied');
  expect(await textOf(folder, 'moved/part-0')).toBe('old part-0');
  for (const name of names) expect(await textOf(outside, name)).toBe(`old ${name}`);
  expect(await readdir(outside)).toHaveLength(40);
});

test('changes nothing once the claim is lost', async () => {
  const lost = () => Promise.reject(new Error('The claim is lost.'));
  await expect(apply(replacements, lost)).rejects.toThrow('The claim is lost.');
  // The drafts are discarded before the error reaches the caller, so the listing can be checked at
  // once.
  expect((await readdir(join(folder, 'parts'))).toSorted()).toEqual(names.toSorted());
  expect(await textOf(folder, 'parts/part-5')).toBe('old part-5');
});
