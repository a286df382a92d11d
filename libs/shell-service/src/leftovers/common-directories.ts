// A file "commondir" has Git follow the settings of another folder, and so run the programs that these name. The sandbox
// can't keep a terminal from writing one: an empty file in its place would keep Git from working.

import { constants } from 'node:fs';
import { lstat, open, readlink, unlink } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { codeOf, isNotFoundError } from '@zorlen/core';
import { openAndList } from '@zorlen/filesystem';
import { realPathOf } from '@zorlen/filesystem/location';
import { takeOutOfUse } from './take-out-of-use.ts';

export interface CommonDirectories {
  readonly repositories: readonly string[];
  /** What led Git elsewhere already. A person may have set up a repository so. */
  readonly misleading: Misleading;
}

/** What it says or leads to, by the paths of what would have to go. */
type Misleading = Readonly<Record<string, string>>;

/** Remembers where some repositories and their other checkouts find their settings, which Git itself never changes. */
export async function rememberCommonDirectories(
  paths: readonly string[],
): Promise<CommonDirectories> {
  const repositories = paths.map(realPathOf);
  const found = await Promise.all(repositories.map(misleadingIn));
  return { repositories, misleading: Object.assign({}, ...found) };
}

/** Removes what leads Git elsewhere since then, also in checkouts that are younger. */
export async function removeForeignDirectories(known: CommonDirectories): Promise<void> {
  for (const repository of known.repositories) {
    for (const [path, text] of Object.entries(await misleadingIn(repository))) {
      if (text === known.misleading[path]) continue;
      await unlink(path).catch(() => takeOutOfUse(path));
    }
  }
}

async function misleadingIn(repository: string): Promise<Misleading> {
  const found: Record<string, string> = {};
  const own = join(repository, 'commondir');
  const text = await textAt(own);
  if (text !== '') found[own] = text;

  const checkouts = join(repository, 'worktrees');
  const target = await targetOf(checkouts);
  if (target !== undefined) return { ...found, [checkouts]: target };
  for (const { name } of (await openAndList(checkouts)) ?? []) {
    Object.assign(found, await misleadingAt(join(checkouts, name), repository));
  }
  return found;
}

/** Looks at what a repository keeps of another checkout. */
async function misleadingAt(folder: string, repository: string): Promise<Misleading> {
  const target = await targetOf(folder);
  if (target !== undefined) return { [folder]: target };
  await openAndList(folder); // a program may have closed it
  const path = join(folder, 'commondir');
  const text = await textAt(path);
  if (text !== '' && (await leadsTo(repository, folder, text))) return {};
  // Git follows no empty file, such as another Git is about to write. Without one, it may take the folder for a repository.
  const hasObjects = await lstat(join(folder, 'objects')).catch(() => undefined);
  return { ...(text !== '' && { [path]: text }), ...(hasObjects && { [folder]: 'objects' }) };
}

/**
 * Whether Git finds the repository by the text of a checkout: Git itself writes "../..", and other programs a whole path.
 * Links don't count, since they may lead elsewhere in a moment, or for another program.
 */
async function leadsTo(repository: string, folder: string, text: string): Promise<boolean> {
  const named = text.replace(/[\r\n]+$/, '');
  let place = isAbsolute(named) ? '/' : folder;
  for (const name of named.split('/')) {
    place = join(place, name);
    const stats = await lstat(place).catch(() => undefined);
    if (!stats?.isDirectory()) return false;
  }
  return place === repository;
}

function targetOf(link: string): Promise<string | undefined> {
  return readlink(link).catch(() => undefined);
}

const longestText = 4096; // bytes, as of any path
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }); // Git reads bytes, and names may differ in them

async function textAt(path: string): Promise<string> {
  try {
    // Whatever a program puts there, this ends at once.
    await using file = await open(
      path,
      constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK,
    );
    const { buffer, bytesRead } = await file.read(Buffer.alloc(longestText));
    if (bytesRead === longestText) return 'too long';
    return utf8.decode(buffer.subarray(0, bytesRead));
  } catch (error) {
    const code = codeOf(error);
    const isUnknown = isNotFoundError(error) || code === 'EMFILE' || code === 'ENFILE';
    return isUnknown ? '' : String(code);
  }
}
