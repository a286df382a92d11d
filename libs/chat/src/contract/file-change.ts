import { isPlainRecord } from '@zorlen/core';

/** What a tool did to a file. The texts let people see it line by line. */
export interface FileChange {
  readonly path: string;
  readonly kind: 'written' | 'deleted';
  /** Absent when a file that wasn't text was deleted. */
  readonly lines?: {
    readonly added: number;
    readonly removed: number;
    readonly before: string;
    readonly after: string;
  };
}

/** The changes that the content of a tool's result tells of. Other makers' agents change several files by one call. */
export function fileChangesOf(content: unknown): FileChange[] {
  const others = isPlainRecord(content) && Array.isArray(content.others) ? content.others : [];
  return [content, ...others].flatMap((one) => fileChangeOf(one) ?? []);
}

function fileChangeOf(content: unknown): FileChange | undefined {
  if (!isPlainRecord(content) || content.success !== true) return undefined;
  const { revision, diffStats } = content;
  if (!isPlainRecord(revision) || typeof revision.path !== 'string') return undefined;
  const isDeleted = revision.digest === 'missing';
  if (!isPlainRecord(diffStats)) {
    return isDeleted ? { path: revision.path, kind: 'deleted' } : undefined;
  }
  const { linesAdded, linesRemoved, originalContent, modifiedContent } = diffStats;
  return {
    path: revision.path,
    kind: isDeleted ? 'deleted' : 'written',
    lines: {
      added: Number(linesAdded),
      removed: Number(linesRemoved),
      before: String(originalContent),
      after: String(modifiedContent),
    },
  };
}
