import { assertRootedPath } from '@zorlen/core';
import type { FileMode } from '@zorlen/types';

/** Names a large object by the SHA-256 and the length of its bytes. */
export interface LfsPointer {
  readonly oid: string;
  readonly size: number;
}

export interface RevisionFile {
  /** What a commit records of the file: its own bytes, or the text of a pointer to them. */
  readonly content: Uint8Array;
  readonly mode: FileMode;
  /**
   * Set for a large file, whose bytes lie in the project's large-object store and not in memory: `content` is the
   * pointer, while the file on disk has the bytes. Where a pointer stands without this, the file on disk is the pointer
   * too, and its bytes are still to come.
   */
  readonly largeObject?: LfsPointer;
}

export interface TreeEntry extends RevisionFile {
  readonly path: string;
}

/** The files of one folder by their names. */
export interface TreeFolder {
  readonly files: ReadonlyMap<string, RevisionFile>;
  readonly folders: ReadonlyMap<string, TreeFolder>;
}

type NewFile = Omit<RevisionFile, 'mode'> & { readonly mode?: FileMode };

/**
 * All files of a revision or of a checkout. A changed tree shares every untouched folder with the one before it, and
 * contents are never copied: ids that were computed for one are known for the other.
 */
export class ImmutableRevisionTree {
  readonly root: TreeFolder;
  readonly size: number;

  constructor(files: Iterable<NewFile & { readonly path: string }> = []) {
    const draft = new TreeDraft();
    let size = 0;
    for (const { path: given, ...file } of files) {
      const path = assertRootedPath(given);
      if (!draft.put(path, recordOf(file))) {
        throw new TypeError(`Duplicate revision tree path: ${path}`);
      }
      size += 1;
    }
    this.root = draft.root;
    this.size = size;
  }

  get(path: string): Uint8Array | undefined {
    return this.file(path)?.content;
  }

  mode(path: string): FileMode | undefined {
    return this.file(path)?.mode;
  }

  has(path: string): boolean {
    return this.file(path) !== undefined;
  }

  file(path: string): RevisionFile | undefined {
    let folder: TreeFolder | undefined = this.root;
    let start = 0;
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', start)) {
      folder = folder.folders.get(path.slice(start, end));
      if (!folder) return undefined;
      start = end + 1;
    }
    return folder.files.get(path.slice(start));
  }

  /** The file at the path and all below it, in no particular order. */
  *entries(path = ''): Generator<TreeEntry> {
    const file = this.file(path);
    if (file) yield { path, ...file };
    let folder: TreeFolder | undefined = this.root;
    for (const name of path.split('/').filter(Boolean)) folder = folder?.folders.get(name);
    if (folder) yield* entriesOf(folder, path && `${path}/`);
  }

  /** This tree with some files added, replaced or, where the map names a path without a file, removed. */
  with(changes: ReadonlyMap<string, NewFile | undefined>): ImmutableRevisionTree {
    const draft = new TreeDraft(this.root);
    let { size } = this;
    for (const [given, file] of changes) {
      const path = assertRootedPath(given);
      if (file) size += draft.put(path, recordOf(file)) ? 1 : 0;
      else size -= draft.remove(path) ? 1 : 0;
    }
    const tree = Object.create(ImmutableRevisionTree.prototype) as ImmutableRevisionTree;
    return Object.assign(tree, { root: draft.root, size });
  }
}

/** Records of other trees are taken as they are, so that what is known of them stays known. */
function recordOf(file: NewFile): RevisionFile {
  if (Object.isFrozen(file) && file.mode) return file as RevisionFile;
  const { content, mode = '100644', largeObject } = file;
  return Object.freeze(largeObject ? { content, mode, largeObject } : { content, mode });
}

function* entriesOf(folder: TreeFolder, prefix: string): Generator<TreeEntry> {
  for (const [name, file] of folder.files) yield { path: prefix + name, ...file };
  for (const [name, child] of folder.folders) yield* entriesOf(child, `${prefix}${name}/`);
}

interface DraftFolder extends TreeFolder {
  readonly files: Map<string, RevisionFile>;
  readonly folders: Map<string, TreeFolder>;
}

/** A tree being built. Folders of the tree it begins with are copied before they change. */
class TreeDraft {
  readonly #own = new Set<TreeFolder>();
  readonly root: DraftFolder;

  constructor(base?: TreeFolder) {
    this.root = this.#copyOf(base);
  }

  /** Returns whether the path is new. */
  put(path: string, file: RevisionFile): boolean {
    const names = path.split('/');
    const name = names.pop()!;
    let folder = this.root;
    for (const step of names) folder = this.#enter(folder, step);
    const isNew = !folder.files.has(name);
    folder.files.set(name, file);
    return isNew;
  }

  /** Returns whether there was a file. Folders that it leaves empty vanish with it. */
  remove(path: string): boolean {
    const names = path.split('/');
    const name = names.pop()!;
    const way = [this.root];
    for (const step of names) {
      if (!way.at(-1)!.folders.has(step)) return false;
      way.push(this.#enter(way.at(-1)!, step));
    }
    const removed = way.at(-1)!.files.delete(name);
    while (way.length > 1 && isEmpty(way.pop()!)) way.at(-1)!.folders.delete(names.pop()!);
    return removed;
  }

  #enter(parent: DraftFolder, name: string): DraftFolder {
    const found = parent.folders.get(name);
    if (found && this.#own.has(found)) return found as DraftFolder;
    const folder = this.#copyOf(found);
    parent.folders.set(name, folder);
    return folder;
  }

  #copyOf(folder?: TreeFolder): DraftFolder {
    const copy = { files: new Map(folder?.files), folders: new Map(folder?.folders) };
    this.#own.add(copy);
    return copy;
  }
}

function isEmpty({ files, folders }: TreeFolder): boolean {
  return files.size === 0 && folders.size === 0;
}
