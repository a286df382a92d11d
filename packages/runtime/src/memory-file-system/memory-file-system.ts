/*
 * Keeps files in two maps from canonical paths, one for the files and one for the folders' times.
 * There is no tree of nodes, so listing or moving a folder scans all keys for those below it.
 * Operations check their paths first, then change the maps without awaiting in between, so no
 * other call sees half of a change. Changes of files and moves of folders go out as change sets,
 * which each watch turns into the events it asked for. Making or removing a folder is silent.
 */
import {
  assertRootedPath,
  isAtOrBelow,
  joinRootedPath,
  matchesGlob,
  parentPathOf,
  sha256Hex,
  Topic,
} from '@zorlen/core';
import { refusal, watchEventsOfChangeSetFor } from '@zorlen/filesystem/client';
import type {
  FileIndexRow,
  FileStat,
  FileSystemCapabilities,
  TreeScope,
  WatchChangeSet,
  WatchEvent,
  WatchRequest,
} from '@zorlen/types';
import type { InlineFileSystem } from './inline-file-system.ts';

interface StoredFile {
  readonly content: Uint8Array | string;
  readonly mtimeMs: number;
}

const noChange: WatchChangeSet = { generation: 0, entries: [], touchedDirectories: [] };

/**
 * A project's files in memory, with the errors and the watch events of a project folder. Each operation changes
 * everything at once, and nothing when it fails.
 */
export class MemoryFileSystem implements InlineFileSystem {
  readonly id = 'runtime:memory';
  readonly capabilities: FileSystemCapabilities = {
    persistent: false,
    writable: true,
    quotaBased: false,
    durability: 'none',
    trustworthyMtime: false, // two writes may fall into one millisecond
    externallyEdited: false,
    movesInPlace: true,
  };
  /**
   * The order of the keys is the order of listings: a rewritten file keeps its place, a renamed
   * one goes to the end.
   */
  readonly #files = new Map<string, StoredFile>();
  /** The folders' modification times. The root is always there. */
  readonly #folders = new Map([['', Date.now()]]);
  readonly #changes = new Topic<WatchChangeSet>({ name: 'MemoryFileSystem.changes' });

  readFile(path: string): Promise<Uint8Array>;
  readFile(path: string, encoding: 'utf8'): Promise<string>;
  async readFile(path: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const content = this.#contentOf(path);
    if (encoding) return typeof content === 'string' ? content : new TextDecoder().decode(content);
    // Either branch makes a new array, so the caller may change it without touching the file.
    return typeof content === 'string' ? bytesOf(content) : new Uint8Array(content);
  }

  async readMany(paths: readonly string[]): Promise<(Uint8Array | null)[]> {
    // Folders and missing files give null, but a path outside the root fails the whole call.
    const isFile = (path: string) => this.#files.has(assertRootedPath(path));
    return Promise.all(paths.map((path) => (isFile(path) ? this.readFile(path) : null)));
  }

