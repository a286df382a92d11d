/*
 * Answers what an entry is, whether it exists and which mode it has, and changes the mode. Paths
 * go through `RootFolder`, whose `read` lends an entry to a callback; stats taken there are given
 * out only after `confirm` has passed. Failures of resolution reach the caller as errors, except
 * in `entryExists`, which turns some of them into false.
 */
import type { Stats } from 'node:fs';
import { chmod, lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { assertRootedPath, codeOf, fileNameOf, parentPathOf } from '@zorlen/core';
import type { FileMode, FileStat } from '@zorlen/types';
import { refusal } from '../../errors.ts';
import type { RootFolder } from '../root-folder.ts';
import { onBehalfOf } from '../system-errors.ts';
import { modeOf, statRow } from './stat-rows.ts';

/** Links are followed as far as resolution allows. */
export async function statEntry(root: RootFolder, path: string): Promise<FileStat> {
  return statRow(await statsOf(root, path));
}

/** Tells about a link itself, if it is one that resolution would follow. */
export async function lstatEntry(root: RootFolder, path: string): Promise<FileStat> {
  const rooted = assertRootedPath(path);
  // The root has no parent inside itself through which it could be looked at.
  if (rooted === '') return statEntry(root, path);
  // Only the failure matters here: a link that resolution refuses throws before anything is told
  // about it.
  await root.resolve(path);
  return root.read(parentPathOf(rooted), async (folder) => {
    const entry = join(folder.reach, fileNameOf(rooted));
    const stats = await onBehalfOf(path, () => lstat(entry)); // the folder itself is there
    // Comes after `lstat`, so that stats taken through a folder that was replaced meanwhile are
    // not given out.
    await folder.confirm();
    return statRow(stats);
  });
}

export async function entryExists(root: RootFolder, path: string): Promise<boolean> {
  try {
    await statsOf(root, path);
    return true;
  } catch (error) {
    // Other failures are passed on, since they don't show that the entry is absent.
    if (isUnreachable(error)) return false;
    throw error;
  }
}

export async function readFileMode(root: RootFolder, path: string): Promise<FileMode> {
  const stats = await statsOf(root, path);
  if (!stats.isFile()) throw refusal('EINVAL', 'not a regular file', path);
  return modeOf(stats);
}

export async function writeFileMode(root: RootFolder, path: string, mode: FileMode): Promise<void> {
  await root.read(path, async (entry) => {
    // `read` admits the entry for reading only. A change is admitted for its real path as well,
    // which may have fewer rights than the spelling.
    root.admit(path, entry.realPath, 'mutate');
    if (!entry.stats.isFile()) throw refusal('EINVAL', 'not a regular file', path);
    await chmod(entry.reach, permissionsOf(mode));
  });
}

/**
 * `modeOf` reads either number back as the same mode, as it only asks for an execute bit.
 */
export function permissionsOf(mode: FileMode): number {
  return mode === '100755' ? 0o755 : 0o644;
}

/** Whether a failure says that resolution reaches nothing: a link leads nowhere, out of the root or in circles. */
export function isUnreachable(error: unknown): boolean {
  const codes = ['ENOENT', 'ENOTDIR', 'ELOOP', 'EACCES', 'EPERM', 'ENAMETOOLONG'];
  return codes.includes(codeOf(error) ?? '');
}

function statsOf(root: RootFolder, path: string): Promise<Stats> {
  return root.read(path, async (entry) => {
    await entry.confirm();
    return entry.stats;
  });
}
