/*
 * Replaces text in a file without a lock: it reads the bytes, plans the new ones and writes only
 * if the file still holds what was read. When it doesn't, the plan is applied again to the current
 * bytes, up to the limit of attempts. Refusals are returned as results.
 */
import { contentDigestOf } from '@zorlen/core';
import type { ApplyTextEdit } from '@zorlen/filesystem';
import { createFileEditDiffStats } from './diff-stats.ts';
import { refuse } from './refusal.ts';
import { createExactReplacementPlan } from './replacement-plan.ts';
import { editFileMaxBytes, planSnapshot, tooLargeToEdit } from './text-snapshot.ts';

/** How often an edit is planned on a file that others keep changing. */
const ATTEMPTS = 5;

/** Replaces a piece of a text file, and writes only over the bytes that the edit was planned on. */
export const applyClientTextMutation: ApplyTextEdit = async (edit, files) => {
  const { targetFile, expectedDigest } = edit;
  // Asked before reading, so a file that is too large is never loaded.
  const { isDirectory, size } = await files.stat(targetFile);
  if (!isDirectory && size > editFileMaxBytes) return tooLargeToEdit();

  let bytes = await files.readFileBytes(targetFile);
  if (expectedDigest !== undefined && contentDigestOf(bytes) !== expectedDigest) {
    const message = 'Reviewed bytes changed before commit. Read and review the file again.';
    return refuse('editConflict', message);
  }
  // Depends on the edit alone, so one plan serves every attempt.
  const plan = createExactReplacementPlan(edit);
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const planned = planSnapshot(bytes, plan);
    if (!planned.ok) return planned;
    const written = await files.writeFileIfUnchanged(targetFile, bytes, planned.replacementBytes);
    if (written.status === 'committed') {
      return {
        ok: true,
        occurrences: planned.plan.occurrences,
        ...(attempt > 1 && { staleRecovered: true }),
        diffStats: createFileEditDiffStats(planned.snapshot.content, planned.plan.content),
        digest: contentDigestOf(written.committedBytes),
      };
    }
    // The refused write hands over the current bytes, so the next attempt needs no further read.
    bytes = written.currentBytes;
  }
  return refuse('editConflict', `'${targetFile}' keeps changing while it is edited.`);
};
