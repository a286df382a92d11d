/*
 * Writes trees of files as Git commits and reads them back. A write replaces large files by
 * pointers, then stores the large contents, the tree and the commit in that order, so that nothing
 * is stored before what it refers to. A read goes the other way, from the commit to the listing,
 * the blobs and the contents behind pointers. Commits and trees that were just written are
 * remembered per store, which can spare a question to Git when the next summary needs the changes.
 * No branch is moved here: a write ends with the commit and its receipt.
 */
import { mapInLanes } from '@zorlen/core';
import type {
  ReadTreeOptions,
  RecordedConflict,
  RevisionChange,
  RevisionPort,
  RevisionReceipt,
  TreeListingEntry,
} from '../contract/port.ts';
import type { RevisionTrailer } from '../contract/provenance.ts';
import {
  ImmutableRevisionTree,
  type KeptEntry,
  type LfsPointer,
  type RevisionFile,
  type RevisionLink,
} from '../contract/tree.ts';
import { maximumPointerBytes, readLfsPointer } from '../large-objects/pointer.ts';
import { cleanLargeObjects, largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { unreadable, type LargeObjectStore } from '../large-objects/store.ts';
import { withContentsAt } from '../merge/deferred.ts';
import { recordBlobOid } from '../objects/blob-ids.ts';
import { decodeCommit, encodeCommit } from '../objects/commit.ts';
import { authorOf, committerOf, signatureOf } from '../objects/signature.ts';
import { changeIdOf, revisionCommitMessage } from '../objects/trailer.ts';
import { treeObject, type TreeObjectNode } from '../objects/tree-ids.ts';
import { entryOf, readCommit, receiptOf, rememberCommit } from './commits.ts';
import { writeLooseObject } from './loose-objects.ts';
import { readObjects } from './object-batch.ts';
import { recordsOf, textOf } from './output.ts';
import { recordedAmong } from './recorded-contents.ts';
import { type GitStore } from './store.ts';
import { changesIn, kindOfChange } from './queries.ts';
import { listTreeAt } from './stored-trees.ts';
import { othersInTree } from './tree-others.ts';
import { createTreeWriter, listTreeOf, listWholeTreeOf, type TreeListing } from './trees.ts';
import { rememberTree, writtenChanges } from './written-trees.ts';

export interface RevisionStoreParts {
  readonly store: GitStore;
  readonly largeObjects: LargeObjectStore;
  readonly readContents: RevisionPort['readContents'];
  readonly transfer: Pick<RevisionPort, 'fetchLargeObjectsByOid'>;
  readonly ignoresCase: () => Promise<boolean>;
  readonly largeFileKeepers: RevisionPort['largeFileKeepers'];
  /** Called before the first large object goes into the history. */
  readonly onLargeObjects: () => Promise<void>;
}

type RevisionOperations = Pick<
  RevisionPort,
  'readRevision' | 'readTree' | 'listTree' | 'recordedAmong' | 'writeRevision' | 'conflicts'
>;

export function createRevisionStore(parts: RevisionStoreParts): RevisionOperations {
  const { store, largeObjects } = parts;
  const trees = createTreeWriter(store);

  /** The files as they are recorded. What the parents have matters only to files that could be large objects. */
  const recordLargeObjects = async (
    tree: ImmutableRevisionTree,
    parents: readonly string[],
  ): Promise<ImmutableRevisionTree> => {
    // Cleans in up to four passes, each with more knowledge than the last, because the parents'
    // listings and the missing contents cost more to get than a pass.
    const options = { ignoreCase: await parts.ignoresCase(), format: await store.format() };
    let cleaned = cleanLargeObjects(tree, options);
    // Compared by identity: if the first pass hands back the same tree and lacks no contents, no
    // file needs a closer look and the parents are never listed.
    if (cleaned.tree !== tree || cleaned.unread.length > 0) {
      const basis = await Promise.all(parents.map((parent) => listTreeOf(store, parent)));
      const over = { ...options, basis, keepers: await parts.largeFileKeepers() };
      // This pass serves only to find the sizeable files. Which of them are already recorded is
      // looked up next, and the pass after that decides with the answer.
      const { sizeable } = cleanLargeObjects(tree, over);
      const recorded = await recordedAmong(store, sizeable);
      cleaned = cleanLargeObjects(tree, { ...over, recorded });
      if (cleaned.unread.length > 0) {
        // Only the contents that the decision could not do without are fetched, and then the whole
        // tree is cleaned once more.
        const whole = await withContentsAt(parts, tree, cleaned.unread);
        cleaned = cleanLargeObjects(whole, { ...over, recorded });
      }
    }
    if (cleaned.hasLargeObjects) await parts.onLargeObjects();
    // Stored before the tree is returned, so no revision is written with a pointer whose object
    // failed to be stored.
    await storeAll(cleaned.objects, largeObjects);
    return cleaned.tree;
  };

  return {
    async readRevision(revisionId) {
      const commit = await readCommit(store, revisionId);
      if (!commit) return undefined;
      const { id, parents, treeId, provenance, summary } = entryOf(revisionId, commit);
      return { id, parents, treeId, provenance, summary, receipt: receiptOf(id, commit) };
    },

    async listTree(revisionId, { paths } = {}): Promise<TreeListingEntry[]> {
      // Without paths the commit isn't read here. With paths but no such commit, the call falls
      // through to `listTreeOf`, which settles how an unknown revision is answered.
      const commit = paths && (await readCommit(store, revisionId));
      const files = commit
        ? (await listTreeAt(store, commit.tree, paths)).files
        : await listTreeOf(store, revisionId);
      return [...files.values()];
    },

    recordedAmong: (oids) => recordedAmong(store, oids),

    async readTree(revisionId, options = {}) {
      const commit = await readCommit(store, revisionId);
      if (!commit) return undefined;
      // Paths win over `files: false`: the listing is then limited to them, and the files in it
      // are dropped below. Without paths, `files: false` looks only for links and other kept
      // entries. Sizes are not asked for, as the contents are read anyway.
      const { files: listed, ...listing } = options.paths
        ? await listTreeAt(store, commit.tree, options.paths, { hasSizes: false })
        : options.files === false
          ? { files: noFiles, ...(await othersInTree(store, commit.tree)) }
          : await listWholeTreeOf(store, revisionId, { hasSizes: false });
      const entries = options.files === false ? [] : [...listed.values()];
      const links = [...listing.links];
      const { signal } = options;
      // Files and links are read in one batch. Paths with the same content share an id and so one
      // entry in `contents`.
      const oids = [...entries.map(({ oid }) => oid), ...links.map(([, oid]) => oid)];
      const contents = await readObjects(store, oids, 'blob', signal && { signal });
      const format = await store.format();
      if (options.largeObjects !== 'local') {
        // A pointer is a short text, so longer blobs are not even tried. All pointers found are
        // fetched in one call, before any file below looks for its object.
        const small = [...contents.values()].filter(({ length }) => length <= maximumPointerBytes);
        const pointers = small.flatMap((content) => readLfsPointer(content) ?? []);
        await parts.transfer.fetchLargeObjectsByOid(pointers, signal && { signal });
      }
      const files = entries.map(async ({ path, oid, mode }) => {
        // The `!` here and for the links below rests on `readObjects` having returned every id it
        // was asked for.
        const content = contents.get(oid)!;
        recordBlobOid(content, format, oid);
        const pointer = content.length <= maximumPointerBytes ? readLfsPointer(content) : undefined;
        const held = pointer && (await holdLargeObject(largeObjects, pointer, options));
        // `held` stands after `content` so that the real content replaces the pointer's text.
        // Where `held` is empty or names only a large object, the text of the pointer stays.
        return { path, content, ...held, mode };
      });
      const tree = new ImmutableRevisionTree(await Promise.all(files));
      const others = new Map<string, RevisionLink | KeptEntry>(listing.kept);
      for (const [path, oid] of links) {
        // To Git a symbolic link is a blob with mode 120000 that holds the path it points to.
        others.set(path, { mode: '120000', content: contents.get(oid)! });
      }
      return others.size > 0 ? tree.with(others) : tree;
    },

    async writeRevision(revision): Promise<RevisionReceipt> {
      const { tree, parents, provenance, summary, conflict, commitAuthor } = revision;
      const recorded =
        revision.largeObjects === false ? tree : await recordLargeObjects(tree, parents);
      const objectFormat = await store.format();
      const root = await treeObject(recorded, objectFormat);
      // Has to come before the summary and the commit: `changesFrom` may let Git compare this tree
      // by its id, and the commit names it.
      const treeId = await trees.store(root, parents[0]);
      const trailer: RevisionTrailer = {
        parents,
        provenance,
        summary:
          typeof summary === 'function'
            ? summary(await changesFrom(store, parents[0], root))
            : summary,
      };
      // Both signatures take the time from the provenance, not from the clock. A `commitAuthor`
      // replaces the author alone; the committer still follows from the actor.
      const { actor, createdAt } = provenance;
      const { oid, body } = encodeCommit({
        objectFormat,
        tree: treeId,
        parents,
        author: signatureOf(commitAuthor ?? authorOf(actor), createdAt),
        committer: signatureOf(committerOf(actor), createdAt),
        message: revisionCommitMessage(trailer),
        changeId: changeIdOf(objectFormat, treeId, trailer),
        ...(conflict && { conflictedTrees: conflict.trees, conflictLabels: conflict.labels }),
      });
      await writeLooseObject(store.gitFolder, { type: 'commit', oid, body });
      // Decoded from the very bytes that were written, so the receipt and the remembered commit
      // agree with what a later read finds.
      const commit = decodeCommit(body);
      rememberCommit(store, oid, commit);
      if (revision.largeObjects !== false) rememberTree(store, oid, root);
      return receiptOf(oid, commit);
    },

    async conflicts(revisionId): Promise<RecordedConflict | undefined> {
      const commit = await readCommit(store, revisionId);
      if (!commit?.conflictedTrees) return undefined;
      return { trees: commit.conflictedTrees, labels: commit.conflictLabels ?? [] };
    },
  };
}

const noFiles: TreeListing = new Map();

/** What differs from the first parent. */
async function changesFrom(
  store: GitStore,
  parent: string | undefined,
  tree: TreeObjectNode,
): Promise<RevisionChange[]> {
  // A first revision yields no changes, rather than every file as added.
  if (parent === undefined) return [];
  const written = writtenChanges(store, parent, tree);
  if (written) {
    return written.map(kindOfChange);
  }
  // Without rename detection a moved file shows as one deletion and one addition. `-z` keeps Git
  // from quoting unusual paths.
  const wanted = ['-r', '-z', '--no-renames', '--name-status'];
  const output = await store.output(['diff-tree', ...wanted, parent, tree.oid]);
  return changesIn(Array.from(recordsOf(output), textOf));
}

async function storeAll(
  objects: ReadonlyMap<string, Uint8Array>,
  largeObjects: LargeObjectStore,
): Promise<void> {
  await mapInLanes([...objects], storedAtOnce, async ([oid, content]) => {
    // Content that is already held, for instance from an earlier revision, is not written again.
    const isHeld = await largeObjects.holds({ oid, size: content.length });
    if (!isHeld) await largeObjects.add(() => inOnePiece(content));
  });
}

/** Objects that are stored side by side. Each waits for the disk most of its time. */
const storedAtOnce = 8;

async function* inOnePiece(content: Uint8Array): AsyncGenerator<Uint8Array> {
  yield content;
}

/** What stands in a tree for a pointer that a revision records. */
async function holdLargeObject(
  largeObjects: LargeObjectStore,
  pointer: LfsPointer,
  { largeObjects: reading }: ReadTreeOptions,
): Promise<Partial<RevisionFile>> {
  // With "local", an object that isn't here is no failure: the empty answer leaves the pointer as
  // the file's content. Any other reading insists that the object is stored, and "stored" asks for
  // no more than that.
  if (reading === 'local') {
    if (!(await largeObjects.holds(pointer))) return {};
  } else {
    await largeObjects.assertStored(pointer);
    if (reading === 'stored') return {};
  }
  // Larger objects are passed on as pointers and not loaded into memory. One of exactly the
  // threshold is still read.
  if (pointer.size > largeObjectThresholdBytes) return { largeObject: pointer };
  const content = await largeObjects.read(pointer);
  // The object can have gone since it was looked up. Failing here keeps the pointer's text from
  // passing for the content.
  if (!content) throw unreadable(undefined);
  return { content };
}
