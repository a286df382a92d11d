import { concatBytes, createSerialQueue, sameBytes } from '@zorlen/core';
import type { History } from '../contract/history.ts';
import type { LogAnomaly } from '../contract/ledger.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';
import { readEventLogBatch, type BatchAnswer, type BatchRequest } from './batch.ts';
import { EventLogError } from './event-log-error.ts';
import { EventLogParser, type LoggedRow, type ParsedLog } from './parse.ts';
import { EventLogReducer } from './reducer.ts';
import type { ForeignRun } from './segments.ts';

/** The file of a log, as its one writer uses it. */
export interface LogStorage {
  /** The bytes from that place on, in pieces that hold until the next one is asked for. */
  read(from: number): AsyncIterable<Uint8Array>;
  /** Settles once the bytes are durable. A refusal with "LOG_FENCED" tells that another writer has the log. */
  append(bytes: Uint8Array, expectedLength: number): Promise<void>;
  truncate(length: number): Promise<void>;
  size(): Promise<number>;
  /** Runs the section while nobody else writes. */
  exclusive<Result>(section: () => Promise<Result>): Promise<Result>;
  /** An append that failed may have landed, and must not be taken back. */
  readonly fencesAppends?: boolean;
  close(): Promise<void>;
}

export interface AppendOutcome {
  /** False when the log held all of the rows already. */
  readonly appended: boolean;
  /** The number of rows. */
  readonly endCursor: number;
}

export interface ReadableLog {
  /** The rows with the lengths of their lines. It grows with the log. */
  logged(): readonly LoggedRow[];
  read(): readonly (ChatLogRow | OpaqueRow)[];
  readBatch(request: BatchRequest): BatchAnswer;
  /** The messages that the model is shown. */
  messages(): History;
  health(): LogHealth;
}

/** The log of one chat, open for writing. */
export interface EventLog extends ReadableLog {
  /** Writes all of the rows or, when one is refused or the disk fails, none. They are durable together. */
  append(...rows: readonly ChatLogRow[]): Promise<AppendOutcome>;
  /** This device's log alone, where those of others are read along. */
  readonly own?: Pick<ReadableLog, 'readBatch'>;
  /** Reads the other devices' logs of the chat again. Whether there is anything new. */
  refresh?(): Promise<boolean>;
  /** The time for rows that are written now: behind all that was read. */
  stampAfterRead?(milliseconds: number): number;
  /** The runs that other devices have not brought to their end. */
  foreignRuns?(now: number): readonly ForeignRun[];
  /** When another device last wrote something that can't be read here, in milliseconds since the epoch. */
  foreignUnreadAt?(): number | undefined;
  /** Waits for the appends under way. */
  close(): Promise<void>;
}

export interface LogHealth {
  /** False once a row couldn't be applied to the history: the chat can be read, and can't be run. */
  readonly historyIntact: boolean;
  readonly anomalies: readonly LogAnomaly[];
  /** The writer stopped for good. Open the log again to go on. */
  readonly isStopped: boolean;
}

/** Reads the log and opens it for appending. The file must stay as this writer leaves it, or it stops for good. */
export async function createEventLogAppender(storage: LogStorage): Promise<EventLog> {
  const parser = new EventLogParser();
  for await (const piece of storage.read(0)) parser.push(piece);
  const parsed = parser.finish();
  const { rows, events, reducer, readable } = loadLog(parsed);
  const inOrder = createSerialQueue();
  let byteLength = parsed.validByteLength;
  let { needsSeparator, tornTail } = parsed;
  let refusal: EventLogError | undefined;

  const end = (error: EventLogError): EventLogError => {
    refusal = error;
    return error;
  };

  const write = async (lines: Uint8Array): Promise<void> => {
    const size = await storage.size();
    if (
      tornTail &&
      size === byteLength + tornTail.length &&
      (await holds(storage, tornTail, byteLength))
    ) {
      await storage.truncate(byteLength);
    } else if (size !== byteLength) {
      throw end(fenced());
    }
    tornTail = undefined;
    try {
      await storage.append(lines, byteLength);
    } catch (error) {
      if (error instanceof EventLogError && error.code === 'LOG_FENCED') throw end(error);
      if (storage.fencesAppends) throw end(unknownOutcome(error));
      await storage.truncate(byteLength).catch((rollbackError: unknown) => {
        throw end(notRolledBack(error, rollbackError));
      });
      throw error;
    }
  };

  return {
    append: (...candidates) =>
      inOrder(async () => {
        if (refusal) throw refusal;
        const { events: added, commit } = reducer.prepare(candidates);
        if (added.length === 0) return { appended: false, endCursor: rows.length };
        const lines = added.map((row) => Buffer.from(`${JSON.stringify(row)}\n`));
        const bytes = Buffer.concat(needsSeparator ? [Buffer.from('\n'), ...lines] : lines);
        await storage.exclusive(() => write(bytes));
        commit();
        for (const [index, row] of added.entries()) {
          rows.push({ classified: { kind: 'known', row }, byteLength: lines[index]!.length });
          events.push(row);
        }
        byteLength += bytes.length;
        needsSeparator = false;
        return { appended: true, endCursor: rows.length };
      }),
    ...readable,
    health: () => ({ ...readable.health(), isStopped: refusal !== undefined }),
    close: () =>
      inOrder(async () => {
        if (refusal?.code === 'LOG_CLOSED') return;
        end(new EventLogError('LOG_CLOSED', 'The chat is closed.'));
        await storage.close();
      }),
  };
}

/** A log in memory, to which further rows can be added. */
export function loadLog(parsed: ParsedLog) {
  const reducer = new EventLogReducer();
  const rows: LoggedRow[] = [];
  const events: (ChatLogRow | OpaqueRow)[] = [];
  const lost: LogAnomaly[] = [];
  const add = (more: ParsedLog): void => {
    for (const row of more.rows) {
      const { classified } = row;
      rows.push(row);
      events.push(classified.row);
      reducer.replay(classified);
    }
    for (const offset of more.quarantined) {
      lost.push({ kind: 'quarantined', message: `The line at byte ${offset} is no row.` });
    }
  };
  add(parsed);
  const readable: ReadableLog = {
    logged: () => rows,
    read: () => [...events],
    readBatch: (request) => readEventLogBatch(rows, request),
    messages: () => reducer.messages,
    health: () => ({
      historyIntact: reducer.historyIntact,
      anomalies: [...lost, ...reducer.anomalies],
      isStopped: false,
    }),
  };
  return { rows, events, reducer, readable, add };
}

async function holds(storage: LogStorage, tail: Uint8Array, from: number): Promise<boolean> {
  const pieces: Uint8Array[] = [];
  for await (const piece of storage.read(from)) pieces.push(piece.slice());
  return sameBytes(concatBytes(pieces), tail);
}

function fenced(): EventLogError {
  const message =
    'Another program wrote into this chat, so nothing was added to it. Open the chat again to go on.';
  return new EventLogError('LOG_FENCED', message);
}

function unknownOutcome(cause: unknown): EventLogError {
  const message =
    'The event-log append failed with an unknown outcome; nothing was rolled back. Reopen the log to read what it holds.';
  return new EventLogError('LOG_POISONED', message, { cause });
}

function notRolledBack(...errors: readonly unknown[]): EventLogError {
  const message = 'The event-log append failed and its partial bytes could not be rolled back.';
  const cause = new AggregateError(errors, 'Append and rollback both failed.');
  return new EventLogError('LOG_POISONED', message, { cause });
}
