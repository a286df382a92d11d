import type { Dirent } from 'node:fs';
import { lstat, opendir, readdir, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { assertRootedPath, joinRootedPath, mapInLanes } from '@zorlen/core';
import type { DirectoryEntry, FolderNames, NamedFileStat, OwnEntries } from '@zorlen/types';
import { ifAny, refusal } from '../../errors.ts';
import { descriptorsAreReachable } from '../descriptors.ts';
import type { HeldEntry, RootFolder } from '../root-folder.ts';
import { isTemporarySibling } from '../writes/siblings.ts';
import { readers } from './reader-threads.ts';
import { isNotUtf8, modeOf, ownEntryOf, statRow } from './stat-rows.ts';
import { isUnreachable, statEntry } from './stat.ts';

/** Children examined at once: enough to keep the disk busy, few enough to leave others their turn. */
const LISTING_LANES = 16;

export function listNames(root: RootFolder, path: string): Promise<string[]> {
  return listAdmitted(root, path, async (child, childPath) => {
    if (child.isSymbolicLink()) await root.resolve(childPath);
    return child.name;
  });
}

export function listEntries(root: RootFolder, path: string): Promise<DirectoryEntry[]> {
  return listAdmitted(root, path, async (child, childPath) => {
    const { name } = child;
    if (child.isDirectory()) return { name, kind: 'dir' };
    if (child.isFile()) return { name, kind: 'file' };
    return { name, kind: (await statEntry(root, childPath)).type };
  });
}

export function listWithStats(root: RootFolder, path: string): Promise<NamedFileStat[]> {
  return listAdmitted(root, path, async (child, childPath, folder) => {
    const stats = await lstat(join(folder.reach, child.name));
    const { name } = child;
    if (stats.isSymbolicLink())
      return { name, ...(await statEntry(root, childPath)), isLink: true };
    const { ctimeMs } = stats;
    return {
      name,
      ...statRow(stats),
      ctimeMs,
      ...(stats.isFile() && { mode: modeOf(stats) }),
    };
  });
}

/** A folder with more entries is left to a thread, which takes a fraction of the work. */
const MANY_ENTRIES = 100;

export function listAsIs(root: RootFolder, path: string): Promise<OwnEntries> {
  return root.read(path, async (folder) => {
    const names = await readdir(folder.reach);
    const listed = names.length > MANY_ENTRIES && (await listManyAsIs(root, [path])).get(path);
    if (listed) return listed;
    const unnameable: string[] = [];
    const rows = await mapInLanes(names, LISTING_LANES, async (name) => {
      if (isTemporarySibling(name)) return undefined;
      const entry = join(folder.reach, name);
      const stats = await ifAny(lstat(entry));
      if (stats ? !isSpellable(name) : isNotUtf8(name)) unnameable.push(name);
      if (!stats || !isSpellable(name)) return undefined;
      if (stats.isSymbolicLink()) {
        const linkTarget = await ifAny(readlink(entry, 'buffer'));
        return linkTarget && ownEntryOf(name, stats, { linkTarget });
      }
      if (stats.isDirectory()) return ownEntryOf(name, stats);
      return stats.isFile() ? ownEntryOf(name, stats, { mode: modeOf(stats) }) : undefined;
    });
    await folder.confirm();
    return {
      entries: rows.filter((row) => row !== undefined),
      unnameable: unnameable.toSorted(),
      isRepository: names.includes('.git'),
    };
  });
}

/** Lists folders in one go, and leaves out those in which an entry needs a closer look. */
export async function listManyAsIs(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, OwnEntries>> {
  const found = await askOfFolders(root, paths, (folders) => readers.ask('listAsIs', folders));
  return new Map(
    found.flatMap(([path, { entries, ...facts }]) => {
      const own = entries.filter(({ name }) => !isTemporarySibling(name));
      const isPlain = own.every(({ name }) => isSpellable(name));
      return isPlain ? [[path, { ...facts, entries: own }]] : [];
    }),
  );
}

/** Tells by their digests which folders are worth listing again. */
export async function digestFolders(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, string>> {
  return new Map(
    await askOfFolders(root, paths, (folders) => readers.ask('digestFolders', folders)),
  );
}

/** Lists the names in folders in one go, and leaves out the same ones. */
export async function listFoldersInside(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, FolderNames>> {
  const found = await askOfFolders(root, paths, (folders) => readers.ask('list', folders));
  return new Map(
    found.flatMap(([path, { folders, files }]) => {
      if (folders.some(isNotUtf8) || files.some(isNotUtf8)) return [];
      return [[path, { folders: folders.filter(isListed), files: files.filter(isListed) }]];
    }),
  );
}

async function askOfFolders<Answer>(
  root: RootFolder,
  paths: readonly string[],
  ask: (folders: readonly string[]) => Promise<(Answer | undefined)[] | undefined>,
): Promise<(readonly [path: string, answer: Answer])[]> {
  if (!descriptorsAreReachable) return []; // only a held folder tells where it lies
  const answers = await ask(paths.map((path) => join(root.realBase, assertRootedPath(path))));
  return paths.flatMap((path, index) => {
    const answer = answers?.[index];
    return answer ? [[path, answer] as const] : [];
  });
}

export interface ListingAllowance {
  readonly maximumEntries: number;
  /** The bytes of all names together, in UTF-8. */
  readonly maximumBytes: number;
}

/** Lists a folder as it is: temporary siblings too, and links as files. */
export function listBounded(
  root: RootFolder,
  path: string,
  { maximumEntries, maximumBytes }: ListingAllowance,
): Promise<DirectoryEntry[]> {
  return root.read(path, async (folder) => {
    const rows: DirectoryEntry[] = [];
    let remainingBytes = maximumBytes;
    for await (const child of await opendir(folder.reach)) {
      if (rows.length === maximumEntries) {
        throw refusal('EOVERFLOW', 'directory exceeds entry allowance', path);
      }
      remainingBytes -= Buffer.byteLength(child.name);
      if (remainingBytes < 0) {
        throw refusal('EFBIG', 'directory names exceed byte allowance', path);
      }
      rows.push({ name: child.name, kind: child.isDirectory() ? 'dir' : 'file' });
    }
    await folder.confirm();
    return rows;
  });
}

/** Makes a row of each child that resolution would reach, in the folder's own order. */
function listAdmitted<Row>(
  root: RootFolder,
  path: string,
  rowOf: (child: Dirent, childPath: string, folder: HeldEntry) => Promise<Row>,
): Promise<Row[]> {
  return root.read(path, async (folder) => {
    const children = await readdir(folder.reach, { withFileTypes: true });
    const listed = children.filter(({ name }) => isListed(name));
    const rows = await mapInLanes(listed, LISTING_LANES, async (child) => {
      const childPath = joinRootedPath(assertRootedPath(path), child.name);
      try {
        // A folder reached through a link can hold what the policy hides under its real path.
        root.admit(childPath, join(folder.realPath, child.name), 'read');
        if (isNotUtf8(child.name)) await lstat(join(folder.reach, child.name));
        return await rowOf(child, childPath, folder);
      } catch (error) {
        if (isUnreachable(error)) return undefined;
        throw error;
      }
    });
    await folder.confirm();
    return rows.filter((row) => row !== undefined);
  });
}

/** Whether consumers hear of entries with this name. */
export function isListed(name: string): boolean {
  return !isTemporarySibling(name) && isSpellable(name);
}

/** Whether the name can stand in a rooted path; nobody could do anything with a name that can't. */
export function isSpellable(name: string): boolean {
  try {
    return assertRootedPath(name) === name;
  } catch {
    return false;
  }
}
