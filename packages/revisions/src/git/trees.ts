import { mapInLanes, keptLastOf } from '@zorlen/core';
import { MissingContentsError, RevisionPortError } from '../contract/errors.ts';
import type { TreeListingEntry } from '../contract/port.ts';
import { type KeptEntry } from '../contract/tree.ts';
import { nameBytes } from '../objects/names.ts';
import { createPace } from '../objects/pace.ts';
import { treeBody, type TreeObjectNode } from '../objects/tree-ids.ts';
import { isRevisionId } from './commits.ts';
import { hasLooseObject, looseObjects, writeLooseObject } from './loose-objects.ts';
import { presentObjects } from './object-batch.ts';
import { recordsOf, textOf } from './output.ts';
import { sharedObjects } from './shared-objects.ts';
import type { GitStore } from './store.ts';
import { isEndless, tooManyFiles } from './tree-sizes.ts';
import { sortEntry } from './sort-entry.ts';

export type TreeListing = ReadonlyMap<string, TreeListingEntry>;

export interface WholeTreeListing {
  readonly files: TreeListing;
  /** By their paths, the contents that tell where they lead. */
  readonly links: ReadonlyMap<string, string>;
  readonly kept: ReadonlyMap<string, KeptEntry>;
}

/** The files of a commit or tree by their paths. */
export async function listTreeOf(store: GitStore, id: string): Promise<TreeListing> {
  return (await listWholeTreeOf(store, id)).files;
}

/** What belongs together asks for the same ones: a merge and its preview, or a save and the one before it. */
const keptListings = 4;

const listingsOf = keptLastOf<GitStore, string, Promise<WholeTreeListing>>(keptListings);

/** Git looks at each file for its size, which takes most of the time. Without sizes, all are 0. */
export async function listWholeTreeOf(
  store: GitStore,
  id: string,
  { hasSizes = true } = {},
): Promise<WholeTreeListing> {
  if (!hasSizes || !isRevisionId(id)) return readListing(store, id, hasSizes);
  const listings = listingsOf(store);
  const listing = listings.get(id) ?? readListing(store, id, hasSizes);
  listings.set(id, listing); // as the latest
  listing.catch(() => listings.delete(id));
  return listing;
}

async function readListing(
  store: GitStore,
  id: string,
  hasSizes: boolean,
): Promise<WholeTreeListing> {
  if (await isEndless(store, id)) {
    const message = `Revision ${id.slice(0, 10)} has ${tooManyFiles}.`;
    throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
  }
  const output = await store.output(['ls-tree', hasSizes ? '-rlz' : '-rz', '--full-tree', id]);
  const files = new Map<string, TreeListingEntry>();
  const links = new Map<string, string>();
  const kept = new Map<string, KeptEntry>();
  for (const record of recordsOf(output)) {
    const tab = record.indexOf('\t');
    const [mode, , oid, size = '0'] = record.toString('latin1', 0, tab).split(/ +/) as [
      KeptEntry['mode'],
      string,
      string,
      string,
    ];
    const path = textOf(record.subarray(tab + 1));
    const file = sortEntry(path, { mode, oid }, { links, kept });
    if (file) files.set(path, { ...file, path, size: Number(size) });
  }
  return { files, links, kept };
}

/** More objects are written into one file, with one wait for the disk. */
const maximumLooseObjects = 64;
const writingLanes = 8;

/**
 * By default Git compares each content with the one before it, to store only what differs. Those are other files here: that
 * takes a third of the time and makes nothing smaller.
 */
export const importContents = ['fast-import', '--quiet', '--done', '--depth=0'];

/**
 * Writes trees and the contents that they name. Only what their parent has is sure to be in the store: other programs may
 * clean up at any time, and remove what no branch has.
 */
