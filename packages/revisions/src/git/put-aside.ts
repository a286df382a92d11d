// Drives that keep a backup alike on several computers lay files of their own among its refs, and Git refuses every push while
// they are there. They go to a folder beside the refs.

import { chmod, lstat, mkdir, readdir, rename } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { existsAt } from './files.ts';
import { gitFolderAt, isFolderItself } from './folder-remotes.ts';
import { idIn } from './known-refs.ts';

/** The heads of branches are called by their ids here. Copied to "refs/heads/found", one is a branch again. */
const folderName = 'put-aside';

/** Does nothing for hosts, and for who may only read there. */
export async function putStrayFilesAside(url: string): Promise<void> {
  const gitFolder = await gitFolderAt(url);
  if (gitFolder === undefined) return;
  const refs = join(gitFolder, 'refs');
  const aside = join(gitFolder, folderName);
  for (const path of await filesBelow(refs)) {
    if (!strayPath.test(relative(refs, path))) continue;
    const head = await idIn(path);
    await makeFolderLike(refs, aside).catch(() => undefined); // mostly, it is there
    if (!(await isFolderItself(aside))) return;
    await rename(path, join(aside, head ?? basename(path))).catch(() => undefined);
  }
}

/** Whoever may write to the one may write to the other, also where several accounts share the backup. */
async function makeFolderLike(folder: string, path: string): Promise<void> {
  await mkdir(path);
  await chmod(path, (await lstat(folder)).mode);
}

/** Whether a drive had this head and another one for a branch, and the other one stayed. */
export async function isPutAside(url: string, revisionId: string): Promise<boolean> {
  await putStrayFilesAside(url); // the drive may have been at it while the backup was asked
  const gitFolder = await gitFolderAt(url);
  return gitFolder !== undefined && existsAt(join(gitFolder, folderName, revisionId));
}

/**
 * Names with a blank, such as "main (conflicted copy)", which Git takes for no branch; the notes of Windows; and what Syncthing
 * calls the second of two files. Other names may be branches of the person's own, such as "main-DESKTOP".
 */
const strayPath =
  /[\0-\x20\x7f]|(?:^|[/\\])desktop\.ini$|\.sync-conflict-\d{8}-\d{6}-[A-Z\d]{7}(?=\.|$)/i;

async function filesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = entries.map((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return filesBelow(path);
    return entry.isFile() ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}
