// Changes many files at once, each only while it still is what was expected. A thread takes the steps that are as usual;
// whatever is unusual about a file is left to the checked operations for one, which also tell what is wrong.
import { join } from 'node:path';
import { assertRootedPath, fileNameOf, parentPathOf } from '@zorlen/core';
import type { EntryReceipt, FileMode } from '@zorlen/types';
import { refusal } from '../../errors.ts';
import type { HeldEntry, RootFolder } from '../root-folder.ts';
import { ThreadPool } from '../thread-pool.ts';
import {
  checkedTargetOf,
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
  type ClaimWriter,
} from './checked.ts';
import { failedReceipt, potentiallyApplied } from './outcomes.ts';
import { temporarySiblingOf } from './siblings.ts';
import type { TargetFolders } from './target-folders.ts';
import { flushVolumes } from './volume-flush.ts';

export interface CheckedChange {
  readonly path: string;
  /** What has to lie there, or null where nothing may. */
  readonly expected: Uint8Array | null;
  /** What is to lie there. Null removes the file. */
  readonly data: Uint8Array | null;
  /** Absent: a file keeps its own, and a new one gets what the person's new files get. */
  readonly mode?: FileMode;
}

/**
 * Returns one receipt for each change, in order. "ESTALE" tells of a file that isn't as expected, and "EEXIST" of one where
 * none was. After the first failure, changes that aren't done yet are skipped. Without any, it only gets ready for more.
 */
export async function changeNodeFilesCheckedWithAuthority(
  provider: object,
  changes: readonly CheckedChange[],
  writer: ClaimWriter,
): Promise<EntryReceipt[]> {
  const { root, publisher } = checkedTargetOf(provider);
  if (changes.length === 0) {
    threads.start();
    void flushEarly(root).catch(() => undefined);
    return [];
  }
  await using folders = publisher.openFolders();
  const planned = await Promise.all(changes.map((change) => stepOf(root, folders, change)));
  const drafted = await writeDrafts(planned.filter((step) => step !== undefined));
  const placed = new Set(await putInPlace(root, drafted, writer));
  const failure = await syncNames(folders, [...placed]).then(
    () => undefined,
    (error: unknown) => potentiallyApplied(error),
  );

  const receipts: EntryReceipt[] = [];
  let hasFailed = failure !== undefined;
  for (const [index, change] of changes.entries()) {
    const step = planned[index];
    const receipt: EntryReceipt =
      step && placed.has(step)
        ? failure
          ? failedReceipt(failure, change.path)
          : applied
        : hasFailed
          ? { outcome: 'skipped' }
          : await changeAlone(provider, change, writer);
    hasFailed ||= receipt.outcome !== 'applied';
    receipts.push(receipt);
  }
  return receipts;
}

/** What other programs have written is out of the way then, when someone waits for our own files to last. */
async function flushEarly(root: RootFolder): Promise<void> {
  using folder = await root.holdFolder('', 'read');
  await flushVolumes([folder]);
}

const applied: EntryReceipt = { outcome: 'applied', kind: 'file' };

interface Step {
  readonly change: CheckedChange;
  readonly folder: HeldEntry;
  /** A path through the held folder. */
  readonly target: string;
  /** Absent when the target is to be removed. */
  readonly draft: string | undefined;
}

/** What the threads can do. Each answers for each of its steps whether it was taken. */
export type WriterCalls = {
  write(drafts: readonly Draft[]): boolean[];
  sync(drafts: readonly string[]): boolean[];
  place(steps: readonly PlaceStep[]): boolean[];
  discard(drafts: readonly string[]): void;
};

export interface Draft {
  readonly target: string;
  readonly draft: string;
  readonly data: Uint8Array;
  readonly mode: FileMode | undefined;
}

export interface PlaceStep extends Pick<Step, 'target' | 'draft'> {
  readonly expected: Uint8Array | null;
}

/** More of them only wait for each other in the file system. */
const mostThreads = 3;
const threads = new ThreadPool<WriterCalls>(
  new URL('many-files-thread.ts', import.meta.url),
  mostThreads,
);

/** To share fewer files between the threads takes longer than one of them needs for all. */
const smallestShare = 64;

