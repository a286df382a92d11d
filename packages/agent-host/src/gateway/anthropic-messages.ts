import { getOwn, isPlainRecord } from '@zorlen/core';

/** The ends of an answer that the client of Anthropic's form knows, or that are told as failures by their names. */
const knownEnds: ReadonlySet<string> = new Set([
  'end_turn',
  'max_tokens',
  'model_context_window_exceeded', // the chat is made shorter then
  'pause_turn',
  'refusal',
  'sensitive',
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
 * would be asked for, and paid, again and again.
 */
export function nameEnd(event: unknown): void {
  const delta = isPlainRecord(event) && event.type === 'message_delta' ? event.delta : undefined;
  if (!isPlainRecord(delta) || typeof delta.stop_reason !== 'string') return;
  if (delta.stop_reason === '' || knownEnds.has(delta.stop_reason)) return;
  delta.stop_reason = getOwn(otherNames, delta.stop_reason) ?? 'end_turn';
}
