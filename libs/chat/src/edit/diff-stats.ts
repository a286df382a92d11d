import type { TextEditResult } from '@zorlen/filesystem';
import { diffLines } from 'diff';

export type DiffStats = TextEditResult['diffStats'];

/** Added and removed lines. Texts that differ in more of them take seconds to compare. */
const maximumEditLength = 4000;

export function createFileEditDiffStats(
  originalContent: string,
  modifiedContent: string,
): DiffStats {
  const changes = diffLines(originalContent, modifiedContent, {
    maxEditLength: maximumEditLength,
  });
  const linesOf = (kind: 'added' | 'removed') =>
    changes?.reduce((sum, change) => sum + (change[kind] ? change.count : 0), 0);
  return {
    linesAdded: linesOf('added') ?? piecesAtLineFeeds(modifiedContent),
    linesRemoved: linesOf('removed') ?? piecesAtLineFeeds(originalContent),
    originalContent,
    modifiedContent,
  };
}

/** The number of pieces is one more than there are line feeds. */
export function piecesAtLineFeeds(text: string): number {
  return text.split('\n').length;
}
