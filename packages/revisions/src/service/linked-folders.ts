import { constants, copyFile, link, mkdir, readdir, readlink, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError, mapInLanes } from '@zorlen/core';

const linkingLanes = 32;

/**
 * No revision has the installed packages and the files of submodules, but models need them, and those of today are the
 * nearest. A link to their folder would lead out of the one that models may read, so each file gets a second name, or a copy
 * where somebody may write into it.
 */
export async function linkFolder(
  project: string,
  folder: string,
  path: string,
  isShared: boolean,
): Promise<void> {
  await linkFiles(join(project, path), join(folder, path), isShared);
}

async function linkFiles(source: string, target: string, isShared: boolean): Promise<void> {
  const copy = (from: string, to: string) => copyFile(from, to, constants.COPYFILE_FICLONE);
  const entries = await readdir(source, { withFileTypes: true }).catch((error: unknown) => {
    if (isNotFoundError(error)) return undefined;
    throw error;
  });
  if (!entries) return;
  await mkdir(target, { recursive: true });
  const folders: string[] = [];
  await mapInLanes(entries, linkingLanes, async (entry) => {
    if (entry.name === '.git') return; // of a submodule: it names its repository from where it lies
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    if (entry.isDirectory()) folders.push(entry.name);
    else if (entry.isSymbolicLink()) await symlink(await readlink(from), to);
    else if (!entry.isFile()) return;
    else if (isShared) await link(from, to).catch(() => copy(from, to)); // on another disk
    else await copy(from, to);
  });
  for (const name of folders) await linkFiles(join(source, name), join(target, name), isShared);
}
