/*
 * Checks that a `commondir` file which leads a checkout to another repository is removed, and that
 * one which was there before is not. `setUp` has the state of the repository remembered first and
 * hands out `look`, which cleans up on the strength of that memory. The tests change files, links
 * or whole folders in between and see what a look leaves.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { rememberCommonDirectories, removeForeignDirectories } from './common-directories.ts';

/** A repository with a checkout, another that came after a terminal had begun, and a folder with other settings. */
async function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-common-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [repository, other] = [join(folder, 'p/.git'), join(folder, 'other')];
  const [old, young] = [join(repository, 'worktrees/old'), join(repository, 'worktrees/young')];
  for (const path of [old, join(other, 'worktrees/old')]) {
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, 'commondir'), '../..\n');
  }
  const known = await rememberCommonDirectories([repository]);
  // Made only after the state was remembered, so `young` is a checkout that came later.
  mkdirSync(young);
  return { repository, other, old, young, look: () => removeForeignDirectories(known) };
}

test('a checkout finds its own repository however that is written, and no other', async () => {
  const { repository, other, old, young, look } = await setUp();
  symlinkSync(repository, join(young, 'link'));
  const isLeft = async (folder: string, text: string | Uint8Array) => {
    const path = join(folder, 'commondir');
    // Only this file may go: the next round writes into the same folder and would fail without it.
    writeFileSync(path, text);
    await look();
    return existsSync(path);
  };
  for (const checkout of [old, young]) {
    for (const text of ['', '../..\n', '../../', `${repository}/\n`, `${old}/../..`]) {
      expect([text, await isLeft(checkout, text)]).toEqual([text, true]);
    }
    // Over 6,000 characters that lead from p/.git/worktrees/old to p/.git, stay there for 3,000
    // steps, then climb two folders and enter `other`.
    const long = `../..${'/.'.repeat(3000)}/../../other`;
    // The blank after `../..` belongs to the name, and the link is refused although it ends at the
    // right repository.
    for (const text of [other, '../../../../other\n', '../.. ', join(young, 'link'), long]) {
      expect([text, await isLeft(checkout, text)]).toEqual([text, false]);
    }
  }
  // The repository had no such file when it was remembered, and from p/.git this text leads out of
  // it.
  expect(await isLeft(repository, '../..\n')).toBe(false);
});

test('a checkout is led astray neither by links nor by a repository in its place', async () => {
  const { repository, other, old, young, look } = await setUp();
  for (const name of ['HEAD', 'config']) writeFileSync(join(young, name), '');
  mkdirSync(join(young, 'objects'));
  renameSync(old, `${old}2`);
  symlinkSync(join(other, 'worktrees/old'), old);
  await look();
  // `existsSync` follows links and the target still exists, so an absent `old` means that the link
  // itself is gone.
  expect([old, join(young, 'HEAD')].filter(existsSync)).toEqual([]);
  const checkouts = join(repository, 'worktrees');
  renameSync(checkouts, `${checkouts}2`);
  symlinkSync(join(other, 'worktrees'), checkouts);
  await look();
  expect(existsSync(checkouts)).toBe(false);
  expect(existsSync(join(other, 'worktrees/old/commondir'))).toBe(true); // it may be anybody's
});

test('what a person had set up before stays', async () => {
  const { repository, other, old } = await setUp();
  const path = join(repository, 'commondir');
  writeFileSync(path, other);
  writeFileSync(join(old, 'commondir'), other);
  // Remembered anew, because the memory that `setUp` took is from before these two files were
  // written.
  await removeForeignDirectories(await rememberCommonDirectories([repository]));
  expect([path, join(old, 'commondir')].filter(existsSync)).toHaveLength(2);
});
