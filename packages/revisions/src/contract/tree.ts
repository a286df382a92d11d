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
  /**
   * Set where the bytes lie in the store alone, since many files together might not fit into memory. `content` is empty then:
   * `src/merge/deferred.ts` reads it.
   */
  readonly deferred?: DeferredContent;
  /**
   * Set where lines end with CR and LF on the disk, and with LF alone in revisions. "guessed": if the content looks like a
   * text without CR.
   */
  readonly lineEnds?: 'pairs' | 'guessed';
  /** Set where something else lies on the disk than a revision has: this file. */
  readonly onDisk?: RevisionFile;
}

/** Git's id of a content that the store has, and its length. */
export interface DeferredContent {
  readonly oid: string;
  readonly size: number;
  /** Set where the bytes lie beside the commits, and not under Git's id. */
  readonly beside?: LfsPointer;
}

export interface TreeEntry extends RevisionFile {
  readonly path: string;
}

/** A link. Its content is where it leads. */
export interface RevisionLink {
  readonly mode: '120000';
  readonly content: Uint8Array;
}

/**
 * What the person's own Git has put into a revision, and what only it can change: the commit of a submodule, or a file
 * whose name no path can hold. Each revision has it as the one before.
 */
export interface KeptEntry {
  readonly mode: '160000' | '120000' | FileMode;
  readonly oid: string;
}

/** Whatever a revision can have under a path. */
export type TreeItem = RevisionFile | RevisionLink | KeptEntry;

/** The files of one folder by their names, and beside them what else it has. */
export interface TreeFolder {
  readonly files: ReadonlyMap<string, RevisionFile>;
  readonly others: ReadonlyMap<string, RevisionLink | KeptEntry>;
  readonly folders: ReadonlyMap<string, TreeFolder>;
}

type NewFile = Omit<RevisionFile, 'mode'> & { readonly mode?: FileMode };
type NewItem = NewFile | RevisionLink | KeptEntry;

/**
 * All files of a revision or of a checkout. A changed tree shares every untouched folder with the one before it, and
 * contents are never copied: ids that were computed for one are known for the other. Whoever reads and changes files needn't
 * know of links and submodules: `with` carries them along.
 */
export class ImmutableRevisionTree {
  readonly root: TreeFolder;
  /** How many files it has, and what else there is. */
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
    const { folder, name } = placeIn(this.root, path);
    return folder?.files.get(name);
  }

  /** The file, the link or whatever else is there. */
  item(path: string): TreeItem | undefined {
    const { folder, name } = placeIn(this.root, path);
    return folder?.files.get(name) ?? folder?.others.get(name);
  }

  folder(path: string): TreeFolder | undefined {
    return folderIn(this.root, path);
  }

  /** The file at the path and all below it, in no particular order. */
  *entries(path = ''): Generator<TreeEntry> {
    const file = this.file(path);
    if (file) yield { path, ...file };
    const folder = folderIn(this.root, path);
    if (folder) yield* entriesOf(folder, path && `${path}/`);
  }

  /** What is no file, at the path and below it. */
  *others(path = ''): Generator<[path: string, RevisionLink | KeptEntry]> {
    const { folder: parent, name } = placeIn(this.root, path);
    const other = parent?.others.get(name);
    if (other) yield [path, other];
    const folder = folderIn(this.root, path);
    if (folder) yield* othersOf(folder, path && `${path}/`);
  }

  /** This tree with some files added, replaced or, where the map names a path without a file, removed. So are links. */
  with(changes: ReadonlyMap<string, NewItem | undefined>): ImmutableRevisionTree {
    const draft = new TreeDraft(this.root);
    let { size } = this;
    for (const [given, item] of changes) {
      // The names that no path can hold come from a revision, and are as they are.
      const path = isUnnameable(given) ? given : assertRootedPath(given);
      if (item) size += draft.put(path, recordOf(item)) ? 1 : 0;
      else size -= draft.remove(path) ? 1 : 0;
    }
    const tree = Object.create(ImmutableRevisionTree.prototype) as ImmutableRevisionTree;
    return Object.assign(tree, { root: draft.root, size });
  }
}

