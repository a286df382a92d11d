// Folders whose files decide what other programs run. Whoever writes there gets out of the sandbox.

import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapInLanes } from '@zorlen/core';
import { openFolder, qivPathPolicy } from '@zorlen/filesystem';

export const controlDirectoryNames = ['.git'] as const;

/** What a granted folder may hold of another project: its repository, and the person's approvals. */
export const projectControlPaths = ['.git', '.qiv/chats'] as const;

/** Programs obey no settings that lie within these folders. Many packages come with some. */
const foldersOfPackages: ReadonlySet<string> = new Set(['node_modules', '.venv', '__pycache__']);
const scanLimit = 500_000; // entries; listing them takes some seconds
const scanLanes = 16;

export interface ControlPaths {
  /** Entries called ".git", and folders that are repositories by what else they hold. */
  readonly repositories: readonly string[];
  /** What other programs than Git obey. */
  readonly obeyed: readonly string[];
}

export interface SearchOptions {
  /** Opens folders that can't be listed and were changed since then, in milliseconds: something may be hidden there. */
  readonly openChangedSince?: number;
}

/** What decides below a folder what other programs run. Where there is too much, the deepest folders are left out. */
export async function nestedControlPaths(
  root: string,
  { openChangedSince = Infinity }: SearchOptions = {},
): Promise<ControlPaths> {
  const repositories: string[] = [];
  const obeyed: string[] = [];
  let seen = 0;
  let level = [{ folder: root, isOfPackages: false }];
  while (level.length > 0 && seen < scanLimit) {
    const listings = await mapInLanes(level, scanLanes, async ({ folder, isOfPackages }) => {
      return { folder, isOfPackages, entries: await list(folder, openChangedSince) };
    });
    level = [];
    for (const { folder, isOfPackages, entries } of listings) {
      seen += entries.length;
      if (folder !== root && isRepositoryWith(entries)) repositories.push(folder);
      for (const entry of entries) {
        const { name } = entry;
        const isHidden = name.startsWith('.'); // as all that is looked for; the others are many
        if (!isHidden && !entry.isDirectory()) continue;
        const path = join(folder, name);
        const { class: kind, consequence } = isHidden ? qivPathPolicy.classify(name) : {};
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
  return { repositories, obeyed };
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

function isRepositoryWith(entries: readonly Dirent[]): boolean {
  const has = (wanted: string) => entries.some(({ name }) => name.toLowerCase() === wanted);
  return has('head') && (has('commondir') || (has('objects') && has('refs')));
}

/** Other spellings that some disks take for the same letters. */
const foldings: readonly (readonly [ascii: string, other: string])[] = [
  ['ss', 'ß'],
  ['ff', 'ﬀ'],
  ['fi', 'ﬁ'],
  ['fl', 'ﬂ'],
  ['st', 'ﬆ'],
  ['k', '\u212A'], // the sign of the unit kelvin
  ['s', 'ſ'],
];

/** Patterns that together match a file name in all spellings that a disk may take for it. */
export function caselessGlobs(name: string): string[] {
  let patterns = [''];
  for (let at = 0; at < name.length;) {
    const rest = name.slice(at);
    const folding = foldings.find(([ascii]) => rest.toLowerCase().startsWith(ascii));
    const run = rest.slice(0, folding ? folding[0].length : 1);
    const options = [Array.from(run, anyCase).join(''), ...(folding ? [folding[1]] : [])];
    patterns = patterns.flatMap((pattern) => options.map((option) => pattern + option));
    at += run.length;
  }
  return patterns;
}

function anyCase(character: string): string {
  const [upper, lower] = [character.toUpperCase(), character.toLowerCase()];
  return upper === lower ? character : `[${upper}${lower}]`;
}
