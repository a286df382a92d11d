import { isPlainRecord } from '@zorlen/core';
import type { ReadableRow } from './classify.ts';
import { userMessageSchema } from './messages.ts';
import { rewindSchema } from './row-schemas.ts';
import {
  isHistoryType,
  type Admission,
  type ChatLogRow,
  type ChatLogRowOf,
  type OpaqueRow,
  type Rewind,
} from './rows.ts';

/** How a row is given to whoever keeps a view of the chat of its own. */
export type ProjectedRow =
  | {
      readonly kind: 'opaque';
      readonly row: OpaqueRow;
      readonly type: string;
      readonly affectsHistory: boolean;
    }
  /** `effect` is the row less what can't be relied on. */
  | { readonly kind: 'known'; readonly row: ChatLogRow; readonly effect: ChatLogRow };

/** For those who keep a view of a chat of their own, as a search or a list would. */
export function projectLogRow({ kind, row }: ReadableRow): ProjectedRow {
  if (kind === 'opaque') {
    return { kind, row, type: row.type, affectsHistory: isHistoryType(row.type) };
  }
  return { kind, row, effect: row.type === 'run.lifecycle' ? reliablePartOf(row) : row };
}

/** The admission of an "admitted" row, if this version understands it. */
export function admissionOf(row: ChatLogRow): Admission | undefined {
  if (row.type !== 'run.lifecycle' || row.state !== 'admitted') return undefined;
  const admission: unknown = row.admission;
  if (!isPlainRecord(admission)) return undefined;
  const { kind, turnId, rewind } = admission;
  const message = userMessageSchema.safeParse(admission.message).data;
  if ((kind !== 'qiv' && kind !== 'external') || !message || turnId !== message.id)
    return undefined;
  const isRewind = rewindSchema.safeParse(rewind).success;
  return { kind, turnId, message, ...(isRewind && { rewind: rewind as Rewind }) };
}

function reliablePartOf(row: ChatLogRowOf<'run.lifecycle'>): ChatLogRow {
  const { admission: _, stopReason, ...rest } = row as typeof row & Record<string, unknown>;
  const admission = admissionOf(row);
  return {
    ...rest,
    ...(admission && { admission }),
    ...(typeof stopReason === 'string' && { stopReason }),
  } as ChatLogRow;
}
