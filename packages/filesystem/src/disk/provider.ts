/*
 * Puts one project folder behind the FileSystemProvider interface, mostly by handing each call to
 * a function for that kind of work. What the calls share is set up once in the constructor: a
 * RootFolder that reads, listings and changes work through, a Publisher for written, batched and
 * imported contents, and the Watches. Change-set watches are built on plain watches, so they too
 * come to rest in that one Watches object, which dispose closes.
 */
import { assertRootedPath } from '@zorlen/core';
import type {
  BatchEntry,
  ChangeSetWatchRequest,
  DirectoryEntry,
  EndWatch,
  EntryReceipt,
  FileMode,
  FileStat,
  FileSystemCapabilities,
  FileSystemProvider,
  FolderNames,
  NamedFileStat,
  OwnEntries,
  PathPolicy,
  ReadRange,
  SmallFilesSearch,
  SoughtText,
  WatchChangeSet,
  WatchEvent,
  WatchRequest,
} from '@zorlen/types';
import { capabilitiesOfFolder } from '../capabilities.ts';
import { WatchRegistry } from '../watching/watch-registry.ts';
import { copyImportFiles, type ImportCopy } from './imports/import-copy.ts';
import { hashFilesInside } from './reads/hash.ts';
import {
  digestFolders,
  listAsIs,
  listBounded,
  listEntries,
  listFoldersInside,
  listManyAsIs,
  listNames,
  listWithStats,
  type ListingAllowance,
} from './reads/list.ts';
import {
  createEntryObserver,
  type EntryObservation,
  type ObservationBudget,
} from './reads/observe.ts';
import { readFileInside, readPartInside, streamFileInside, type FilePart } from './reads/read.ts';
import { readSmallFilesInside, searchSmallFilesInside } from './reads/small-files.ts';
import { entryExists, lstatEntry, readFileMode, statEntry, writeFileMode } from './reads/stat.ts';
import { RootFolder } from './root-folder.ts';
import { Watches } from './watches/watches.ts';
import { removeFile } from './writes/atomic-write.ts';
import { applyPhase } from './writes/batch.ts';
import { offerCheckedOperations } from './writes/checked.ts';
import { makeFolder, moveEntry } from './writes/entries.ts';
import { fillWithBytes } from './writes/fill.ts';
import { removeFolder } from './writes/folders.ts';
import { Publisher } from './writes/publish.ts';
import { writeStreamInside } from './writes/write-stream.ts';

export interface NodeFsProviderOptions {
  /**
   * Goes to RootFolder as given, undefined included; no default is set here.
   */
  readonly policy?: PathPolicy;
  /** Answers the folder of the project's large-object store, whose objects batch writes may then name. */
  readonly largeObjectStore?: () => string;
}

/** The files of one project folder on the local disk. */
export class NodeFsProvider implements FileSystemProvider {
  readonly capabilities: FileSystemCapabilities;
  readonly #root: RootFolder;
  readonly #publisher: Publisher;
  readonly #observer: ReturnType<typeof createEntryObserver>;
  readonly #largeObjectStore: (() => string) | undefined;
  readonly #watches: Watches;
  /**
   * Initialised before the constructor's body runs, when #watches isn't set yet. The arrow
   * function looks up this.watch only when the registry opens a watch, so the order does no harm.
   */
  readonly #changeSets = new WatchRegistry((request, handler) => this.watch(request, handler));

  /**
   * #root has to come first, because the publisher, the observer and the watches are all made from
   * it. The observer gets its real base path alone, not the RootFolder.
   */
  constructor(root: string, { policy, largeObjectStore }: NodeFsProviderOptions = {}) {
    this.#root = new RootFolder(root, policy);
    this.#publisher = new Publisher(this.#root);
    this.#observer = createEntryObserver({ root: this.#root.realBase });
    this.#largeObjectStore = largeObjectStore;
    this.#watches = new Watches(this.#root);
    // Only whether a store function was given counts. It isn't called here, so its folder needn't
    // be known when the provider is made.
    this.capabilities = capabilitiesOfFolder(largeObjectStore !== undefined);
    // Hands out this before the constructor has returned, so it stays last, when all fields are
    // set.
    offerCheckedOperations(this, {
      root: this.#root,
      publisher: this.#publisher,
      largeObjectStore,
    });
  }

