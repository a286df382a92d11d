import type { FileMode } from '@zorlen/types';
import type { ObjectFormat } from '../contract/port.ts';
import type { ImmutableRevisionTree, KeptEntry, TreeFolder } from '../contract/tree.ts';
import { blobOid, createBlobHashing } from './blob-ids.ts';
import { nameBytes } from './names.ts';
import { encodeObject } from './object-format.ts';

/** A folder as Git stores it. */
export interface TreeObjectNode {
  readonly oid: string;
  /** In Git's order. */
  readonly entries: readonly TreeObjectEntry[];
}

export type TreeObjectEntry =
  | {
      readonly type: 'blob';
      readonly name: string;
      readonly mode: FileMode | '120000';
      readonly oid: string;
      readonly content: Uint8Array;
    }
  /** A file whose content was stored before. */
  | {
      readonly type: 'stored';
      readonly name: string;
      readonly mode: FileMode;
      readonly oid: string;
    }
  /** Its object is in the store already, or in that of a submodule. */
  | {
      readonly type: 'kept';
      readonly name: string;
      readonly mode: KeptEntry['mode'];
      readonly oid: string;
    }
  | {
      readonly type: 'tree';
      readonly name: string;
      readonly mode: '40000';
      readonly oid: string;
      readonly tree: TreeObjectNode;
    };

/** Trees share the folders that they have in common, so a changed file costs only the folders above it. */
const known: Readonly<Record<ObjectFormat, WeakMap<TreeFolder, TreeObjectNode>>> = {
  sha1: new WeakMap(),
  sha256: new WeakMap(),
};

/** The id that Git gives the tree. For trees whose contents were hashed, or small ones: it holds the thread. */
export function revisionTreeId(tree: ImmutableRevisionTree, format: ObjectFormat): string {
  return objectOf(tree.root, format).oid;
}

/** The id that Git gives a file or a folder of the tree. */
export function itemId(
  tree: ImmutableRevisionTree,
  path: string,
  format: ObjectFormat,
): string | undefined {
  const folder = tree.folder(path);
  if (folder) return objectOf(folder, format).oid;
  const file = tree.file(path);
  return file && (file.deferred?.oid ?? blobOid(file.content, format));
}

/** The tree as Git stores it. Other work of the thread goes on meanwhile. */
export async function treeObject(
  tree: ImmutableRevisionTree,
  format: ObjectFormat,
): Promise<TreeObjectNode> {
  const hashing = createBlobHashing();
  const visit = async (folder: TreeFolder): Promise<void> => {
    if (known[format].has(folder)) return;
    for (const child of folder.folders.values()) await visit(child);
    for (const { content, deferred } of folder.files.values()) {
      if (!deferred) await hashing.blobOid(content, format);
    }
    objectOf(folder, format);
  };
  await visit(tree.root);
  return objectOf(tree.root, format);
}

function objectOf(folder: TreeFolder, format: ObjectFormat): TreeObjectNode {
  return known[format].getOrInsertComputed(folder, () => {
    const entries: TreeObjectEntry[] = [];
    for (const [name, { mode, content, deferred }] of folder.files) {
      entries.push(
        deferred
          ? { type: 'stored', name, mode, oid: deferred.oid }
          : { type: 'blob', name, mode, oid: blobOid(content, format), content },
      );
    }
    for (const [name, other] of folder.others) {
      if ('oid' in other) {
        entries.push({ type: 'kept', name, ...other });
      } else {
        entries.push({ type: 'blob', name, ...other, oid: blobOid(other.content, format) });
      }
    }
    for (const [name, child] of folder.folders) {
      const tree = objectOf(child, format);
      entries.push({ type: 'tree', name, mode: '40000', oid: tree.oid, tree });
    }
    const sorted = inGitOrder(entries);
    const body = treeBody(sorted);
    return { oid: encodeObject('tree', body, format).oid, entries: sorted };
  });
}

/** The content of a tree object. */
export function treeBody(entries: readonly TreeObjectEntry[]): Buffer {
  return Buffer.concat(
    entries.flatMap(({ mode, name, oid }) => [
      nameBytes(`${mode} ${name}\0`),
      Buffer.from(oid, 'hex'),
    ]),
  );
}

/** Sorts by the bytes of the names, those of folders as if they ended with a slash. */
function inGitOrder(entries: readonly TreeObjectEntry[]): TreeObjectEntry[] {
  return entries
    .map((entry) => ({
      entry,
      key: bytesOf(entry.type === 'tree' ? `${entry.name}/` : entry.name),
    }))
    .toSorted((one, other) => (one.key < other.key ? -1 : 1))
    .map(({ entry }) => entry);
}

/** A text that sorts as the bytes of the name do: one character for each of them. */
export function bytesOf(name: string): string {
  return /^[\0-\x7f]*$/.test(name) ? name : nameBytes(name).toString('latin1');
}
