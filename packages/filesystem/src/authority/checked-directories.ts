/*
 * Creates or removes a single folder after comparing the disk with what the change needs. Both
 * operations check the signal and the claim, observe paths under one shared budget and answer with
 * conflicts where the findings don't fit. Otherwise `apply` checks signal and claim again and
 * hands the provider one change. Conflicts are ordinary results, while an abort, a lost claim, an
 * exceeded limit or a failed write throws.
 */
import { assertRootedPath, joinRootedPath, parentPathOf } from '@zorlen/core';
import type { BatchEntry } from '@zorlen/types';
import type { NodeFsProvider } from '../disk/provider.ts';
import type { ClaimWriter } from '../disk/writes/checked.ts';
import { FileSystemError, withCheckedWriteApplicationState } from '../errors.ts';
import { checkedRenameLimits, observeBounded, type Observation } from './bounded-observation.ts';

export interface CheckedDirectoryChange {
  readonly path: string;
  readonly signal: AbortSignal;
}

/**
 * A conflict is answered before anything is handed to the provider, so this operation has changed
 * nothing then.
 */
export type CheckedDirectoryResult =
  | { readonly status: 'applied' }
  | { readonly status: 'conflict'; readonly conflicts: readonly DirectoryConflict[] };

export interface DirectoryConflict {
  readonly path: string;
  readonly actual: Observation;
}

/** Creates one folder where nothing is, in a folder that exists. */
export async function mkdirChecked(
  provider: NodeFsProvider,
  writer: ClaimWriter,
  { path, signal }: CheckedDirectoryChange,
): Promise<CheckedDirectoryResult> {
  signal.throwIfAborted();
  const rooted = assertRootedPath(path);
  await writer.assertCurrent();
  // Target and parent draw on the same budget, so their sizes count together.
  const budget = { bytes: checkedRenameLimits.bytes, from: rooted };
  const found = await observeBounded(provider, rooted, budget);
  // An existing folder is a conflict too, so repeating a successful call does not answer 'applied'
  // again.
  if (found !== null) return conflict({ path: rooted, actual: found });
  const parent = parentPathOf(rooted);
  const above = await observeBounded(provider, parent, budget);
  // With no 'lib', creating 'lib/new' reports 'lib' with null: missing parents are not created. A
  // link in the parent's place is a conflict as well.
  if (above !== 'directory') return conflict({ path: parent, actual: above });
  return apply(provider, writer, signal, { op: 'mkdir', path: rooted });
}

/** Removes a folder that is empty; its content is answered as conflicts. */
export async function rmdirChecked(
  provider: NodeFsProvider,
  writer: ClaimWriter,
  { path, signal }: CheckedDirectoryChange,
): Promise<CheckedDirectoryResult> {
  signal.throwIfAborted();
  const rooted = assertRootedPath(path);
  // The root can't be removed, whatever it holds, so this is settled before the claim or the disk
  // is asked.
  if (rooted === '') throw new FileSystemError('EINVAL', "EINVAL: invalid argument, rmdir ''");
  await writer.assertCurrent();
  const budget = { bytes: checkedRenameLimits.bytes, from: rooted };
  const found = await observeBounded(provider, rooted, budget);
  if (found !== 'directory') return conflict({ path: rooted, actual: found });

  // The listing has limits of its own and doesn't draw on `budget`; more than 10,000 entries are
  // too many even if all are empty.
  const children = await provider.listBounded(rooted, {
    maximumEntries: checkedRenameLimits.entries,
    maximumBytes: checkedRenameLimits.bytes,
  });
  const conflicts: DirectoryConflict[] = [];
  for (const { name } of children) {
    const child = joinRootedPath(rooted, name);
    // Children are observed one by one, and files bring their bytes, which the shared budget
    // bounds in sum. A child that vanished since the listing still counts as a conflict, with
    // null.
    conflicts.push({ path: child, actual: await observeBounded(provider, child, budget) });
  }
  if (conflicts.length > 0) return conflict(...conflicts);
  return apply(provider, writer, signal, { op: 'delete', path: rooted, kind: 'dir' });
}

function conflict(...conflicts: DirectoryConflict[]): CheckedDirectoryResult {
  return { status: 'conflict', conflicts };
}

/** The claim may have been lost while the disk was looked at. */
async function apply(
  provider: NodeFsProvider,
  writer: ClaimWriter,
  signal: AbortSignal,
  change: BatchEntry,
): Promise<CheckedDirectoryResult> {
  signal.throwIfAborted();
  await writer.assertCurrent();
  const [receipt] = await provider.applyBatch([change]);
  if (receipt?.outcome === 'applied') return { status: 'applied' };
  // No receipt at all ends here too. This must throw rather than answer a conflict, because the
  // disk may have changed by now.
  throw withCheckedWriteApplicationState(receipt?.error, 'potentially-applied');
}
