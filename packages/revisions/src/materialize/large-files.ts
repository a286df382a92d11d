// Large files, whose bytes come from the project's store and never lie in memory.

import { codeOf } from '@zorlen/core';
import { applyChangesetToProvider, splitChangeset } from '@zorlen/filesystem';
import type { LfsPointer } from '../contract/tree.ts';
import { temporarySiblingOf } from '../records/temporary-siblings.ts';
import { landInLanes, raiseRefusal, type FileChange } from './changes.ts';
import type { TreeWriter } from './landing.ts';
import { changedMeanwhile } from './links.ts';

/** Large files are moved aside before they are replaced, and come from the store. */
export function isLarge({ before, after }: FileChange): boolean {
  return before?.largeObject !== undefined || after?.largeObject !== undefined;
}

export async function removeLargeFiles(
  writer: TreeWriter,
  changes: readonly FileChange[],
  signal: AbortSignal | undefined,
): Promise<void> {
  const removed = changes.filter(({ before }) => before);
  await landInLanes(removed, signal, async ({ path, before }) => {
    if (before!.largeObject) return removeLarge(writer, path, before!.largeObject);
    const preconditions = [{ path, expected: before!.content }];
    const { status } = await writer.deleteFileChecked({ path, preconditions });
    if (status === 'conflict') throw changedMeanwhile(path);
  });
}

/**
 * Reading a large file takes long, so it is moved aside first. What is saved under its name meanwhile is another file.
 */
async function removeLarge(writer: TreeWriter, path: string, { oid }: LfsPointer): Promise<void> {
  const aside = temporarySiblingOf(path, 'backup');
  await writer.rename(path, aside).catch((error: unknown) => {
    throw codeOf(error) === 'ENOENT' ? changedMeanwhile(path) : error;
  });
  const { [aside]: digest } = await writer.hashFiles([aside]);
  if (digest !== oid) {
    if (!(await writer.exists(path))) await writer.rename(aside, path);
    throw changedMeanwhile(path);
  }
  await writer.unlink(aside);
}

export async function createLargeFiles(
  writer: TreeWriter,
  changes: readonly FileChange[],
  signal: AbortSignal | undefined,
): Promise<void> {
  const created = changes.filter(({ after }) => after);
  const entries = created.map(({ path, after }) => {
    const { content, largeObject, mode } = after!;
    // Without a mode, a file gets what the person's own new files get.
    const executable = mode === '100755' && { mode };
    return {
      op: 'write',
      path,
      data: largeObject ?? content,
      create: true,
      ...executable,
    } as const;
  });
  for (const piece of splitChangeset(entries)) {
    signal?.throwIfAborted();
    const { entries: receipts } = await applyChangesetToProvider(writer, { entries: piece });
    raiseRefusal(
      piece.map((entry) => ('path' in entry ? entry.path : '')),
      receipts,
    );
  }
}
