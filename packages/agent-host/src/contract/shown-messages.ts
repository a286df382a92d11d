// What people see of a chat. A chat may come from somebody else, so an agent is told nothing else in the person's name.

import { isClearedContent } from './cleared-results.ts';
import { HistoryFold } from './history.ts';
import type { ProviderMessage, UserBlock, UserMessage } from './messages.ts';
import { admissionOf } from './project-row.ts';
import type { ChatLogRow, OpaqueRow } from './rows.ts';
import { classifyLogRow } from './classify.ts';
import { isPersonsMessage } from './whose-words.ts';

export interface ShownChange {
  /** The messages that are new, or that take the place of those with their ids. */
  readonly shown: readonly ProviderMessage[];
  /** The ids of those that are gone. */
  readonly takenBack: ReadonlySet<string>;
}

const nothing: ReadonlySet<string> = new Set();

/**
 * Folds the rows of a chat into the messages that its window shows: at least those that a model is sent, and what
 * compaction has taken from the model.
 */
export class ShownMessages {
  readonly #history = new HistoryFold();
  readonly #shown = new Map<string, ProviderMessage>();
  /** The person's messages with which the runs began. They stand there long before an agent has read them. */
  readonly #beginnings = new Map<string, UserMessage>();
  /** The rows that were taken. A log may hold several of a name, and the first one counts. */
  readonly #taken = new Set<string>();
  #currentRunId: string | undefined;

  /** Returns nothing for a row that doesn't count. */
  take(row: ChatLogRow): ShownChange | undefined {
    const name = `${row.sequence} ${row.leaderEpoch}`;
    if (this.#taken.has(name)) return undefined;
    this.#taken.add(name);
    const isRewind =
      row.type === 'history.rewound' || row.type === 'turn.history-projection-committed';
    const before = isRewind ? this.#history.messages : [];
    const isTaken = this.#history.apply(row);
    const takenBack = isRewind ? this.#takeBack(before) : nothing;
    if (row.type === 'run.lifecycle') this.#noteRun(row);
    const shown = [...broughtBy(row, isTaken)];
    for (const message of shown) this.#shown.set(message.id, message);
    const beginning = this.#beginnings.get(this.#currentRunId ?? '');
    if (beginning && !this.#shown.has(beginning.id)) {
      this.#shown.set(beginning.id, beginning);
      shown.push(beginning);
    }
    return { shown, takenBack };
  }

  /** The person's message of a run. Nothing where the chat doesn't show it. */
  wordsOf(runId: string): UserMessage | undefined {
    const beginning = this.#beginnings.get(runId);
    const shown = beginning && this.#shown.get(beginning.id);
    if (!shown || !isPersonsMessage(beginning) || !isPersonsMessage(shown)) return undefined;
    const { qivInternal: _, ...metadata } = beginning.metadata ?? {};
    return {
      id: beginning.id,
      role: 'user',
      content: shownContentOf(shown),
      ...(Object.keys(metadata).length > 0 && { metadata }),
    };
  }

  #noteRun(row: ChatLogRow): void {
    this.#currentRunId = row.runId;
    const admission = admissionOf(row);
    if (admission) this.#beginnings.getOrInsert(row.runId, admission.message);
  }

  #takeBack(before: readonly ProviderMessage[]): ReadonlySet<string> {
    const { messages } = this.#history;
    if (messages.length > before.length) return nothing; // as with nearly every new turn
    const kept = new Set(messages.map(({ id }) => id));
    const gone = new Set(before.map(({ id }) => id).filter((id) => !kept.has(id)));
    for (const id of gone) this.#shown.delete(id);
    return gone;
  }
}

/** The person's message of a run, as its chat shows it. */
export function shownWordsOf(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  runId: string,
): UserMessage | undefined {
  const messages = new ShownMessages();
  for (const row of rows) {
    const classified = classifyLogRow(row);
    if (classified.kind === 'known') messages.take(classified.row);
  }
  return messages.wordsOf(runId);
}

/** What people see of a message of theirs: its texts and its files. Every file is stored before the message is. */
export function shownContentOf({ content }: UserMessage): UserMessage['content'] {
  if (typeof content === 'string' || content.every(isShownBlock)) return content;
  return content.filter(isShownBlock);
}

const isShownBlock = ({ type }: UserBlock): boolean => type === 'text' || type === 'file-ref';

/** `isTaken` tells whether the row has changed the history. Else a model hears nothing of its message. */
function broughtBy(row: ChatLogRow, isTaken: boolean): readonly ProviderMessage[] {
  switch (row.type) {
    case 'message.appended':
    case 'turn.history-projection-committed':
      return isTaken ? [row.message] : [];
    case 'safeguard.recorded':
      return isTaken && row.message ? [row.message] : [];
    case 'history.compacted':
      return [row.summary];
    case 'message.envelope-replaced': {
      const { replacement } = row;
      // The model no longer sees the result, but people do.
      if (replacement.role === 'tool-output' && isClearedContent(replacement.content)) return [];
      // Sessions of outside agents are told anew also when a summary has taken their place.
      return isTaken || replacement.role !== 'user' ? [replacement] : [];
    }
    default:
      return [];
  }
}
