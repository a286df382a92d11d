import { canonicalJson, codeOf, messageOf } from '@zorlen/core';
import { classifyLogRow, type ReadableRow } from '../contract/classify.ts';
import { describeInvalidRow } from '../contract/describe-row.ts';
import { HistoryFold, type History } from '../contract/history.ts';
import { keyOf, type LogAnomaly } from '../contract/ledger.ts';
import { isHistoryType, type ChatLogRow, type OpaqueRow, type RowKey } from '../contract/rows.ts';
import { EventLogError } from './event-log-error.ts';

/** Tells new rows from repeated ones, and keeps the messages that the rows make up. */
export class EventLogReducer {
  readonly anomalies: LogAnomaly[] = [];
  readonly #rows = new Map<string, ChatLogRow | OpaqueRow>();
  readonly #history = new HistoryFold();
  #isIntact = true;

  /** False once a row couldn't be applied. The log can still be read, and the chat can't be run. */
  get historyIntact(): boolean {
    return this.#isIntact;
  }

  get messages(): History {
    return this.#history.messages;
  }

  /** The rows that the log doesn't hold yet. Fails where one may not be written. Nothing changes before the commit. */
  prepare(candidates: readonly unknown[]): {
    readonly events: readonly ChatLogRow[];
    readonly commit: () => void;
  } {
    const events = new Map<string, ChatLogRow>();
    for (const candidate of candidates) {
      const row = this.#read(candidate);
      const held = this.#rows.get(nameOf(row)) ?? events.get(nameOf(row));
      if (held && !isSameRow(held, row)) {
        throw invalid(`the log holds another row as number ${row.sequence} of this leader.`);
      }
      if (held) continue;
      this.#history.check(row, [...events.values()]);
      events.set(nameOf(row), row);
    }
    return {
      events: [...events.values()],
      commit: () => events.forEach((row) => this.#take({ kind: 'known', row })),
    };
  }

  #read(candidate: unknown): ChatLogRow {
    const classified = classifyLogRow(candidate);
    // This version would write what it can't read itself, and the chat could never be run again.
    if (classified.kind !== 'known') {
      const hasEnvelope = classified.kind === 'opaque';
      throw invalid(hasEnvelope ? describeInvalidRow(candidate) : 'it has no row envelope.');
    }
    return classified.row;
  }

  /** Applies a row that stands in the log. Whatever is wrong with it is noted. */
  replay(classified: ReadableRow): void {
    const { row } = classified;
    const held = this.#rows.get(nameOf(row));
    if (!held) {
      this.#take(classified);
    } else if (!isSameRow(held, row)) {
      this.anomalies.push({ kind: 'conflict', row: keyOf(row) });
    }
  }

  #take({ kind, row }: ReadableRow): void {
    this.#rows.set(nameOf(row), row);
    if (kind === 'opaque') {
      this.#isIntact &&= !isHistoryType(row.type);
    } else if (this.#isIntact) {
      this.#applyToHistory(row);
    }
  }

  #applyToHistory(row: ChatLogRow): void {
    try {
      this.#history.check(row);
    } catch (error) {
      if (codeOf(error) !== 'HISTORY_INVALID') throw error;
      this.#isIntact = false;
      this.anomalies.push({ kind: 'history', row: keyOf(row), message: messageOf(error) });
      return;
    }
    this.#history.apply(row);
  }
}

const nameOf = ({ leaderEpoch, sequence }: RowKey) => `${sequence} ${leaderEpoch}`;

function isSameRow(first: ChatLogRow | OpaqueRow, second: ChatLogRow | OpaqueRow): boolean {
  return first === second || canonicalJson(first) === canonicalJson(second);
}

function invalid(reason: string): EventLogError {
  return new EventLogError('EVENT_INVALID', `Invalid agent event-log record: ${reason}`);
}
