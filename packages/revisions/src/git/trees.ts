import type { FileMode } from '@zorlen/types';
import { RevisionPortError } from '../contract/errors.ts';
import type { TreeListingEntry } from '../contract/port.ts';
import type { TreeObjectNode } from '../objects/tree-ids.ts';
import { presentObjects } from './object-batch.ts';
import { decodePath, recordsOf } from './output.ts';
import type { GitStore } from './store.ts';

export type TreeListing = ReadonlyMap<string, TreeListingEntry>;

/** The files of a commit or tree by their paths. */
export async function listTreeOf(store: GitStore, id: string): Promise<TreeListing> {
  const output = await store.output(['ls-tree', '-rlz', '--full-tree', id]);
  const listing = new Map<string, TreeListingEntry>();
  for (const record of recordsOf(output)) {
    const tab = record.indexOf('\t');
    const [mode, type, oid, size] = record.toString('latin1', 0, tab).split(/ +/) as [
      FileMode,
      string,
      string,
      string,
    ];
    if (type !== 'blob' || (mode !== '100644' && mode !== '100755')) {
      throw new RevisionPortError('ENGINE_FAILED', 'A revision tree holds a non-file entry.');
    }
    const path = decodePath(record.subarray(tab + 1));
    if (path === undefined) {
      throw new RevisionPortError(
        'ENGINE_FAILED',
        'A revision tree holds a file whose name is not UTF-8.',
      );
    }
    listing.set(path, { path, oid, mode, size: Number(size) });
  }
  return listing;
}

/** Other programs may clean the store up, so it is asked again after this long. */
const heldObjectsLifetime = 10 * 60 * 1000; // milliseconds

/** Writes trees and the contents that they name. What is in the store is neither sent nor asked for again. */
export function createTreeWriter(store: GitStore) {
  const held = new Set<string>();
  let heldSince = performance.now();
  const forget = () => {
    held.clear();
    heldSince = performance.now();
  };

  const writeTrees = async (root: TreeObjectNode): Promise<void> => {
    if (performance.now() - heldSince > heldObjectsLifetime) forget();
    if (root.entries.length === 0) {
      assertRecorded(await store.text(['mktree', '-z']), [root]);
      return;
    }
    if (held.has(root.oid)) {
      if ((await presentObjects(store, [root.oid])).has(root.oid)) return;
      forget();
    }
    const { blobs, trees } = newObjectsOf(root, held);
    const ids = [...trees.keys(), ...blobs.keys()];
    const present = await presentObjects(store, ids);
    await writeBlobs(
      Array.from(blobs)
        .filter(([oid]) => !present.has(oid))
        .map(([, content]) => content),
    );
    const missing = [...trees.values()].filter(({ oid }) => !present.has(oid));
    if (missing.length > 0) {
      const recorded = await store.text(['mktree', '-z', '--batch'], {
        input: missing.map(textOf),
      });
      assertRecorded(recorded, missing);
    }
    for (const id of ids) held.add(id);
  };

  const writeBlobs = async (contents: readonly Uint8Array[]): Promise<void> => {
    if (contents.length === 0) return;
    await store.output(['fast-import', '--quiet', '--done'], { input: importOf(contents) });
  };

  return {
    forget,

    /** Answers the id of the tree. */
    async store(root: TreeObjectNode): Promise<string> {
      try {
        await writeTrees(root);
      } catch (error) {
        forget();
        if (error instanceof RevisionPortError && error.code === 'ENGINE_UNAVAILABLE') throw error;
        await writeTrees(root); // somebody may have cleaned up the store meanwhile
      }
      return root.oid;
    },
  };
}

/** What may have to be written. Trees come behind those that they name. */
function newObjectsOf(root: TreeObjectNode, held: ReadonlySet<string>) {
  const blobs = new Map<string, Uint8Array>();
  const trees = new Map<string, TreeObjectNode>();
  const visit = (node: TreeObjectNode) => {
    if (held.has(node.oid) || trees.has(node.oid)) return;
    for (const entry of node.entries) {
      if (entry.type === 'tree') visit(entry.tree);
      else if (!held.has(entry.oid)) blobs.set(entry.oid, entry.content);
    }
    trees.set(node.oid, node);
  };
  visit(root);
  return { blobs, trees };
}

function* importOf(contents: readonly Uint8Array[]): Generator<string | Uint8Array> {
  for (const content of contents) {
    yield `blob\ndata ${content.length}\n`;
    yield content;
    yield '\n';
  }
  yield 'done\n';
}

function textOf({ entries }: TreeObjectNode): string {
  const lines = entries.map(({ type, mode, oid, name }) =>
    type === 'tree' ? `040000 tree ${oid}\t${name}\0` : `${mode} blob ${oid}\t${name}\0`,
  );
  return `${lines.join('')}\0`;
}

function assertRecorded(printed: string, trees: readonly TreeObjectNode[]): void {
  if (printed !== trees.map(({ oid }) => oid).join('\n')) {
    throw new RevisionPortError(
      'ENGINE_FAILED',
      'Native Git recorded a tree under an unexpected id.',
    );
  }
}
