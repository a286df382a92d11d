// A file "commondir" has Git follow the settings of another folder, and so run the programs that these name. The sandbox
// can't keep a terminal from writing one: an empty file in its place would keep Git from working.

import { constants } from 'node:fs';
import { open, readdir, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codeOf, isNotFoundError } from '@zorlen/core';
import { openAndList } from '@zorlen/filesystem';
import { takeOutOfUse } from './take-out-of-use.ts';

/** What such files say by their paths, and nothing where there is none. */
export type CommonDirectories = Readonly<Record<string, string>>;

/** Remembers where repositories and their other checkouts find their settings, which Git itself never changes. */
export async function rememberCommonDirectories(
  repositories: readonly string[],
): Promise<CommonDirectories> {
  const textIn = async (folder: string, otherwise: string) => {
    const path = join(folder, 'commondir');
    return [path, (await textAt(path)) || otherwise] as const;
  };
  const checkouts = await Promise.all(repositories.map(checkoutsOf));
  const texts = await Promise.all([
    ...repositories.map((folder) => textIn(folder, '')),
    // Where it is missing, Git is just making the checkout.
    ...checkouts.flat().map((folder) => textIn(folder, textOfCheckouts)),
  ]);
  return Object.fromEntries(texts);
}

const textOfCheckouts = '../..\n'; // the repository that has the checkout

async function checkoutsOf(repository: string): Promise<string[]> {
  const folder = join(repository, 'worktrees');
  const names = await readdir(folder).catch(() => []);
  return names.map((name) => join(folder, name));
}

/** Removes the files that say something else by now. Without its own, Git takes a checkout for none. */
export async function removeForeignDirectories(known: CommonDirectories): Promise<void> {
  for (const [path, text] of Object.entries(known)) {
    const harmless = ['', text]; // Git follows no empty one, such as another Git is about to write
    if (harmless.includes(await textAt(path))) continue;
    await openAndList(dirname(path)); // a program may have closed it
    if (!harmless.includes(await textAt(path))) await unlink(path).catch(() => takeOutOfUse(path));
  }
}

const longestText = 4096; // bytes, as of any path

async function textAt(path: string): Promise<string> {
  try {
    // Whatever a program puts there, this ends at once.
    await using file = await open(
      path,
      constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK,
    );
    const { buffer, bytesRead } = await file.read(Buffer.alloc(longestText));
    return buffer.toString('utf8', 0, bytesRead);
  } catch (error) {
    return isNotFoundError(error) ? '' : String(codeOf(error));
  }
}
