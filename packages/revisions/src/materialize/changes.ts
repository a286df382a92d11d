// Changes many files in pieces. Each file is replaced or removed only while it still is what was expected.

import { codeOf, mapInLanes, messageOf } from '@zorlen/core';
import type { CheckedChange } from '@zorlen/filesystem';
import type { EntryReceipt } from '@zorlen/types';
import { FilesBusyError, RevisionPortError } from '../contract/errors.ts';
import type { RevisionFile } from '../contract/tree.ts';
import type { TreeWriter } from './landing.ts';
import { changedMeanwhile } from './links.ts';

export interface FileChange {
  readonly path: string;
  readonly before: RevisionFile | undefined;
  readonly after: RevisionFile | undefined;
}

/** Fails at the first file that isn't as expected. Others may have been changed by then. */
export async function changeFiles(
  writer: TreeWriter,
  changes: readonly FileChange[],
  signal: AbortSignal | undefined,
): Promise<void> {
  await landInLanes(piecesOf(changes), signal, async (piece) => {
    const receipts = await writer.changeFilesChecked(piece.map(checkedChange));
    raiseRefusal(
      piece.map(({ path }) => path),
      receipts,
    );
  });
}

/** Once one fails, no other begins. */
export async function landInLanes<Item>(
  items: readonly Item[],
  signal: AbortSignal | undefined,
  land: (item: Item) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  await mapInLanes(items, landingLanes, async (item) => {
    if (failures.length > 0 || signal?.aborted) return;
    await land(item).catch((error: unknown) => failures.push(error));
  });
  // Only now that nothing is under way any more, the files can be put back.
  if (failures.length > 0) throw failures[0];
  signal?.throwIfAborted();
}

/** While one piece waits for the disk, the next one is written. The volume is flushed twice for each piece. */
const landingLanes = 4;
const maximumPieceFiles = 1024;
const maximumPieceBytes = 8 * 1024 * 1024;

function piecesOf(changes: readonly FileChange[]): FileChange[][] {
  const pieces: FileChange[][] = [];
  let bytes = 0;
  for (const change of changes) {
    const size = (change.before?.content.length ?? 0) + (change.after?.content.length ?? 0);
    const piece = pieces.at(-1);
    if (piece && piece.length < maximumPieceFiles && bytes + size <= maximumPieceBytes) {
      piece.push(change);
      bytes += size;
    } else {
      pieces.push([change]);
      bytes = size;
    }
  }
  return pieces;
}

function checkedChange({ path, before, after }: FileChange): CheckedChange {
  // Without a mode, a file gets what the person's own new files get.
  const isKept = before ? before.mode === after?.mode : after?.mode === '100644';
  return {
    path,
    expected: before?.content ?? null,
    data: after?.content ?? null,
    ...(after && !isKept && { mode: after.mode }),
  };
}

/** Fails when a change didn't happen. */
export function raiseRefusal(paths: readonly string[], receipts: readonly EntryReceipt[]): void {
  const refused = paths.filter(
    (_path, index) => !['applied', 'skipped'].includes(receipts[index]!.outcome),
  );
  const [path, ...others] = refused;
  if (path === undefined) return;
  const { error } = receipts[paths.indexOf(path)]!;
  const tail =
    others.length === 0
      ? ''
      : ` ${others.length} more ${others.length === 1 ? 'file was' : 'files were'} refused: ${others.join(', ')}.`;
  if (codeOf(error) === 'ESTALE') throw changedMeanwhile(path);
  if (codeOf(error) === 'EEXIST' || codeOf(error) === 'EISDIR') {
    const message = `${path} was created while these files were being updated.${tail}`;
    throw new FilesBusyError(message);
  }
  const message = `Writing ${path} did not apply. ${messageOf(error)}${tail}`;
  throw new RevisionPortError('ENGINE_FAILED', message, { cause: error });
}
