import { joinRootedPath, mapInLanes, matchesGlob, parentPathOf } from '@zorlen/core';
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

export type TreeEntry = Pick<FileIndexRow, 'path' | 'type'>;

/** Ways to list folders. */
interface Listing<Row> {
  one(folder: string): Promise<readonly (Row & Named)[]>;
  /** Answers only for folders in which there are no links. */
  many(folders: readonly string[]): Promise<ReadonlyMap<string, readonly (Row & Named)[]>>;
}

interface Named {
  readonly name: string;
}

/**
 * Does the work of an index where there is none. Links to folders are left out: they may lead round in
 * circles.
 */
export const walkTree: TreeWalk<FileIndexRow> = (files, folder, options) =>
  walk(files, folder, options, {
    one: (path) => files.readdirWithStats(path),
    async many(paths) {
      const listed = (await files.readdirsAsIs?.(paths)) ?? [];
      return new Map(Array.from(listed, ([path, { entries }]) => [path, entries]));
    },
  });

/** Does the same as `walkTree` without stats, which take most of its time. */
export function walkEntries(
  files: FileSystemProvider,
  folder: string,
  options?: WalkOptions,
): Promise<TreeEntry[]> {
  return walk<Omit<TreeEntry, 'path'>>(files, folder, options, {
    async one(path) {
      const entries = await readDirectoryEntries(files, path);
      return entries.map(({ name, kind }) => ({ name, type: kind }));
    },
    async many(paths) {
      const listed = (await files.listFolders?.(paths)) ?? [];
      return new Map(
        Array.from(listed, ([path, names]) => [
          path,
          [
            ...names.folders.map((name) => ({ name, type: 'dir' as const })),
            ...names.files.map((name) => ({ name, type: 'file' as const })),
          ],
        ]),
      );
    },
  });
}

async function walk<Row extends Omit<TreeEntry, 'path'>>(
  files: Pick<FileSystemProvider, 'lstat'>,
  root: string,
  { admits = () => true, excludedNames = [], signal }: WalkOptions = {},
  listing: Listing<Row>,
): Promise<(Omit<Row, 'name'> & TreeEntry)[]> {
  const levels: (Omit<Row, 'name'> & TreeEntry)[][] = [];
  for (let folders = ['']; folders.length > 0;) {
    signal?.throwIfAborted();
    const plain = await listMany(
      listing,
      folders.map((folder) => pathBelow(root, folder)),
    );
    const listings = await mapInLanes(folders, WALKING_LANES, async (folder) => {
      signal?.throwIfAborted();
      const path = pathBelow(root, folder);
      // What vanished since it was listed holds nothing. Where the walk begins, there has to be a folder.
      const isRequired = folder === '';
      const rows =
        plain.get(path) ??
        (isRequired ? await listing.one(path) : ((await ifAny(listing.one(path))) ?? []));
      return rows
        .filter(({ name }) => !excludedNames.some((glob) => matchesGlob(name, glob)))
        .map(({ name, ...row }) => ({ ...row, path: joinRootedPath(folder, name) }))
        .filter(({ path, type }) => admits(path, type));
    });
    const rows = listings.flat();
    const named = rows.filter(({ type }) => type === 'dir').map(({ path }) => path);
    const areFolders = await mapInLanes(named, WALKING_LANES, async (path) => {
      if (plain.has(pathBelow(root, parentPathOf(path)))) return true;
      return (await ifAny(files.lstat(pathBelow(root, path))))?.type === 'dir';
    });
    folders = named.filter((_, index) => areFolders[index]);
    const inTree = new Set(folders);
    levels.push(rows.filter(({ path, type }) => type === 'file' || inTree.has(path)));
  }
  return levels.flat().toSorted((first, second) => (first.path < second.path ? -1 : 1));
}

async function listMany<Row>(
  listing: Listing<Row>,
  folders: readonly string[],
): ReturnType<Listing<Row>['many']> {
  const starts = Array.from(
    { length: Math.ceil(folders.length / FOLDERS_AT_ONCE) },
    (_, index) => index * FOLDERS_AT_ONCE,
  );
  const parts = await mapInLanes(starts, WALKING_LANES, (start) =>
    listing.many(folders.slice(start, start + FOLDERS_AT_ONCE)),
  );
  return new Map(parts.flatMap((part) => Array.from(part)));
}

function pathBelow(root: string, path: string): string {
  return path === '' ? root : joinRootedPath(root, path);
}