  async lendFile(path: string): Promise<Uint8Array> {
    // Stored bytes are handed out themselves: writing to them would change the file with no event.
    // Text is encoded anew at each call.
    return bytesOf(this.#contentOf(path));
  }

  async hashFiles(paths: readonly string[]): Promise<Record<string, string>> {
    const hashOf = (path: string) => {
      const file = this.#files.get(assertRootedPath(path));
      return file ? sha256Hex(bytesOf(file.content)) : 'missing';
    };
    // The keys are the paths as given, not their canonical form.
    return Object.fromEntries(paths.map((path) => [path, hashOf(path)]));
  }

  /** Keeps the bytes themselves, not a copy. */
  async writeFile(path: string, content: Uint8Array | string): Promise<void> {
    const rooted = this.#entryPath(path);
    const mtimeMs = Date.now();
    this.#files.set(rooted, { content, mtimeMs });
    this.#addFoldersAbove(rooted, mtimeMs);
    this.#publish({ entries: [{ op: 'changed', kind: 'file', path: rooted }] });
  }

  async mkdir(path: string, { recursive = false } = {}): Promise<void> {
    const rooted = assertRootedPath(path);
    if (this.#files.has(rooted) || this.#folders.has(rooted)) {
      // Applies to a file at this path too, and to the root.
      if (recursive) return;
      throw refusal('EEXIST', 'file already exists', rooted);
    }
    if (!recursive && !this.#folders.has(parentPathOf(rooted))) throw missing(rooted);
    const mtimeMs = Date.now();
    this.#addFoldersAbove(rooted, mtimeMs);
    this.#folders.set(rooted, mtimeMs);
  }

  /** Lists files before folders, both in the order in which they came. */
  async readdir(path: string): Promise<string[]> {
    const rooted = assertRootedPath(path);
    const start = rooted === '' ? 0 : rooted.length + 1;
    // Under a, the entry a/b/c.txt gives b/c.txt and then b. The folder a/b gives b again, which
    // the set drops. A path that isn't there gives an empty list.
    const names = this.#pathsBelow(rooted).map((entry) => entry.slice(start).split('/', 1)[0]!);
    return [...new Set(names)];
  }

  async statTree(folder: string, { excludedNames = [] }: TreeScope = {}): Promise<FileIndexRow[]> {
    const rooted = assertRootedPath(folder);
    const isExcluded = (name: string) => excludedNames.some((glob) => matchesGlob(name, glob));
    // Tests each name below the folder, so an excluded folder takes all it holds with it; the
    // listed folder's own name isn't tested.
    const paths = this.#pathsBelow(rooted)
      .map((path) => (rooted === '' ? path : path.slice(rooted.length + 1)))
      .filter((path) => !path.split('/').some(isExcluded));
    return Promise.all(
      paths.map(async (path) => ({ path, ...(await this.stat(joinRootedPath(rooted, path))) })),
    );
  }

  async unlink(path: string): Promise<void> {
    const rooted = assertRootedPath(path);
    // A missing file is no error and is still announced as deleted; just a folder is refused.
    if (!this.#files.delete(rooted) && this.#folders.has(rooted)) {
      throw refusal('EISDIR', 'illegal operation on a directory', rooted);
    }
    this.#publish({ entries: [{ op: 'deleted', kind: 'file', path: rooted }] });
  }

  async rmdir(path: string): Promise<void> {
    const rooted = assertRootedPath(path);
    if (this.#files.has(rooted)) throw refusal('ENOTDIR', 'not a directory', rooted);
    if (!this.#folders.has(rooted)) throw missing(rooted);
    if (this.#pathsBelow(rooted).length > 0) {
      throw refusal('ENOTEMPTY', 'directory not empty', rooted);
    }
    // An empty root passes the checks above and is refused here.
    this.#folders.delete(this.#entryPath(rooted));
  }

  async rename(from: string, to: string): Promise<void> {
    // Checks both paths before touching the maps, so a wrong target leaves the source in place.
    const oldPath = this.#entryPath(from);
    const path = this.#entryPath(to);
    const file = this.#files.get(oldPath);
    if (file) {
      // Deletes before setting: a file renamed to itself would otherwise be lost.
      this.#files.delete(oldPath);
      this.#files.delete(path);
      this.#files.set(path, file);
      this.#addFoldersAbove(path, Date.now());
      this.#publish({ entries: [{ op: 'moved', kind: 'file', path, oldPath }] });
    } else if (this.#folders.has(oldPath)) {
      moveBelow(this.#files, oldPath, path);
      moveBelow(this.#folders, oldPath, path);
      // Runs after the moves, since they may take away folders above the target: with a moved to
      // a/s/a, this puts a/s and a back.
      this.#addFoldersAbove(path, Date.now());
      // One reset for the whole tree stands in for an event per moved file.
      this.#publish({ reset: { prefix: '' } });
    } else {
      throw missing(oldPath);
    }
  }

  async stat(path: string): Promise<FileStat> {
    const rooted = assertRootedPath(path);
    const file = this.#files.get(rooted);
    if (file) return fileStatFromBytes(file);
    const mtimeMs = this.#folders.get(rooted);
    if (mtimeMs === undefined) throw missing(rooted);
    return { type: 'dir', size: 0, mtimeMs };
  }

  /** Answers as `stat` does: there are no links. */
  lstat(path: string): Promise<FileStat> {
    return this.stat(path);
  }

  async exists(path: string): Promise<boolean> {
    const rooted = assertRootedPath(path);
    return this.#files.has(rooted) || this.#folders.has(rooted);
  }

  watch(request: WatchRequest, handler: (event: WatchEvent) => void): () => void {
    watchEventsOfChangeSetFor(noChange, request); // refuses a wrong path now, not at the first change
    return this.#changes.subscribe((changes) => {
      for (const event of watchEventsOfChangeSetFor(changes, request)) handler(event);
    });
  }

  #contentOf(path: string): Uint8Array | string {
    const rooted = assertRootedPath(path);
    const content = this.#files.get(rooted)?.content;
    // Compares with undefined because an empty text is content too.
    if (content === undefined) throw refusal('ENOENT', 'no such file', rooted);
    return content;
  }

  #publish(changes: Partial<WatchChangeSet>): void {
    this.#changes.emit({ ...noChange, ...changes });
  }

  /** The canonical path of something that may come and go. */
  #entryPath(path: string): string {
    const rooted = assertRootedPath(path);
    if (rooted === '') throw refusal('EINVAL', 'the root itself stays as it is', path);
    return rooted;
  }

  #pathsBelow(folder: string): string[] {
    return [...this.#files.keys(), ...this.#folders.keys()].filter(
      (path) => path !== folder && isAtOrBelow(path, folder),
    );
  }

  #addFoldersAbove(path: string, mtimeMs: number): void {
    // For a/b/c.txt this visits a/b and a, adding what is absent and renewing the time of the
    // rest.
    for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
      this.#folders.set(folder, mtimeMs);
    }
  }
}

function bytesOf(content: Uint8Array | string): Uint8Array {
  return typeof content === 'string' ? new TextEncoder().encode(content) : content;
}

/** Takes everything at or below a path to another one, which may lie within the first. */
function moveBelow<Entry>(entries: Map<string, Entry>, from: string, to: string): void {
  // Collects the matches before changing the map. Deleting and setting go in two passes for a
  // target inside the source: moving a to a/s in one pass could set a/s for a, then delete it when
  // the old a/s has its turn.
  const moved = [...entries].filter(([path]) => isAtOrBelow(path, from));
  for (const [path] of moved) entries.delete(path);
  // From a to b, a/f becomes b plus /f, and a itself becomes b.
  for (const [path, entry] of moved) entries.set(to + path.slice(from.length), entry);
}

function fileStatFromBytes({ content, mtimeMs }: StoredFile): FileStat {
  const size = typeof content === 'string' ? Buffer.byteLength(content) : content.byteLength;
  return { type: 'file', size, mtimeMs };
}

function missing(path: string): Error {
  return refusal('ENOENT', 'no such file or directory', path);
}
