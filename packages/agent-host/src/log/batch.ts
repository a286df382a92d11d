/*
 * Cuts one page out of log rows that are already in memory. The request is checked first, and a
 * malformed one throws. A well-formed one that doesn't fit the log is answered with a refusal that
 * tells what the log holds, so callers must look at the status. A reader gets on by passing
 * nextCursor as its next cursor until that reaches endCursor.
 */
import { keyOf } from '../contract/ledger.ts';
import type { ChatLogRow, OpaqueRow, RowKey } from '../contract/rows.ts';
import { EventLogError } from './event-log-error.ts';
import type { LoggedRow } from './parse.ts';

export interface BatchRequest {
  /** The index of the first row wanted. */
  readonly cursor: number;
  readonly limit: number;
  readonly maxBytes?: number | undefined;
  /** The row that the reader holds just before the cursor. */
  readonly last?: RowKey | undefined;
}

export type BatchAnswer =
  | {
      readonly status: 'batch';
      readonly cursor: number;
      readonly nextCursor: number;
      readonly endCursor: number;
      readonly events: readonly (ChatLogRow | OpaqueRow)[];
    }
  | {
      readonly status: 'refused';
      readonly reason: 'cursor-ahead' | 'identity-mismatch';
      readonly expected: { readonly endCursor: number; readonly last?: RowKey };
    };

/** One page of a log. A row that is larger than the byte budget comes alone, so that readers get on. */
export function readEventLogBatch(rows: readonly LoggedRow[], request: BatchRequest): BatchAnswer {
  assertBatchRequest(request);
  const { cursor, limit, maxBytes = Number.POSITIVE_INFINITY, last } = request;
  const endCursor = rows.length;
  if (cursor > endCursor) {
    return { status: 'refused', reason: 'cursor-ahead', expected: { endCursor } };
  }
  if (last) {
    const before = rows[cursor - 1]?.classified.row;
    // A missing row fails the first comparison, so before.sequence is read only from a row that
    // exists. With cursor 0 and a last key this refuses, and expected then has no last.
    if (before?.leaderEpoch !== last.leaderEpoch || before.sequence !== last.sequence) {
      const expected = { endCursor, ...(before && { last: keyOf(before) }) };
      return { status: 'refused', reason: 'identity-mismatch', expected };
    }
  }
  const events: (ChatLogRow | OpaqueRow)[] = [];
  let bytes = 0;
  for (const { classified, byteLength } of rows.slice(cursor, cursor + limit)) {
    bytes += byteLength;
    // With a budget of 100, rows of 40, 50 and 30 bytes give two events, since the third makes
    // 120; nextCursor is then cursor + 2.
    if (bytes > maxBytes && events.length > 0) break;
    events.push(classified.row);
  }
  return { status: 'batch', cursor, nextCursor: cursor + events.length, endCursor, events };
}

/**
 * Zero is a valid cursor. The default of 1 just lets an absent budget pass, as infinity is no safe
 * integer.
 */
function assertBatchRequest({ cursor, limit, maxBytes = 1 }: BatchRequest): void {
  if (!Number.isSafeInteger(cursor) || cursor < 0 || !Number.isSafeInteger(limit) || limit < 1) {
    throw invalid('Event-log cursor and limit must be positive safe integers.');
  }
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1) {
    throw invalid('An event-log byte budget must be a positive safe integer.');
  }
}

const invalid = (message: string) => new EventLogError('EVENT_INVALID', message);
