// Looks only into the folders that matter. Git's own listings of a whole tree take longer the more files there are.

import { RevisionPortError } from '../contract/errors.ts';
import type { TreeListingEntry } from '../contract/port.ts';
import { type KeptEntry } from '../contract/tree.ts';
import { readCommit } from './commits.ts';
import { lookUpObjects } from './object-lookup.ts';
import type { GitStore } from './store.ts';
import { readFolders, type StoredEntry } from './stored-folders.ts';
import type { WholeTreeListing } from './trees.ts';
import { sortEntry } from './sort-entry.ts';

export interface StoredChange {
  /**
   * The full path from the root, with slashes between the folders.
   */
  readonly path: string;
  /** Never folders. One of both sides may lack it. */
  readonly before: StoredEntry | undefined;
  readonly after: StoredEntry | undefined;
}

/** What differs between two revisions. Nothing where the store lacks one. */
export async function storedChanges(
  store: GitStore,
  from: string,
  to: string,
): Promise<StoredChange[] | undefined> {
  const [before, after] = await Promise.all([from, to].map((id) => readCommit(store, id)));
  // Undefined means that a commit was not found, while an empty list means that both have the same
  // files.
  return before && after && changesBetweenTrees(store, before.tree, after.tree);
}

/** What differs between two trees, by their ids. */
export async function changesBetweenTrees(
  store: GitStore,
  from: string,
  to: string,
): Promise<StoredChange[]> {
  // Two folders at the same path. A side without an id reads as empty, so all that the other side
  // has there counts as added or deleted.
  interface Pair {
    readonly prefix: string;
    readonly before: string | undefined;
    readonly after: string | undefined;
  }
  const changes: StoredChange[] = [];
  // Equal ids mean equal contents, so nothing needs to be read.
  let pairs: Pair[] = from === to ? [] : [{ prefix: '', before: from, after: to }];
  while (pairs.length > 0) {
    // One batch for the whole level, however many folders it has.
    const read = await readFolders(
      store,
      pairs.flatMap(({ before, after }) => [before, after]),
    );
    const below: Pair[] = [];
    for (const { prefix, before, after } of pairs) {
      const [known, now] = [read(before), read(after)];
      for (const name of new Set([...known.keys(), ...now.keys()])) {
        const [one, other] = [known.get(name), now.get(name)];
        // An unchanged folder is skipped here with everything below it, unopened. The mode counts
        // as well, since a file that became executable keeps its id.
        if (one?.oid === other?.oid && one?.mode === other?.mode) continue;
        const path = prefix + name;
        const [oldFolder, newFolder] = [one, other].map(folderIn);
        if (oldFolder !== undefined || newFolder !== undefined) {
          below.push({ prefix: `${path}/`, before: oldFolder, after: newFolder });
        }
        // Where a file `a` gives way to a folder with `b`, this records `a` with only a before,
        // and the pair pushed above yields `a/b` with only an after in the next round. Two folders
        // leave both sides undefined, and no change is recorded for the folder itself.
        const change = {
          path,
          before: oldFolder === undefined ? one : undefined,
          after: newFolder === undefined ? other : undefined,
        };
        if (change.before || change.after) changes.push(change);
      }
      // Checked after each pair of folders and not once a level, so the lists can pass a limit by
      // no more than one pair adds. `changes` counts the whole comparison, `below` only the next
      // level.
      if (changes.length > mostChanges.files || below.length > mostChanges.folders) {
        throw new RevisionPortError(
          'UNSUPPORTED_OPERATION',
          'These revisions differ in more files than can be compared.',
        );
      }
    }
    pairs = below;
  }
  // Changes near the root come before deeper ones, so this is not the order of paths.
  return changes;
}

/** A few small objects can make a billion files, in an old revision of somebody else as well. */
const mostChanges = { files: 5_000_000, folders: 1_000_000 };

/** What a tree has at these paths. Without sizes, all are 0. */
export async function listTreeAt(
  store: GitStore,
  treeId: string,
  paths: Iterable<string>,
  { hasSizes = true } = {},
): Promise<WholeTreeListing> {
  const wanted = new Set(paths);
  const found = await entriesAt(store, treeId, wanted);
  const links = new Map<string, string>();
  const kept = new Map<string, KeptEntry>();
  const files: Omit<TreeListingEntry, 'size'>[] = [];
  for (const [path, { mode, oid }] of found) {
    // A wanted path that turns out to be a folder is left out, and what it contains is not listed
    // in its place.
    if (mode === '40000') continue;
    const file = sortEntry(path, { mode, oid }, { links, kept });
    if (file) files.push({ ...file, path });
  }
  const sizes = hasSizes
    ? await lookUpObjects(
        store,
        'info',
        files.map(({ oid }) => oid),
      )
    : [];
  // Sizes belong to files by position, so the ids have to be looked up in the order of `files`.
  // One without an answer gets 0.
  const listed = files.map((file, index) => ({ ...file, size: sizes[index]?.size ?? 0 }));
  return { files: new Map(listed.map((file) => [file.path, file])), links, kept };
}

async function entriesAt(
  store: GitStore,
  treeId: string,
  wanted: ReadonlySet<string>,
): Promise<Map<string, StoredEntry>> {
  const found = new Map<string, StoredEntry>();
  // For `d/e/f` these are `d` and `d/e`. Other folders are never opened, whatever the tree has
  // beside them.
  const onTheWay = foldersAbove(wanted);
  let folders = wanted.size > 0 ? [{ prefix: '', oid: treeId }] : [];
  while (folders.length > 0) {
    const read = await readFolders(
      store,
      folders.map(({ oid }) => oid),
    );
    const below: typeof folders = [];
    for (const { prefix, oid } of folders) {
      for (const [name, entry] of read(oid)) {
        const path = prefix + name;
        // Both conditions can hold for one entry: with `a` and `a/b` wanted, the folder `a` is
        // found and also opened.
        if (wanted.has(path)) found.set(path, entry);
        if (entry.mode === '40000' && onTheWay.has(path)) {
          below.push({ prefix: `${path}/`, oid: entry.oid });
        }
      }
    }
    folders = below;
  }
  return found;
}

function foldersAbove(paths: Iterable<string>): ReadonlySet<string> {
  const folders = new Set<string>();
  for (const path of paths) {
    // Goes from the deepest folder up: `a/b/c` gives `a/b`, then `a`. A slash at the very start
    // names no folder.
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end);
      // A folder that is known already came with all those above it, so the rest of the way can be
      // skipped.
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return folders;
}

/**
 * Links, files and submodules give undefined just as a missing entry does, so only real folders
 * are descended into.
 */
function folderIn(entry: StoredEntry | undefined): string | undefined {
  return entry?.mode === '40000' ? entry.oid : undefined;
}
