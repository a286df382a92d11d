// Finds the person's last change on a branch and takes it back out of the files as they are now.

import { CodedError } from '@zorlen/core';
import type { CheckoutPlace, RevisionEntry, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { differingPaths } from '../merge/compare.ts';
import { mergeRevisionTrees, type MergeOptions } from '../merge/trees.ts';
import type { OpsEntry } from '../records/operation-log.ts';
import type { Operations } from './operations.ts';
import { rowOnLine, type RowPort } from './rows.ts';

/** A change that can't be taken back, with its place on the branch. */
class UndoRefusal extends CodedError {
  readonly revisionNumber?: number;

  constructor(code: string, message: string, revisionNumber?: number) {
    super(code, message);
    if (revisionNumber !== undefined) this.revisionNumber = revisionNumber;
  }
}

export interface UndoPlan {
  /** The revision that is taken back. */
  readonly revisionId: string;
  readonly revisionNumber?: number | undefined;
  /** The head that the changes were made for. */
  readonly head: string;
  /** What the files are to be. */
  readonly changes: ReadonlyMap<string, RevisionFile | undefined>;
}

export interface UndoOptions {
  readonly port: RowPort & Pick<RevisionPort, 'diff' | 'readTree' | 'divergence'>;
  readonly operations: Pick<Operations, 'entries'>;
  readonly mergeOptions: MergeOptions;
}

export async function planUndo(
  { port, operations, mergeOptions }: UndoOptions,
  { branch, baseRevisionId: head }: CheckoutPlace,
  skip?: string,
): Promise<UndoPlan> {
  const entries = branch === undefined ? [] : await operations.entries();
  for (const { from, to, kind } of undoable(entries, `refs/heads/${branch}`)) {
    if (to === skip || head === undefined) continue;
    // The branch may have been moved elsewhere since.
    const distance = await port.divergence({ head, base: to }).catch(() => undefined);
    if (distance?.behind !== 0) continue;
    const changes = await port.diff(from === undefined ? { to } : { from, to });
    const paths = changes.map(({ path }) => path);
    const read = (id: string) => port.readTree(id, { paths, largeObjects: 'local' });
    const [result, current, before] = await Promise.all([
      read(to),
      read(head),
      from === undefined ? new ImmutableRevisionTree() : read(from),
    ]);
    if (!result || !current || !before) continue;
    if (kind === 'merge') {
      const message =
        'Your last change on this branch was a merge. Restore an earlier point instead.';
      throw new UndoRefusal('UNDO_PAST_MERGE', message);
    }
    const merge = mergeRevisionTrees(result, current, before, mergeOptions);
    const revisionNumber = (await rowOnLine(port, to, branch))?.revisionNumber;
    if (merge.status === 'conflicted') {
      const message =
        'A later change touched the same lines, so this one can’t be undone. Restore an earlier point instead.';
      throw new UndoRefusal('UNDO_CONFLICT', message, revisionNumber);
    }
    const undone = differingPaths(current, merge.tree);
    if (undone.length === 0) continue; // somebody has taken it back by hand
    const files = new Map(undone.map((path) => [path, merge.tree.file(path)]));
    return { revisionId: to, revisionNumber, head, changes: files };
  }
  throw new UndoRefusal('NOTHING_TO_UNDO', 'Nothing you did on this branch is left to undo.');
}

/** The person's changes that still hold, newest first. */
export function undoable(
  entries: readonly OpsEntry[],
  ref: string,
): (OpsEntry & { readonly to: string })[] {
  const undone = new Set<string>();
  return entries.toReversed().flatMap((entry) => {
    const { to, undoes, kind } = entry;
    if (entry.ref !== ref || to === undefined || kind === 'move' || undone.has(to)) return [];
    if (undoes === undefined) return [{ ...entry, to }];
    undone.add(undoes);
    return [];
  });
}

type HistoryEntry = Pick<RevisionEntry, 'id' | 'parents' | 'provenance'>;

/**
 * The restore that took back what lies between the base and the head, if there was one. Whoever merges the base's other
 * descendants would bring that in again.
 */
export function undoneHistoryOf(
  entries: readonly HistoryEntry[],
  head: string,
  base: string,
): { readonly restoreId: string; readonly restoredFrom: string } | undefined {
  const known = new Map(entries.map((entry) => [entry.id, entry]));
  const historyOf = (start: string) => {
    const found = new Set([start]);
    for (const id of found) for (const parent of known.get(id)?.parents ?? []) found.add(parent);
    return found;
  };
  const before = historyOf(base);
  for (let id: string | undefined = head; id !== undefined && !before.has(id);) {
    const entry = known.get(id);
    const { provenance } = entry ?? {};
    const restoredFrom = provenance?.actor && provenance.restoredFrom;
    if (restoredFrom !== undefined) {
      return historyOf(restoredFrom).has(base) ? undefined : { restoreId: id, restoredFrom };
    }
    id = entry?.parents[0];
  }
  return undefined;
}
