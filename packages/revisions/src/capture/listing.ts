import {
  codeOf,
  fileNameOf,
  isNotFoundError,
  joinRootedPath,
  mapInLanes,
  parentPathOf,
} from '@zorlen/core';
import type { FileSystemProvider, OwnEntries, OwnEntry } from '@zorlen/types';
import { createPace } from '../objects/pace.ts';
import { parseTemporarySibling } from '../records/temporary-siblings.ts';

/** A file or a link. */
export interface ListedEntry extends Pick<
  OwnEntry,
  'size' | 'mtimeMs' | 'ctimeMs' | 'mode' | 'linkTarget'
> {
  readonly path: string;
}

export interface ListingOptions {
  /** A path that is left out takes everything below it along. */
  readonly exclude: (path: string) => boolean;
  /** Whether a folder with a repository of its own is the person's affair. */
  readonly isSubmodule?: ((folder: string) => Promise<boolean>) | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** Folders, or groups of them, looked at side by side. */
export const listingLanes = 8;

/** Folders that are listed in one go. */
const groupedFolders = 32;

/** The files and links of one capture. No folder is listed twice, and none through a link. */
export function createListing(
  files: FileSystemProvider,
  { exclude, isSubmodule, signal }: ListingOptions,
) {
  const listings = new Map<string, Promise<readonly OwnEntry[]>>();
  const unnameable = new Map<string, readonly string[]>();
  const unreadable = new Set<string>();
  const submodules = new Set<string>();
  const folders = new Map<string, string | undefined>();
  const pace = createPace();

  /** A folder that vanished meanwhile has no entries. */
  const childrenOf = (folder: string, known?: OwnEntries): Promise<readonly OwnEntry[]> =>
    listings.getOrInsertComputed(folder, async () => {
      signal?.throwIfAborted();
      const listed =
        known ??
        (await listAsIs(files, folder).catch((error: unknown) => {
          if (folder !== '' && isUnreadable(error)) unreadable.add(folder);
          else emptyIfMissing(error);
          return nothingThere;
        }));
      if (folder !== '' && listed.isRepository && (await isSubmodule?.(folder))) {
        submodules.add(folder);
        return [];
      }
      folders.set(folder, settledDigestOf(listed));
      const isWanted = (name: string) => !exclude(joinRootedPath(folder, name));
      unnameable.set(folder, listed.unnameable.filter(isWanted));
      return listed.entries.filter(
        ({ name }) => isWanted(name) && parseTemporarySibling(name) === undefined,
      );
    });

  const find = async (path: string): Promise<OwnEntry | undefined> => {
    if (path === '') return projectFolder;
    const folder = parentPathOf(path);
    const parent = await find(folder);
    if (parent?.linkTarget) return undefined; // what lies behind a link is saved under its own name
    if (parent?.type !== 'dir') throw mismatch(path);
    const children = await childrenOf(folder);
    const name = fileNameOf(path);
    const found = children.find((child) => child.name === name);
    if (!found && children.some((child) => foldCase(child.name) === foldCase(name))) {
      throw mismatch(path);
    }
    return found;
  };

  const visit: FolderVisits = async (wanted, visitor, { forDigests = false } = {}) => {
    await mapInLanes(groupsOf(wanted), listingLanes, async (group) => {
      const known = group.length > 1 || forDigests ? await files.readdirsAsIs?.(group) : undefined;
      for (const path of group) {
        await pace();
        visitor(path, await childrenOf(path, known?.get(path)));
      }
    });
  };

  const entriesBelow = async (folder: string): Promise<ListedEntry[]> => {
    const found: ListedEntry[] = [];
    for (let level = [folder]; level.length > 0;) {
      const next: string[] = [];
      await visit(level, (path, children) => {
        for (const entry of children) {
          const childPath = joinRootedPath(path, entry.name);
          if (entry.type === 'file') found.push({ ...entry, path: childPath });
          else next.push(childPath);
        }
      });
      level = next;
    }
    return found;
  };

  return {
    /**
     * The file or link at a path, or all below it. Fails where the disk has no folder for the path, or has it under another
     * spelling.
     */
    async entriesAt(path: string): Promise<ListedEntry[]> {
      const found = await find(path);
      if (found?.type === 'dir') return entriesBelow(path);
      return found ? [{ ...found, path }] : [];
    },

    /** Lists folders themselves, none of which may lie behind a link. */
    visit,

    /** All folders that were listed, with digests that are others as soon as a file in them has changed. */
    folders: folders as FolderDigests,

    /** By the folders that were listed, names that no path can hold. */
    unnameable: unnameable as ReadonlyMap<string, readonly string[]>,

    /** Folders that couldn't be listed. */
    unreadable: unreadable as ReadonlySet<string>,

    /** Folders that were left to the person. */
    submodules: submodules as ReadonlySet<string>,
  };
}

/** Without its digest, a folder has to be listed again to see what has changed. */
export type FolderDigests = ReadonlyMap<string, string | undefined>;

type FolderVisits = (
  folders: readonly string[],
  visitor: (folder: string, children: readonly OwnEntry[]) => void,
  /** A single folder is listed without a thread, which would have to start. Only threads tell digests. */
  options?: { readonly forDigests?: boolean },
) => Promise<void>;

/** A file that was read this soon after it was written may have been written again without a new time. */
export const settledAfter = 2000; // milliseconds

function settledDigestOf({ digest, entries }: OwnEntries): string | undefined {
  if (digest === undefined) return undefined;
  const settled = Date.now() - settledAfter;
  const isSettled = entries.every(
    ({ type, mtimeMs, ctimeMs = mtimeMs }) =>
      type === 'dir' || Math.max(mtimeMs, ctimeMs) < settled,
  );
  return isSettled ? digest : undefined;
}

export function groupsOf(folders: readonly string[]): string[][] {
  return Array.from({ length: Math.ceil(folders.length / groupedFolders) }, (_, index) =>
    folders.slice(index * groupedFolders, (index + 1) * groupedFolders),
  );
}

const projectFolder: OwnEntry = { name: '', type: 'dir', size: 0, mtimeMs: 0 };

/** The paths that were said to have changed are not those on the disk. */
export class ChangeSetMismatchError extends Error {}

function mismatch(path: string): ChangeSetMismatchError {
  return new ChangeSetMismatchError(`The change set does not match the disk at ${path}.`);
}

function foldCase(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

const nothingThere: OwnEntries = { entries: [], unnameable: [], isRepository: false };

/** Only the disk itself tells of links. Over a port, they are left out. */
async function listAsIs(files: FileSystemProvider, folder: string): Promise<OwnEntries> {
  if (files.readdirAsIs) return files.readdirAsIs(folder);
  if (files.readdirWithStats) {
    const rows = await files.readdirWithStats(folder);
    return { ...nothingThere, entries: rows.filter(({ isLink }) => !isLink) };
  }
  const names = await files.readdir(folder);
  const rows = await mapInLanes(names, listingLanes, async (name) => {
    const stat = await files.stat(joinRootedPath(folder, name)).catch(emptyIfMissing);
    return Array.isArray(stat) ? [] : [{ name, ...stat }];
  });
  return { ...nothingThere, entries: rows.flat() };
}

export function emptyIfMissing(error: unknown): never[] {
  if (isNotFoundError(error)) return [];
  throw error;
}

/** Whether this one entry can't be read: by its rights, because Windows has it open, or since it lies too deep. */
export function isUnreadable(error: unknown): boolean {
  return ['EACCES', 'EPERM', 'EBUSY', 'EIO', 'ENAMETOOLONG'].includes(codeOf(error) ?? '');
}