function placeIn(
  root: TreeFolder,
  path: string,
): { readonly folder: TreeFolder | undefined; readonly name: string } {
  let folder: TreeFolder | undefined = root;
  let start = 0;
  for (let end = path.indexOf('/'); folder && end >= 0; end = path.indexOf('/', start)) {
    folder = folder.folders.get(path.slice(start, end));
    start = end + 1;
  }
  return { folder, name: path.slice(start) };
}

function folderIn(root: TreeFolder, path: string): TreeFolder | undefined {
  let folder: TreeFolder | undefined = root;
  for (const name of path.split('/').filter(Boolean)) folder = folder?.folders.get(name);
  return folder;
}

/** Whether other programs could make such a name, but no path can hold it. Some are in another encoding (`nameFrom`). */
export function isUnnameable(path: string): boolean {
  return /[\\\u0001-\u001f\u007f\udc80-\udcff]/u.test(path);
}

/** What lies on the disk where a captured tree has the file. */
export function lyingOf<File extends TreeItem | undefined>(item: File): File | RevisionFile {
  return (isFile(item) && item.onDisk) || item;
}

export function isFile(item: TreeItem | undefined): item is RevisionFile {
  return item !== undefined && !isKept(item) && item.mode !== '120000';
}

export function isLink(item: TreeItem | undefined): item is RevisionLink {
  return item?.mode === '120000' && !isKept(item);
}

export function isKept(item: TreeItem | undefined): item is KeptEntry {
  return item !== undefined && 'oid' in item;
}

/** Records of other trees are taken as they are, so that what is known of them stays known. */
function recordOf(item: NewItem): TreeItem {
  if (Object.isFrozen(item) && item.mode) return item as TreeItem;
  if ('oid' in item) return Object.freeze({ mode: item.mode, oid: item.oid });
  if (item.mode === '120000') return Object.freeze({ mode: item.mode, content: item.content });
  const { content, mode = '100644', largeObject, deferred, lineEnds, onDisk } = item;
  return Object.freeze({
    content,
    mode,
    ...(largeObject && { largeObject }),
    ...(deferred && { deferred }),
    ...(lineEnds && { lineEnds }),
    ...(onDisk && { onDisk }),
  });
}

function* othersOf(
  { others, folders }: TreeFolder,
  prefix: string,
): Generator<[path: string, RevisionLink | KeptEntry]> {
  for (const [name, other] of others) yield [prefix + name, other];
  for (const [name, child] of folders) yield* othersOf(child, `${prefix}${name}/`);
}

function* entriesOf(folder: TreeFolder, prefix: string): Generator<TreeEntry> {
  for (const [name, file] of folder.files) yield { path: prefix + name, ...file };
  for (const [name, child] of folder.folders) yield* entriesOf(child, `${prefix}${name}/`);
}

interface DraftFolder extends TreeFolder {
  readonly files: Map<string, RevisionFile>;
  readonly others: Map<string, RevisionLink | KeptEntry>;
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
  put(path: string, item: TreeItem): boolean {
    const names = path.split('/');
    const name = names.pop()!;
    let folder = this.root;
    for (const step of names) folder = this.#enter(folder, step);
    const isReplaced = isFile(item) ? folder.others.delete(name) : folder.files.delete(name);
    const isNew = !isReplaced && !folder.files.has(name) && !folder.others.has(name);
    if (isFile(item)) folder.files.set(name, item);
    else folder.others.set(name, item);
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
    const { files, others } = way.at(-1)!;
    const removed = files.delete(name) || others.delete(name);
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
    const copy = {
      files: new Map(folder?.files),
      others: new Map(folder?.others),
      folders: new Map(folder?.folders),
    };
    this.#own.add(copy);
    return copy;
  }
}

function isEmpty({ files, others, folders }: TreeFolder): boolean {
  return files.size === 0 && others.size === 0 && folders.size === 0;
}
