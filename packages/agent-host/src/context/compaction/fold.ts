/*
 * Goes through a chat's rows from first to last and reduces them to a count of compactions that
 * didn't help and the token anchor that still holds. Nothing is kept between calls, so the rows
 * alone decide the result, and their order matters.
 */
import type { ChatLogRow, OpaqueRow, TokenAnchor } from '../../contract/rows.ts';
import { compactionRefusals } from './errors.ts';

export interface CompactionFold {
  /** Compactions in a row after which the history was still too long. */
  readonly strikes: number;
  readonly anchor?: TokenAnchor;
}

/** What a chat's rows tell of its compactions until now. */
export function compactionFoldOf(rows: readonly (ChatLogRow | OpaqueRow)[]): CompactionFold {
  let strikes = 0;
  let anchor: TokenAnchor | undefined;
  for (const row of rows as readonly ChatLogRow[]) {
    switch (row.type) {
      case 'history.compacted': {
        const { overBudget, summary } = row.details ?? {};
        // Over budget twice gives 2. A compaction within budget, or one with a placeholder, sets
        // it back to 0.
        strikes = overBudget && summary !== 'placeholder' ? strikes + 1 : 0;
        anchor = row.details?.anchor ?? anchor;
        break;
      }
      case 'message.envelope-replaced':
        if (row.details?.tier === 'tool_result_clearing') strikes = 0;
        anchor = row.details?.anchor ?? anchor;
        break;
      case 'message.appended':
        // Only an answer that reports its usage drops the anchor.
        if (row.message.role === 'assistant' && row.message.metadata?.usage) anchor = undefined;
        break;
      case 'run.lifecycle':
        if (row.state === 'failed' && compactionRefusals.has(row.detail?.code ?? '')) strikes = 0;
        break;
      default:
    }
  }
  return { strikes, ...(anchor && { anchor }) };
}
