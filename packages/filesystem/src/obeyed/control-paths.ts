// What decides in a folder what other programs run: repositories, and the settings that programs look for by name.

import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapInLanes } from '@zorlen/core';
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
}

export interface SearchOptions {
  /** Opens folders that can't be listed and were changed since then, in milliseconds: something may be hidden there. */
  readonly openChangedSince?: number;
}

/** What decides below a folder what other programs run, however much there is. */
export async function nestedControlPaths(
  root: string,
  { openChangedSince = Infinity }: SearchOptions = {},
): Promise<ControlPaths> {
  const repositories: string[] = [];
  const hooks: string[] = [];
  const obeyed: string[] = [];
  let level = [{ folder: root, isOfPackages: false }];
  while (level.length > 0) {
    const listings = await mapInLanes(level, scanLanes, async ({ folder, isOfPackages }) => {
      return { folder, isOfPackages, entries: await list(folder, openChangedSince) };
    });
    level = [];
    for (const { folder, isOfPackages, entries } of listings) {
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
  return { repositories, hooks, obeyed };
}

async function list(folder: string, openChangedSince: number): Promise<Dirent[]> {
  const entries = () => readdir(folder, { withFileTypes: true });
  return entries().catch(async () => {
    const stats = await lstat(folder).catch(() => undefined);
    if (!stats || stats.ctimeMs < openChangedSince) return [];
    await openFolder(folder).catch(() => undefined);
    return entries().catch(() => []);
  });
}

/** Whether Git takes the folder itself for a repository, whatever it is called. */
export async function isRepository(folder: string): Promise<boolean> {
  return isRepositoryWith(await list(folder, Infinity));
}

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
