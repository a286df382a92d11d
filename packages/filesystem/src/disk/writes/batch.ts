/*
 * Applies the entries of one phase to a root folder and answers a receipt for each, in the order
 * of the entries. The entries are split into groups by operation, and the groups run in an order
 * that lets later ones use the folders of earlier ones. Writes go to the publisher, each with a
 * function that fills its temporary file; all others are run by applyChanges. That one makes its
 * changes first and syncs the touched folders afterwards, so a receipt can still turn into a
 * failure at the end.
 */
import { join } from 'node:path';
import type { BatchEntry, EntryReceipt, LargeObjectSource } from '@zorlen/types';
import { runBatch } from '../../changes/run-batch.ts';
import { refusal } from '../../errors.ts';
import type { RootFolder } from '../root-folder.ts';
import { syncFolder } from './atomic-write.ts';
import { appendToFile, deleteEntry, makeFolder, moveEntry, type EntryChange } from './entries.ts';
import { fillWithBytes, fillWithCopy, fillWithStream, type Fill } from './fill.ts';
import { failedReceipt, potentiallyApplied } from './outcomes.ts';
import type { Publisher } from './publish.ts';

/**
 * The checked operations work on the same target. Without a store, only writes whose data is a
 * large object fail; the function is called when such a write is filled.
 */
export interface BatchTarget {
  readonly root: RootFolder;
  readonly publisher: Publisher;
  /** Answers the folder of the project's large-object store. */
  readonly largeObjectStore: (() => string) | undefined;
}

type WriteEntry = Extract<BatchEntry, { op: 'write' }>;
type OtherEntry = Exclude<BatchEntry, WriteEntry>;

/**
 * Applies one phase: entries that get along side by side. A receipt says "applied" only once its change is
 * durable, though each folder is synced but once.
 */
export async function applyPhase(
  { root, publisher, largeObjectStore }: BatchTarget,
  entries: readonly BatchEntry[],
  signal?: AbortSignal,
): Promise<EntryReceipt[]> {
  // Filled out of order by place. The four groups take each entry exactly once, so no hole stays.
  const receipts: EntryReceipt[] = [];
  // Runs one group and puts its receipts back at the places of its entries. With append, write,
  // append, the remaining group has places 0 and 2, so its second answer goes to receipts[2]. This
  // needs one answer per entry, in the order of the group.
  const inGroup = async <Entry extends BatchEntry>(
    belongs: (entry: BatchEntry) => entry is Entry,
    apply: (group: Entry[]) => Promise<EntryReceipt[]>,
  ) => {
    const places = Array.from(entries.keys()).filter((place) => belongs(entries[place]!));
    const answers = await apply(entries.filter(belongs));
    for (const [position, place] of places.entries()) receipts[place] = answers[position]!;
  };
  const change = (group: OtherEntry[]) => applyChanges(root, group, signal);
  const write = (group: WriteEntry[]) =>
    publisher.publish(
      group.map((entry) => ({ ...entry, fillTemporary: fillWith(entry, largeObjectStore) })),
      signal,
    );

  // Entries may lie in folders that others of the phase create: folder trees for all, writes for the remaining.
  await inGroup(isFolderTree, change);
  await Promise.all([inGroup(isWrite, write), inGroup(isDelete, change)]);
  // A plain mkdir needs its parent: when the phase also writes new/written, the folder for a mkdir
  // of new/folder is there by now.
  await inGroup(isRemaining, change);
  return receipts;
}

function isWrite(entry: BatchEntry): entry is WriteEntry {
  return entry.op === 'write';
}

function isFolderTree(entry: BatchEntry): entry is OtherEntry {
  return entry.op === 'mkdir' && entry.recursive === true;
}

function isDelete(entry: BatchEntry): entry is OtherEntry {
  return entry.op === 'delete';
}

function isRemaining(entry: BatchEntry): entry is OtherEntry {
  return !isWrite(entry) && !isFolderTree(entry) && !isDelete(entry);
}

/**
 * Picks how a temporary file gets its bytes. A missing store or a bad id is told only when the
 * returned function runs: thrown here, it would fail the whole phase instead of one entry.
 */
export function fillWith(
  { path, data }: Pick<WriteEntry, 'path' | 'data'>,
  largeObjectStore: BatchTarget['largeObjectStore'],
): Fill {
  if (data instanceof Uint8Array) return fillWithBytes(data);
  if (data instanceof Blob) return fillWithStream(data.stream());
  return async (sibling) => {
    if (!largeObjectStore) {
      throw refusal('ENOTSUP', 'this file system has no large-object store', path);
    }
    await fillWithCopy(largeObjectPath(largeObjectStore(), data, path))(sibling);
    return { receipt: { largeObject: data } };
  };
}

/** Where Git LFS keeps an object. */
function largeObjectPath(store: string, { oid }: LargeObjectSource, path: string): string {
  // The id becomes part of a path, so anything but 64 lowercase hex digits is refused, such as one
  // with ../ in it.
  if (!/^[0-9a-f]{64}$/.test(oid)) throw refusal('EINVAL', 'not the id of a large object', path);
  return join(store, oid.slice(0, 2), oid.slice(2, 4), oid);
}

async function applyChanges(
  root: RootFolder,
  entries: readonly OtherEntry[],
  signal: AbortSignal | undefined,
): Promise<EntryReceipt[]> {
  // The key is the receipt object itself, so runBatch has to hand back the same objects. Failed
  // receipts have no folders here and pass the syncing unchanged.
  const touchedFolders = new Map<EntryReceipt, readonly string[]>();
  const receipts = await runBatch(
    entries,
    async (entry) => {
      try {
        // The folders are for the syncing below and stay out of the receipt.
        const { folders, ...facts } = await applyChange(root, entry);
        const receipt: EntryReceipt = { outcome: 'applied', ...facts };
        touchedFolders.set(receipt, folders);
        return receipt;
      } catch (error) {
        return failedReceipt(error, pathOf(entry));
      }
    },
    { signal },
  );

  // Holds promises, not results: the first receipt that needs a folder starts its sync and the
  // others wait for the same one. Ten deletes in one folder cost one sync, and if that fails, all
  // ten receipts tell so.
  const synced = new Map<string, Promise<void>>();
  return Promise.all(
    receipts.map(async (receipt, index) => {
      try {
        for (const folder of touchedFolders.get(receipt) ?? []) {
          await synced.getOrInsertComputed(folder, syncFolder);
        }
        return receipt;
      } catch (error) {
        // The change was made and only its sync failed, so the error is marked: the entry must not
        // pass for one that changed nothing.
        return failedReceipt(potentiallyApplied(error), pathOf(entries[index]!));
      }
    }),
  );
}

function pathOf(entry: OtherEntry): string {
  return entry.op === 'move' ? entry.from : entry.path;
}

function applyChange(root: RootFolder, entry: OtherEntry): Promise<EntryChange> {
  switch (entry.op) {
    case 'append':
      return appendToFile(root, entry);
    case 'delete':
      return deleteEntry(root, entry);
    case 'move':
      return moveEntry(root, entry);
    case 'mkdir':
      return makeFolder(root, entry);
  }
}
