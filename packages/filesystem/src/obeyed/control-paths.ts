// What decides in a folder what other programs run: repositories, and the settings that programs look for by name.

import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isNotFoundError, mapInLanes } from '@zorlen/core';
import { openFolder } from '../disk/changed-folders.ts';
import { isLookingHook, qivPathPolicy } from '../policy.ts';

/** Programs obey no settings that lie within these folders. Many packages come with some. */
const foldersOfPackages: ReadonlySet<string> = new Set(['node_modules', '.venv', '__pycache__']);
const scanLanes = 16;

export interface ControlPaths {
  /** Entries called ".git", and folders that are repositories by what else they hold. */
  readonly repositories: readonly string[];
  /** Hooks that Git runs when somebody merely looks, if a repository has its hooks in that folder. */
  readonly hooks: readonly string[];
  /** What other programs than Git obey. */
  readonly obeyed: readonly string[];
  /** Folders of other users that may hold any of this: they can be entered, but not listed. */
  readonly unlisted: readonly string[];
}

export interface SearchOptions {
  /** A program still works there: what nobody can enter stays as it is, and runs nothing meanwhile. */
  readonly isInUse?: boolean;
}

/**
 * What decides below a folder what other programs run, however much there is. Programs find it by its path also where a
 * folder can't be listed, so such folders are opened to their owner.
 */
export async function nestedControlPaths(
  root: string,
  options: SearchOptions = {},
): Promise<ControlPaths> {
  const repositories: string[] = [];
  const hooks: string[] = [];
  const obeyed: string[] = [];
  const unlisted: string[] = [];
  let level = [{ folder: root, isOfPackages: false }];
  while (level.length > 0) {
    const listings = await mapInLanes(level, scanLanes, async ({ folder, isOfPackages }) => {
      return { folder, isOfPackages, entries: await openAndList(folder, options) };
    });
    level = [];
    for (const { folder, isOfPackages, entries } of listings) {
      if (!entries) {
        unlisted.push(folder);
        continue;
      }
      if (folder !== root && isRepositoryWith(entries)) repositories.push(folder);
      for (const entry of entries) {
        const { name } = entry;
        // As all that is looked for below the top; the others are many.
        const isLookedFor = name.startsWith('.') || folder === root;
        const isHook = !entry.isDirectory() && isLookingHook(name);
        if (!isLookedFor && !isHook && !entry.isDirectory()) continue;
        const path = join(folder, name);
        if (isHook) hooks.push(path);
        const { class: kind, consequence } = isLookedFor ? qivPathPolicy.classify(name) : {};
        if (kind === 'repository') {
          repositories.push(path);
          continue;
        }
        if (consequence !== undefined && !isOfPackages) obeyed.push(path);
        if (!entry.isDirectory()) continue;
        level.push({ folder: path, isOfPackages: isOfPackages || foldersOfPackages.has(name) });
      }
    }
  }
  return { repositories, hooks, obeyed, unlisted };
}

/** The entries of a folder, which is opened to its owner. Nothing where programs may find by name what can't be listed. */
export async function openAndList(
  folder: string,
  { isInUse = false }: SearchOptions = {},
): Promise<readonly Dirent[] | undefined> {
  // By the dot, this fails also for a folder that can be listed and not entered: all below it would seem to be missing.
  const list = () => readdir(`${folder}/.`, { withFileTypes: true });
  try {
    return await list();
  } catch (error) {
    if (isNotFoundError(error)) return []; // it has just been removed
    const entered = await lstat(`${folder}/.`).catch(() => undefined);
    if (isInUse && !entered) return [];
    await openFolder(folder).catch(() => undefined);
    // What the system keeps closed to its very owner, such as mail on a Mac, is closed to all their programs.
    const isForeign = entered && entered.uid !== (process.geteuid?.() ?? entered.uid);
    return list().catch(() => (isForeign ? undefined : []));
  }
}

/** Whether Git takes the folder itself for a repository, whatever it is called. */
export async function isRepository(folder: string): Promise<boolean> {
  const looked = repositoryNames.map(async (name) => {
    const stats = await lstat(join(folder, name)).catch(() => undefined); // it need not be listed for this
    return stats ? { name } : [];
  });
  return isRepositoryWith((await Promise.all(looked)).flat());
}

const repositoryNames = ['HEAD', 'commondir', 'objects', 'refs'];

/** The same for a folder that has these entries, or would have them. */
export function isRepositoryWith(entries: readonly { readonly name: string }[]): boolean {
  const has = (wanted: string) => entries.some(({ name }) => name.toLowerCase() === wanted);
  return has('head') && (has('commondir') || (has('objects') && has('refs')));
}

/** The repository to which Git takes a folder to belong: its own or the nearest one above, as far as these folders go. */
export async function repositoryAround(foldersUp: readonly string[]): Promise<string | undefined> {
  for (const folder of foldersUp) {
    const entry = join(folder, '.git');
    const stats = await lstat(entry).catch(() => undefined);
    if (stats?.isFile() || (stats && (await isRepository(entry)))) return entry;
    if (await isRepository(folder)) return folder;
  }
  return undefined;
}
