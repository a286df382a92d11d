import {
  fileNameOf,
  isNotFoundError,
  joinRootedPath,
  mapInLanes,
  parentPathOf,
} from '@zorlen/core';
import type { FileSystemProvider, NamedFileStat } from '@zorlen/types';
import { parseTemporarySibling } from '../records/temporary-siblings.ts';

export interface ListedFile extends Pick<NamedFileStat, 'size' | 'mtimeMs' | 'ctimeMs' | 'mode'> {
  readonly path: string;
}

/** Folders looked at side by side. */
const listingLanes = 8;

/** The files of one capture. No folder is listed twice. */
export function createListing(
  files: FileSystemProvider,
  exclude: (path: string) => boolean,
  signal?: AbortSignal,
) {
  const listings = new Map<string, Promise<NamedFileStat[]>>();

  /** A folder that vanished meanwhile has no entries. */
  const childrenOf = (folder: string): Promise<NamedFileStat[]> =>
    listings.getOrInsertComputed(folder, async () => {
      signal?.throwIfAborted();
      const rows = await listWithStats(files, folder).catch(emptyIfMissing);
      return rows.filter(({ name }) => {
        const path = joinRootedPath(folder, name);
        return !exclude(path) && parseTemporarySibling(path) === undefined;
      });
    });

  const find = async (path: string): Promise<NamedFileStat | undefined> => {
    if (path === '') return projectFolder;
    const folder = parentPathOf(path);
    if ((await find(folder))?.type !== 'dir') throw mismatch(path);
    const children = await childrenOf(folder);
    const name = fileNameOf(path);
    const found = children.find((child) => child.name === name);
    if (!found && children.some((child) => foldCase(child.name) === foldCase(name))) {
      throw mismatch(path);
    }
    return found;
  };

  /** Links are followed, but not those behind another link: they may lead round in circles. */
  const filesBelow = async (folder: string): Promise<ListedFile[]> => {
    const found: ListedFile[] = [];
    let level = [{ path: folder, isBehindLink: false }];
    while (level.length > 0) {
      const next: typeof level = [];
      await mapInLanes(level, listingLanes, async ({ path, isBehindLink }) => {
        for (const { name, type, isLink, ...facts } of await childrenOf(path)) {
          const childPath = joinRootedPath(path, name);
          if (type === 'file') found.push({ path: childPath, ...facts });
          else if (!isLink || !isBehindLink) {
            next.push({ path: childPath, isBehindLink: isBehindLink || isLink === true });
          }
        }
      });
      level = next;
    }
    return found;
  };

  return {
    /**
     * The file at a path, or all files below it. Fails where the disk has no folder for the path, or has it under another
     * spelling.
     */
    async filesAt(path: string): Promise<ListedFile[]> {
      const found = await find(path);
      if (found?.type === 'dir') return filesBelow(path);
      return found ? [{ ...found, path }] : [];
    },
  };
}

const projectFolder: NamedFileStat = { name: '', type: 'dir', size: 0, mtimeMs: 0 };

/** The paths that were said to have changed are not those on the disk. */
export class ChangeSetMismatchError extends Error {}

function mismatch(path: string): ChangeSetMismatchError {
  return new ChangeSetMismatchError(`The change set does not match the disk at ${path}.`);
}

function foldCase(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

async function listWithStats(files: FileSystemProvider, folder: string): Promise<NamedFileStat[]> {
  if (files.readdirWithStats) return files.readdirWithStats(folder);
  const names = await files.readdir(folder);
  const rows = await mapInLanes(names, listingLanes, async (name) => {
    const stat = await files.stat(joinRootedPath(folder, name)).catch(emptyIfMissing);
    return Array.isArray(stat) ? [] : [{ name, ...stat }];
  });
  return rows.flat();
}

export function emptyIfMissing(error: unknown): never[] {
  if (isNotFoundError(error)) return [];
  throw error;
}
