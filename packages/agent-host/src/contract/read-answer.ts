/*
 * Decides whether the answer to a log read fits the ledger that a page holds, and folds its rows
 * onto it if so. `foldReadAnswer` compares cursors, counts and source first, and `foldBatch` runs
 * only once they agree, since a row folded twice or out of place would spoil the ledger. The new
 * ledger's position then serves as the check for the next answer.
 */
import { classifyLogRow } from './classify.ts';
import { createFold } from './fold.ts';
import { keyOf, type ChatLedger } from './ledger.ts';
import type { ChatReadAnswer } from './reads.ts';

export type FoldedAnswer =
  | {
      readonly kind: 'folded';
      readonly ledger: ChatLedger;
      /** The places of the answer's rows that were new and readable. */
      readonly semanticRowIndices: readonly number[];
    }
  /** The log isn't the one that was folded: read it from the start. */
  | { readonly kind: 'reset'; readonly reason: 'cursor-ahead' | 'identity-mismatch' | 'clamped' }
  | { readonly kind: 'refused'; readonly reason: string }
  /** The answer belongs to another cursor: ask again. */
  | { readonly kind: 'stale' };

type Batch = Extract<ChatReadAnswer, { readonly status: 'batch' }>;

/** Folds what a page has read onto the ledger that it holds. */
export function foldReadAnswer(ledger: ChatLedger, answer: ChatReadAnswer): FoldedAnswer {
  if (answer.status === 'refused') {
    const { reason } = answer;
    const isOtherLog = reason === 'cursor-ahead' || reason === 'identity-mismatch';
    return isOtherLog ? { kind: 'reset', reason } : { kind: 'refused', reason };
  }
  const { cursor, nextCursor, endCursor, events, sourceGeneration } = answer;
  const held = ledger.position;
  // With 10 rows held, an answer at cursor 7 with end 7 and no events means that the log is
  // shorter: reset. One at 7 with events, or at 12, is merely stale.
  if (cursor !== held.cursor) {
    const isShorter = cursor < held.cursor && cursor === endCursor && events.length === 0;
    return isShorter ? { kind: 'reset', reason: 'clamped' } : { kind: 'stale' };
  }
  // Three events from cursor 10 must lead to 13, and the log's end can't lie before that.
  if (nextCursor !== cursor + events.length || endCursor < nextCursor) return { kind: 'stale' };
  // A ledger without a generation takes whichever comes. Once it holds one, an answer that lacks
  // it counts as another source too.
  if (held.sourceGeneration !== undefined && held.sourceGeneration !== sourceGeneration) {
    return { kind: 'reset', reason: 'identity-mismatch' };
  }
  return foldBatch(ledger, answer);
}

function foldBatch(ledger: ChatLedger, answer: Batch): FoldedAnswer {
  const { events, nextCursor, sourceGeneration, sourceHealth } = answer;
  const fold = createFold(ledger);
  const rows = events.map(classifyLogRow);
  // Each row is stepped, in order, for its effect on the fold. The index is kept only where the
  // step returns true.
  const semanticRowIndices = rows.flatMap((row, index) => (fold.stepPhysical(row) ? [index] : []));
  const lastRow = rows.at(-1);
  // An empty batch keeps the key held so far.
  const last =
    lastRow && lastRow.kind !== 'quarantined' ? keyOf(lastRow.row) : ledger.position.last;
  // Both health flags stick: history once broken, or once written by a newer version, stays so
  // through later batches.
  return {
    kind: 'folded',
    semanticRowIndices,
    ledger: {
      ...fold.draft,
      historyIntact: fold.draft.historyIntact && sourceHealth.historyIntact,
      newerHistory: fold.draft.newerHistory || sourceHealth.newerHistory,
      position: {
        cursor: nextCursor,
        ...(last && { last }),
        ...(sourceGeneration !== undefined && { sourceGeneration }),
      },
    },
  };
}
