// The messages that the model is shown, folded from the history rows of a chat.

import { CodedError } from '@zorlen/core';
import type { ProviderMessage } from './messages.ts';
import type { RowBody } from './rows.ts';

export type History = readonly ProviderMessage[];

/** The history after one more row: the very same list when the row changes nothing. */
export function historyAfter(history: History, body: RowBody): History {
  const fold = new HistoryFold(history);
  return fold.apply(body) ? fold.messages : history;
}

/** Folds many rows. A long chat has thousands, so messages are found by their ids and moved in place. */
export class HistoryFold {
  #messages: ProviderMessage[] = [];
  #places = new Map<string, number>();
  #shown: History | undefined;

  constructor(history: History = []) {
    this.#put(history);
  }

  /** The messages until now. The list stays as it is while the fold goes on. */
  get messages(): History {
    this.#shown ??= [...this.#messages];
    return this.#shown;
  }

  /**
   * Fails with "HISTORY_INVALID" when the body would make another message of one that is there, or that the bodies
   * before it bring.
   */
  check(body: RowBody, before: readonly RowBody[] = []): void {
    if (body.type !== 'message.envelope-replaced') return;
    const prior =
      this.#messages[this.#places.get(body.messageId) ?? -1] ??
      before.flatMap(broughtMessage).find(({ id }) => id === body.messageId);
    if (prior) assertSameEnvelopeIdentity(prior, body.replacement, body.messageId);
  }

  /** Whether the body changed anything. */
  apply(body: RowBody): boolean {
    const isChanged = this.#change(body);
    if (isChanged) this.#shown = undefined;
    return isChanged;
  }

  #change(body: RowBody): boolean {
    switch (body.type) {
      case 'message.appended':
        return this.#append(body.message);
      case 'safeguard.recorded':
        return body.action === 'nudge' && body.message !== undefined && this.#append(body.message);
      case 'message.envelope-replaced': {
        const place = this.#places.get(body.messageId);
        if (place === undefined) return false;
        this.#messages[place] = body.replacement;
        return true;
      }
      case 'history.rewound':
        this.#put(this.#retained(body.retainedMessageIds));
        return true;
      case 'turn.history-projection-committed': {
        const { message, retainedMessageIds } = body;
        // A turn that failed before it was committed left the same words under the same id.
        const before = this.#retained(retainedMessageIds).filter(({ id }) => id !== message.id);
        this.#put([...before, message]);
        return true;
      }
      case 'history.compacted': {
        const evicted = new Set([...body.evictedMessageIds, body.summary.id]);
        const first = this.#messages.findIndex(({ id }) => evicted.has(id));
        const kept = this.#messages.filter(({ id }) => !evicted.has(id));
        kept.splice(first < 0 ? kept.length : first, 0, body.summary);
        this.#put(kept);
        return true;
      }
      default:
        return false;
    }
  }

  #append(message: ProviderMessage): boolean {
    if (this.#places.has(message.id)) return false;
    this.#places.set(message.id, this.#messages.length);
    this.#messages.push(message);
    return true;
  }

  #retained(ids: readonly string[]): ProviderMessage[] {
    const kept = new Set(ids);
    return this.#messages.filter(({ id }) => kept.has(id));
  }

  #put(history: History): void {
    this.#messages = [...history];
    this.#places = new Map(history.map(({ id }, place) => [id, place]));
  }
}

function broughtMessage(body: RowBody): readonly ProviderMessage[] {
  return body.type === 'message.appended' ? [body.message] : [];
}

export function assertSameEnvelopeIdentity(
  prior: ProviderMessage,
  replacement: ProviderMessage,
  messageId: string,
): void {
  if (replacement.id !== prior.id || replacement.role !== prior.role) {
    throw broken(messageId, 'message id and role');
  }
  const isSameCall =
    !('toolCallId' in prior && 'toolCallId' in replacement) ||
    (replacement.toolCallId === prior.toolCallId && replacement.toolName === prior.toolName);
  if (!isSameCall) throw broken(messageId, 'tool-call identity');
}

function broken(messageId: string, identity: string): CodedError {
  const message = `Envelope replacement for "${messageId}" must preserve ${identity}.`;
  return new CodedError('HISTORY_INVALID', message);
}
