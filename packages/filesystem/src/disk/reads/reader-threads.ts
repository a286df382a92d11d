import type { FolderNames, OwnEntries, SoughtText } from '@zorlen/types';
import { ThreadPool } from '../thread-pool.ts';

/** What the threads can do. Folders are named by their real paths. */
export interface ReaderCalls {
  /** Nothing in place of a folder that has to be listed by itself. */
  list(folders: readonly string[]): (FolderNames | undefined)[];
  /** The same with what the disk tells of each entry. */
  listAsIs(folders: readonly string[]): (OwnEntries | undefined)[];
  /** Just the digests of these. */
  digestFolders(folders: readonly string[]): (string | undefined)[];
  /** The files of all folders in their order, with nothing in place of those that have to be read by themselves. */
  read(folders: readonly FilesInFolder[]): (Uint8Array | undefined)[];
  /** The SHA-256 of the same files, in lower-case hexadecimal digits. */
  digest(folders: readonly FilesInFolder[]): (string | undefined)[];
  search(folders: readonly FilesInFolder[], text: SoughtText): FoundInFolders;
}

export interface FilesInFolder {
  readonly folder: string;
  readonly names: readonly string[];
}

/** Tells files by their places in the order of all folders' files. */
export interface FoundInFolders {
  readonly found: readonly (readonly [index: number, bytes: Uint8Array])[];
  /** Files that have to be read by themselves. */
  readonly left: readonly number[];
  readonly others: { readonly texts: number; readonly binaries: number; readonly bytes: number };
}

/** With more of them, whoever takes their answers is the slower one. */
const THREADS = 3;

export const readers = new ThreadPool<ReaderCalls>(
  new URL('reader-thread.ts', import.meta.url),
  THREADS,
);
