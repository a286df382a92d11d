import type { ChatLogRow, ChatLogRowOf, OpaqueRow } from './rows.ts';

/** The paid model calls that may still cost something, without folding the whole log. */
export function openInvocationsIn(
  rows: readonly (ChatLogRow | OpaqueRow)[],
): ChatLogRowOf<'model.invocation-prepared'>[] {
  const open = new Map<string, ChatLogRowOf<'model.invocation-prepared'>>();
  for (const row of rows as readonly ChatLogRow[]) {
    if (row.type === 'model.invocation-prepared') open.set(row.attemptId, row);
    else if (row.type === 'model.invocation-settled') open.delete(row.attemptId);
  }
  return [...open.values()];
}