/** Has the threads take the steps side by side, so that all are ready for the same flush. */
async function askAll<Item>(
  items: readonly Item[],
  ask: (share: readonly Item[]) => Promise<boolean[] | undefined>,
): Promise<boolean[]> {
  const share = Math.max(smallestShare, Math.ceil(items.length / mostThreads));
  const shares = Array.from({ length: Math.ceil(items.length / share) }, (_, index) =>
    items.slice(index * share, (index + 1) * share),
  );
  const answers = shares.map(async (own) => (await ask(own)) ?? own.map(() => false));
  return (await Promise.all(answers)).flat();
}

/** Fewer files are synced one by one before the volume is flushed. */
const fewFiles = 16;

/** Nothing where the path may not be changed like this. */
async function stepOf(
  root: RootFolder,
  folders: TargetFolders,
  change: CheckedChange,
): Promise<Step | undefined> {
  try {
    const path = assertRootedPath(change.path);
    const parent = parentPathOf(path);
    const folder = await (change.expected ? folders.enter(parent) : folders.prepare(parent));
    const target = root.entryIn(folder, path);
    root.admit(path, join(folder.realPath, fileNameOf(path)), 'mutate');
    return { change, folder, target, draft: change.data ? temporarySiblingOf(target) : undefined };
  } catch {
    return undefined;
  }
}

/** Writes the new contents beside their targets, and makes them last. */
async function writeDrafts(steps: readonly Step[]): Promise<Step[]> {
  const writes = steps.filter(({ draft }) => draft !== undefined);
  const drafts = writes.map(({ change: { data, mode }, target, draft }) => {
    return { target, draft: draft!, data: data!, mode };
  });
  const written = taken(writes, await askAll(drafts, (share) => threads.ask('write', share)));
  const isFlushed = written.length >= fewFiles && (await flushVolumes(foldersOf(written)));
  const paths = written.map(({ draft }) => draft!);
  const lasting = isFlushed
    ? written
    : taken(written, await askAll(paths, (share) => threads.ask('sync', share)));
  const ready = new Set(lasting);
  return steps.filter((step) => step.draft === undefined || ready.has(step));
}

async function putInPlace(
  root: RootFolder,
  steps: readonly Step[],
  writer: ClaimWriter,
): Promise<Step[]> {
  const ready = new Set<Step>();
  try {
    await writer.assertCurrent();
    for (const [folder, own] of Map.groupBy(steps, (step) => step.folder)) {
      const path = parentPathOf(assertRootedPath(own[0]!.change.path));
      if (await root.leadsTo(path, folder)) for (const step of own) ready.add(step);
    }
  } catch (error) {
    ready.clear();
    throw error;
  } finally {
    const left = steps.filter((step) => !ready.has(step)).flatMap(({ draft }) => draft ?? []);
    if (left.length > 0) await threads.ask('discard', left);
  }
  const taking = [...ready];
  const places = taking.map(({ change: { expected }, target, draft }) => {
    return { target, draft, expected };
  });
  return taken(taking, await askAll(places, (share) => threads.ask('place', share)));
}

function taken(steps: readonly Step[], answers: readonly boolean[]): Step[] {
  return steps.filter((_step, index) => answers[index]);
}

function foldersOf(steps: readonly Step[]): HeldEntry[] {
  return [...new Set(steps.map(({ folder }) => folder))];
}

async function syncNames(folders: TargetFolders, steps: readonly Step[]): Promise<void> {
  if (steps.length >= fewFiles && (await flushVolumes(foldersOf(steps)))) return;
  await Promise.all(steps.map(({ target }) => folders.syncName(target)));
}

async function changeAlone(
  provider: object,
  { path, expected, data, mode }: CheckedChange,
  writer: ClaimWriter,
): Promise<EntryReceipt> {
  const input = { path, preconditions: [{ path, expected }] };
  try {
    const { status } = data
      ? await writeNodeFileCheckedWithAuthority(
          provider,
          { ...input, data, ...(mode && { mode }) },
          writer,
        )
      : await deleteNodeFileCheckedWithAuthority(provider, input, writer);
    if (status !== 'conflict') return applied;
    throw expected
      ? refusal('ESTALE', 'the file is not as expected', path)
      : refusal('EEXIST', 'file already exists', path);
  } catch (error) {
    return failedReceipt(error, path);
  }
}
