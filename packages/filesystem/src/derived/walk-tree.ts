import { joinRootedPath, mapInLanes, parentPathOf } from '@zorlen/core';
import type { FileIndex, FileIndexRow, FileSystemProvider } from '@zorlen/types';
import { ifAny } from '../errors.ts';
import { readDirectoryEntries } from './directory-entries.ts';

/** Folders looked at side by side: over a port, many answers cost little more than one. */
const WALKING_LANES = 32;
/** Folders of one question, where a provider lists several at once. */
const FOLDERS_AT_ONCE = 50;

/** Finds what lies below a folder, in the order of the paths. The answers' paths begin at the folder. */
export type TreeWalk<Row> = (
  files: ListableFiles,
  folder: string,
  options?: WalkOptions,
) => Promise<Row[]>;

export type WalkOptions = Parameters<FileIndex['statTree']>[1];

type ListableFiles = FileSystemProvider & Required<Pick<FileSystemProvider, 'readdirWithStats'>>;

type NamedEntry = Omit<TreeEntry, 'path'> & { readonly name: string };

export type TreeEntry = Pick<FileIndexRow, 'path' | 'type'>;

/**
 * Does the work of an index where there is none. Links to folders are left out: they may lead round in
 * circles.
 */
export const walkTree: TreeWalk<FileIndexRow> = (files, folder, options) =>
  walk(files, folder, options, (path) => files.readdirWithStats(path));

/** Does the same as `walkTree` without stats, which take most of its time. */
export function walkEntries(
  files: FileSystemProvider,
  folder: string,
  options?: WalkOptions,
): Promise<TreeEntry[]> {
  return walk(
    files,
    folder,
    options,
    async (path) => {
      const entries = await readDirectoryEntries(files, path);
      return entries.map(({ name, kind }) => ({ name, type: kind }));
    },
    (paths) => listAtOnce(files, paths),
  );
}

/** The entries of folders that hold no links, as far as the provider lists many at once. */
async function listAtOnce(
  files: FileSystemProvider,
  paths: readonly string[],
): Promise<Map<string, NamedEntry[]>> {
  const found = new Map<string, NamedEntry[]>();
  const parts = partsOf(paths, FOLDERS_AT_ONCE);
  await mapInLanes(parts, WALKING_LANES, async (part) => {
    for (const [path, names] of (await files.listFolders?.(part)) ?? []) {
      found.set(path, [
        ...names.folders.map((name) => ({ name, type: 'dir' as const })),
        ...names.files.map((name) => ({ name, type: 'file' as const })),
      ]);
    }
  });
  return found;
}

function partsOf<Item>(items: readonly Item[], size: number): Item[][] {
  const count = Math.ceil(items.length / size);
  return Array.from({ length: count }, (_, index) => items.slice(index * size, (index + 1) * size));
}

async function walk<Row extends Omit<TreeEntry, 'path'>>(
  files: Pick<FileSystemProvider, 'lstat'>,
  root: string,
  { admits = () => true, signal }: WalkOptions = {},
  list: (folder: string) => Promise<(Row & { readonly name: string })[]>,
  /** Answers for folders whose entries are known to be no links. */
  listMany: (
    folders: readonly string[],
  ) => Promise<ReadonlyMap<string, (Row & { readonly name: string })[]>> = async () => new Map(),
): Promise<(Omit<Row, 'name'> & TreeEntry)[]> {
  const levels: (Omit<Row, 'name'> & TreeEntry)[][] = [];
  for (let folders = ['']; folders.length > 0;) {
    const known = await listMany(folders.map((folder) => pathBelow(root, folder)));
    const rowsOf = async (folder: string) => {
      const path = pathBelow(root, folder);
      // What vanished since it was listed holds nothing. Where the walk begins, there has to be a folder.
      return (
        known.get(path) ?? (folder === '' ? await list(path) : ((await ifAny(list(path))) ?? []))
      );
    };
    const listings = await mapInLanes(folders, WALKING_LANES, async (folder) => {
      signal?.throwIfAborted();
      return (await rowsOf(folder))
        .map(({ name, ...row }) => ({ ...row, path: joinRootedPath(folder, name) }))
        .filter(({ path, type }) => admits(path, type));
    });
    const rows = listings.flat();
    const named = rows.filter(({ type }) => type === 'dir').map(({ path }) => path);
    const entries = await mapInLanes(named, WALKING_LANES, async (path) =>
      known.has(pathBelow(root, parentPathOf(path)))
        ? { type: 'dir' }
        : await ifAny(files.lstat(pathBelow(root, path))),
    );
    folders = named.filter((_, index) => entries[index]?.type === 'dir');
    const inTree = new Set(folders);
    levels.push(rows.filter(({ path, type }) => type === 'file' || inTree.has(path)));
  }
  return levels.flat().toSorted((first, second) => (first.path < second.path ? -1 : 1));
}

function pathBelow(root: string, path: string): string {
  return path === '' ? root : joinRootedPath(root, path);
}
