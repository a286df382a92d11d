import { getOwn, isPlainRecord } from '@zorlen/core';
import { isFilterReason } from './refusal-forms.ts';

/** The ends of an answer that the client of Anthropic's form knows, or by whose name the chat is made shorter. */
const knownEnds: ReadonlySet<string> = new Set([
  'end_turn',
  'max_tokens',
  'model_context_window_exceeded',
  'pause_turn',
  'stop_sequence',
  'tool_use',
]);

/** What other servers of that form call them. */
const otherNames: Readonly<Record<string, string>> = {
  length: 'max_tokens',
  tool_calls: 'tool_use',
};

/**
 * Gives the end of an answer a name that the client knows, in place. It takes any other for a failure, and a whole answer
 * would be asked for, and paid, again and again. Filters and errors are failures, and keep their names.
 */
export function nameEnd(event: unknown): void {
  const delta = isPlainRecord(event) && event.type === 'message_delta' ? event.delta : undefined;
  if (!isPlainRecord(delta) || typeof delta.stop_reason !== 'string') return;
  const end = delta.stop_reason.toLowerCase();
  if (end === '' || isFilterReason(end) || end.includes('error')) return;
  delta.stop_reason = knownEnds.has(end) ? end : (getOwn(otherNames, end) ?? 'end_turn');
}

/** Has the thoughts hold what the model says between two steps, in place of a summary of its reasoning. */
export function showRemarks(payload: unknown): unknown {
  if (!isPlainRecord(payload)) return undefined;
  const { thinking, betas } = payload;
  return {
    ...payload,
    thinking: { type: 'adaptive', ...(isPlainRecord(thinking) && thinking), display: 'updates' },
    betas: [...(Array.isArray(betas) ? betas : []), 'thinking-display-updates-2026-08-18'],
  };
}
