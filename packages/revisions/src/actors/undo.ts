// Finds the person's last change on a branch and takes it back out of the files as they are now.

import { codeOf, CodedError } from '@zorlen/core';
import type { RevisionRow } from '../contract/history.ts';
import type { CheckoutPlace, RevisionPort, RevisionRecord } from '../contract/port.ts';
import type { RevisionProvenance } from '../contract/provenance.ts';
import type { TreeItem } from '../contract/tree.ts';
import { changesBetween } from '../merge/compare.ts';
import { mergeRevisions } from '../merge/terms.ts';
import type { MergeOptions } from '../merge/trees.ts';
import type { OpsEntry } from '../records/operation-log.ts';
import { inOwnRepositories } from '../saving/own-repositories.ts';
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
  /** All that are taken back with it, the latest first. */
  readonly undone: readonly string[];
  /** Absent where it came to the branch by a merge. */
  readonly row?: RevisionRow | undefined;
  /** The head that the changes were made for. */
  readonly head: string;
  /** What the files are to be. */
  readonly changes: ReadonlyMap<string, TreeItem | undefined>;
}

export interface UndoOptions {
  readonly port: RowPort &
    Pick<
      RevisionPort,
      'diff' | 'divergence' | 'listTree' | 'readContents' | 'readRevision' | 'readTree' | 'renames'
    >;
  readonly operations: Pick<Operations, 'entries'>;
  readonly mergeOptions: MergeOptions;
}

export async function planUndo(
  { port, operations, mergeOptions }: UndoOptions,
  { root, branch, baseRevisionId: head }: CheckoutPlace,
  skip?: string,
): Promise<UndoPlan> {
  const entries = branch === undefined ? [] : await operations.entries();
  for (const { from, to, kind } of undoable(entries, `refs/heads/${branch}`)) {
    if (to === skip || head === undefined) continue;
    // The branch may have been moved elsewhere since.
    const distance = await port.divergence({ head, base: to }).catch(() => undefined);
    if (distance?.behind !== 0) continue;
    const { undone, before } = await wishOf(port, to, from);
    // The state before the change, as if somebody had gone on from the change to there.
    const merge = await mergeRevisions(
      port,
      { base: to, ours: head, theirs: before },
      mergeOptions,
    ).catch(ignoreMissing);
    if (!merge) continue;
    // Edits that are saved just before others' changes come in are noted as "merge", too.
    if (kind === 'merge' && (await port.readRevision(to))?.parents.length !== 1) {
      const message =
        'Your last change on this branch was a merge. Restore an earlier point instead.';
      throw new UndoRefusal('UNDO_PAST_MERGE', message);
    }
    const row = await rowOnLine(port, to, branch);
    const changes = new Map(changesOf(merge, row?.revisionNumber));
    for (const path of inOwnRepositories(root, changes.keys())) changes.delete(path);
    if (changes.size === 0) continue; // somebody has taken it back by hand, or has to do that in a library
    return { revisionId: to, undone, row, head, changes };
  }
  throw new UndoRefusal('NOTHING_TO_UNDO', 'Nothing you did on this branch is left to undo.');
}

/** An agent that had to ask something has several revisions for one wish, and whoever takes it back means them all. */
async function wishOf(
  port: Pick<RevisionPort, 'readRevision'>,
  to: string,
  from: string | undefined,
): Promise<{ readonly undone: readonly string[]; readonly before: string | undefined }> {
  const undone = [to];
  const turnId = turnOf(await port.readRevision(to));
  if (turnId === undefined) return { undone, before: from };
  let before = from;
  while (before !== undefined) {
    const revision = await port.readRevision(before);
    if (turnOf(revision) !== turnId) break;
    undone.push(before);
    before = revision?.parents[0];
  }
  return { undone, before };
}

/** The turn whose work the revision has. What the person had changed before the turn is their own. */
function turnOf(revision: RevisionRecord | undefined): string | undefined {
  const { turnId, turnCut } = (revision?.provenance ?? {}) as Partial<RevisionProvenance>;
  return turnCut === 'result' ? turnId : undefined;
}

/** What a merge changes in the files of the head to take something back. Fails where others have changed the same lines since. */
export function changesOf(
  { recorded, result }: Awaited<ReturnType<typeof mergeRevisions>>,
  revisionNumber?: number,
): ReadonlyMap<string, TreeItem | undefined> {
  if (result.status === 'merged') return changesBetween(recorded.ours, result.tree);
  const message =
    'A later change touched the same lines, so this one can’t be undone. Restore an earlier point instead.';
  throw new UndoRefusal('UNDO_CONFLICT', message, revisionNumber);
}

/** The revision that an undo would take back, unless it can only refuse or only the application's own files changed. */
export async function lastChangeOf(
  options: UndoOptions,
  place: CheckoutPlace,
): Promise<RevisionRow | undefined> {
  try {
    const { row } = await planUndo(options, place);
    return row?.isSetup ? undefined : row;
  } catch (error) {
    if (error instanceof UndoRefusal) return undefined;
    throw error;
  }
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

/** Nobody can take back what this computer no longer holds. */
function ignoreMissing(error: unknown): undefined {
  if (codeOf(error) !== 'UNKNOWN_REVISION') throw error;
}