export function createTreeWriter(store: GitStore) {
  const writeTrees = async (root: TreeObjectNode, parent: string | undefined): Promise<void> => {
    const shared = await sharedObjects(store, root, parent);
    const { fresh, stored } = await newObjectsOf(root, shared);
    await assertStored(stored);
    await (fresh.length > maximumLooseObjects ? writePacked(fresh) : writeLoose(fresh));
  };

  /** No revision may have had them yet, so the person's own Git may have removed them as left over. */
  const assertStored = async (oids: ReadonlySet<string>): Promise<void> => {
    const isFew = oids.size <= maximumLooseObjects;
    const isLoose = await mapInLanes(isFew ? [...oids] : [], writingLanes, (oid) =>
      hasLooseObject(store.gitFolder, oid),
    );
    const others = [...oids].filter((_oid, index) => !isLoose[index]);
    if ((await presentObjects(store, others)).size < others.length)
      throw new MissingContentsError();
  };

  const writeLoose = async (objects: readonly NewObject[]): Promise<void> => {
    await mapInLanes(objects, writingLanes, async (object) => {
      const body = 'content' in object ? object.content : treeBody(object.entries);
      const type = 'content' in object ? 'blob' : 'tree';
      await writeLooseObject(store.gitFolder, { type, oid: object.oid, body });
    });
  };

  const writePacked = async (objects: readonly NewObject[]): Promise<void> => {
    const loose = await looseObjects(store.gitFolder);
    const oids = objects.map(({ oid }) => oid).filter((oid) => !loose || loose.has(oid));
    const present = await presentObjects(store, oids);
    const missing = objects.filter(({ oid }) => !present.has(oid));
    if (missing.length <= maximumLooseObjects) return writeLoose(missing);
    const blobs = missing.filter((object) => 'content' in object);
    if (blobs.length > 0) {
      await store.output(importContents, { input: importOf(blobs) });
    }
    const trees = missing.filter((object) => 'entries' in object);
    if (trees.length === 0) return;
    const recorded = await store.text(['mktree', '-z', '--batch'], { input: trees.map(linesOf) });
    if (recorded !== trees.map(({ oid }) => oid).join('\n')) {
      throw new RevisionPortError(
        'ENGINE_FAILED',
        'Native Git recorded a tree under an unexpected id.',
      );
    }
  };

  return {
    /** Returns the id of the tree. The revision before, which the store has, tells sooner what is new. */
    async store(root: TreeObjectNode, parent?: string): Promise<string> {
      try {
        await writeTrees(root, parent);
      } catch (error) {
        if (error instanceof RevisionPortError && error.code === 'ENGINE_UNAVAILABLE') throw error;
        await writeTrees(root, undefined); // the store may have lost some of what the parent has
      }
      return root.oid;
    },
  };
}

type NewObject = TreeObjectNode | { readonly oid: string; readonly content: Uint8Array };

interface NewObjects {
  /** What may have to be written. Trees come behind those that they name. */
  readonly fresh: readonly NewObject[];
  /** The ids of contents that should be in the store already. */
  readonly stored: ReadonlySet<string>;
}

async function newObjectsOf(
  root: TreeObjectNode,
  present: ReadonlySet<string>,
): Promise<NewObjects> {
  const objects = new Map<string, NewObject>();
  const stored = new Set<string>();
  const pace = createPace();
  const visit = async (node: TreeObjectNode): Promise<void> => {
    if (present.has(node.oid) || objects.has(node.oid)) return;
    for (const entry of node.entries) {
      if (entry.type === 'tree') await visit(entry.tree);
      else if (present.has(entry.oid)) continue;
      else if (entry.type === 'blob') objects.set(entry.oid, entry);
      else if (entry.type === 'stored') stored.add(entry.oid);
    }
    objects.set(node.oid, node);
    await pace();
  };
  await visit(root);
  return { fresh: [...objects.values()], stored };
}

function* importOf(blobs: readonly { readonly content: Uint8Array }[]): Generator<Uint8Array> {
  let pieces: Uint8Array[] = [];
  let size = 0;
  for (const { content } of blobs) {
    pieces.push(Buffer.from(`blob\ndata ${content.length}\n`), content, lineBreak);
    size += content.length;
    if (size < sentAtOnce) continue;
    yield Buffer.concat(pieces);
    pieces = [];
    size = 0;
  }
  yield Buffer.concat([...pieces, Buffer.from('done\n')]);
}

const sentAtOnce = 256 * 1024; // bytes; each write costs more than to copy some small files
const lineBreak = Buffer.from('\n');

function linesOf({ entries }: TreeObjectNode): Buffer {
  const lines = entries.map(({ mode, oid, name }) => {
    const type = mode === '40000' ? 'tree' : mode === '160000' ? 'commit' : 'blob';
    return `${mode.padStart(6, '0')} ${type} ${oid}\t${name}\0`;
  });
  return nameBytes(`${lines.join('')}\0`);
}