  readFile(path: string): Promise<Uint8Array>;
  readFile(path: string, encoding: 'utf8'): Promise<string>;
  async readFile(path: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const bytes = await readFileInside(this.#root, path);
    // Decoding is lenient: malformed UTF-8 becomes U+FFFD, and a leading byte order mark is
    // dropped, so the bytes EF BB BF 61 come back as "a". Text that is read this way and written
    // again may therefore differ from the file; leave out the encoding where the exact bytes
    // matter.
    return encoding ? new TextDecoder().decode(bytes) : bytes;
  }

  readFileStream(path: string, options?: ReadRange): ReadableStream<Uint8Array> {
    return streamFileInside(this.#root, path, options);
  }

  readSmallFiles(paths: readonly string[]): Promise<Map<string, Uint8Array>> {
    return readSmallFilesInside(this.#root, paths);
  }

  searchSmallFiles(paths: readonly string[], text: SoughtText): Promise<SmallFilesSearch> {
    return searchSmallFilesInside(this.#root, paths, text);
  }

  listFolders(paths: readonly string[]): Promise<Map<string, FolderNames>> {
    return listFoldersInside(this.#root, paths);
  }

  /** Reads a file for whoever goes through it part by part and has to know that it stays the same one. */
  readPart(path: string, range: Required<Omit<ReadRange, 'signal'>>): Promise<FilePart> {
    // The type demands the whole range and leaves out the signal, so a caller who wants to stop
    // does so between parts.
    return readPartInside(this.#root, path, range);
  }

  readdir(path: string): Promise<string[]> {
    return listNames(this.#root, path);
  }

  readdirEntries(path: string): Promise<DirectoryEntry[]> {
    return listEntries(this.#root, path);
  }

  readdirWithStats(path: string): Promise<NamedFileStat[]> {
    return listWithStats(this.#root, path);
  }

  readdirAsIs(path: string): Promise<OwnEntries> {
    return listAsIs(this.#root, path);
  }

  readdirsAsIs(paths: readonly string[]): Promise<Map<string, OwnEntries>> {
    return listManyAsIs(this.#root, paths);
  }

  digestFolders(paths: readonly string[]): Promise<Map<string, string>> {
    return digestFolders(this.#root, paths);
  }

  /** Lists what is there, hidden or not, and fails when it is more than allowed. */
  listBounded(path: string, allowance: ListingAllowance): Promise<DirectoryEntry[]> {
    return listBounded(this.#root, path, allowance);
  }

  /** Tells what exactly is at a path, without following a link there. */
  observe(path: string, budget: ObservationBudget): Promise<EntryObservation> {
    return this.#observer.observe(path, budget);
  }

  stat(path: string): Promise<FileStat> {
    return statEntry(this.#root, path);
  }

  lstat(path: string): Promise<FileStat> {
    return lstatEntry(this.#root, path);
  }

  exists(path: string): Promise<boolean> {
    return entryExists(this.#root, path);
  }

  hashFiles(paths: readonly string[]): Promise<Record<string, string>> {
    return hashFilesInside(this.#root, paths);
  }

  getFileMode(path: string): Promise<FileMode> {
    return readFileMode(this.#root, path);
  }

  setFileMode(path: string, mode: FileMode): Promise<void> {
    return writeFileMode(this.#root, path, mode);
  }

  async writeFile(path: string, data: Uint8Array | string): Promise<void> {
    // Bytes are copied before the first await, so a caller may reuse its buffer as soon as the
    // call has returned its promise. Strings become UTF-8, in which a lone surrogate turns into
    // U+FFFD.
    const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : new Uint8Array(data);
    await this.#publisher.publishOne({ path, fillTemporary: fillWithBytes(bytes) });
  }

  writeFileStream(path: string, source: ReadableStream<Uint8Array>): Promise<void> {
    return writeStreamInside(this.#root, this.#publisher, path, source);
  }

  async mkdir(path: string, options?: { readonly recursive?: boolean }): Promise<void> {
    await makeFolder(this.#root, { path, ...options });
  }

  rmdir(path: string): Promise<void> {
    // The arrow function passes on the entry alone, so removeFolder sees no further argument that
    // change may give its callback.
    return this.#root.change(path, (entry) => removeFolder(entry));
  }

  unlink(path: string): Promise<void> {
    return this.#root.change(path, removeFile);
  }

  async rename(from: string, to: string): Promise<void> {
    const source = assertRootedPath(from);
    // A path renamed to itself is done without a look at the disk, so rename("a", "a") succeeds
    // even where there is no "a". The project folder itself, "", is left out of this shortcut and
    // goes on to moveEntry.
    if (source !== '' && source === assertRootedPath(to)) return;
    await moveEntry(this.#root, { from, to, replace: true });
  }

  applyBatch(
    entries: readonly BatchEntry[],
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<EntryReceipt[]> {
    // The same parts that offerCheckedOperations got in the constructor, so batches and checked
    // operations work with one publisher. The store goes along as a function, not yet as a folder.
    const target = {
      root: this.#root,
      publisher: this.#publisher,
      largeObjectStore: this.#largeObjectStore,
    };
    return applyPhase(target, entries, signal);
  }

  /** Copies files that a person chose elsewhere into the project. */
  copyImportFiles(
    copies: readonly ImportCopy[],
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<EntryReceipt[]> {
    // Calls the imported function, not this method. A copy that fails is told in its receipt and
    // doesn't stop the others, so callers must look at each outcome. A source of 5 bytes that was
    // announced with size 4, for example, gets "failed" with ESTALE, and the file already at its
    // path keeps its old text.
    return copyImportFiles(this.#publisher, copies, signal);
  }

  watch(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch> {
    return this.#watches.open(request, handler);
  }

  watchChangeSets(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): Promise<EndWatch> {
    // The registry opens what it needs through watch(), so an override of watch() affects change
    // sets as well.
    return this.#changeSets.watchChangeSets(request, handler);
  }

  /** Ends the watches. What failed while they followed changes is told now. */
  dispose(): Promise<void> {
    // Covers the watches behind change sets too, since those were opened through the same object.
    // Nothing is done here to the root or the publisher, so reads and writes under way aren't
    // ended by it.
    return this.#watches.close();
  }
}
