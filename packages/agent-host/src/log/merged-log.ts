// A chat that several devices write is one chat: their logs are laid together by the times of their rows.

import { HistoryFold } from '../contract/history.ts';
import type { RowKey } from '../contract/rows.ts';
import { loadLog, type EventLog, type ReadableLog } from './appender.ts';
import type { LoggedRow } from './parse.ts';
import { SegmentRuns, type ForeignRun, type ParsedSegment, type Segment } from './segments.ts';

/**
 * Each log keeps its own order. A device writes its rows behind all that it has read, so an answer never stands before
 * its question, however far the clocks are apart.
 */
export function mergeRows(logs: readonly (readonly LoggedRow[])[]): LoggedRow[] {
  const seen = new Set<string>();
  const timed = logs.flatMap((rows, log) => {
    let latest = 0;
    return rows.flatMap((row) => {
      const { recordedAt, ...key } = row.classified.row;
      latest = Math.max(latest, Date.parse(recordedAt));
      const name = nameOf(key);
      if (seen.has(name)) return []; // a copy of a copy, or of our own log
      seen.add(name);
      return { row, time: latest, log };
    });
  });
  const ordered = timed.toSorted((a, b) => a.time - b.time || a.log - b.log);
  return withUnseenMessages(ordered.map(({ row }) => row));
}

/**
 * A turn names all messages that its device knew of. Those that another device had written by then, and not yet handed
 * over, stay in the chat too: only a rewind takes messages away.
 */
function withUnseenMessages(rows: readonly LoggedRow[]): LoggedRow[] {
  const history = new HistoryFold();
  return rows.map((logged) => {
    const { classified } = logged;
    if (classified.kind !== 'known') return logged;
    const { row } = classified;
    if (row.type !== 'turn.history-projection-committed') {
      history.apply(row);
      return logged;
    }
    const retainedMessageIds = history.messages.map(({ id }) => id);
    const whole = { ...row, retainedMessageIds };
    history.apply(whole);
    return { ...logged, classified: { ...classified, row: whole } };
  });
}

const nameOf = ({ leaderEpoch, sequence }: RowKey) => `${sequence} ${leaderEpoch}`;

/** What is read of a log together with those of other devices. */
export class MergedView {
  readonly readable: ReadableLog;
  readonly #own: ReadableLog;
  readonly #segments: readonly SharedSegment[];
  readonly #runs: SegmentRuns;
  readonly #add: ReturnType<typeof loadLog>['add'];
  /** The time of the last row, in milliseconds since the epoch. */
  readonly #latest: number;

  constructor(own: ReadableLog, segments: readonly SharedSegment[], runs: SegmentRuns) {
    this.#own = own;
    this.#segments = segments;
    this.#runs = runs;
    const rows = mergeRows([own.logged(), ...segments.map((segment) => segment.rows)]);
    const { readable, add } = loadLog(asParsed(rows));
    this.#add = add;
    this.#latest = rows.reduce(
      (time, { classified }) => Math.max(time, Date.parse(classified.row.recordedAt)),
      0,
    );
    this.readable = {
      ...readable,
      health() {
        const { anomalies, historyIntact } = readable.health();
        const { isStopped, anomalies: ofOwn } = own.health();
        const lost = ofOwn.filter(({ kind }) => kind === 'quarantined');
        return { historyIntact, anomalies: [...lost, ...anomalies], isStopped };
      },
    };
  }

  isOf(segments: readonly SharedSegment[]): boolean {
    return (
      segments.length === this.#segments.length &&
      segments.every(({ events }, place) => events === this.#segments[place]!.events)
    );
  }

  /** Rows that were just written to this device's log. */
  add(rows: readonly LoggedRow[]): void {
    this.#add(asParsed(rows));
  }

  stampAfterRead(milliseconds: number): number {
    return Math.max(milliseconds, Math.min(this.#latest + 1, LAST_TIME));
  }

  foreignRuns(now: number): readonly ForeignRun[] {
    const runs = this.#runs.unsettledParsedRuns(this.#segments, now);
    if (runs.length === 0) return runs;
    // This device's own log may come back as a copy.
    const own = new Set(this.#own.logged().map(({ classified }) => classified.row.leaderEpoch));
    return runs.filter(({ tip }) => !own.has(tip.leaderEpoch));
  }
}

export type SharedSegment = ParsedSegment & Segment;

/** A device whose clock is wrong must not push the times of rows out of what can be written. */
const LAST_TIME = Date.parse('9999-12-31T23:59:59.999Z');

const asParsed = (rows: readonly LoggedRow[]) => ({
  rows,
  quarantined: [],
  validByteLength: 0,
  needsSeparator: false,
  tornTail: undefined,
});

/** The writer of this device's log, which reads those of the others along. */
export async function shareLog(
  own: EventLog,
  readSegments: () => Promise<readonly SharedSegment[]>,
): Promise<EventLog> {
  const runs = new SegmentRuns();
  let view: MergedView | undefined;
  const current = (): ReadableLog => view?.readable ?? own;
  let unreadAt: number | undefined;
  const refresh = async (): Promise<boolean> => {
    const copies = await readSegments();
    const unread = copies.flatMap((copy) => copy.unreadAt ?? []);
    unreadAt = unread.length > 0 ? Math.max(...unread) : undefined;
    const segments = copies.filter(({ rows }) => rows.length > 0);
    if (view ? view.isOf(segments) : segments.length === 0) return false;
    view = segments.length > 0 ? new MergedView(own, segments, runs) : undefined;
    return true;
  };
  await refresh();
  return {
    ...own,
    own,
    refresh,
    stampAfterRead: (milliseconds) => view?.stampAfterRead(milliseconds) ?? milliseconds,
    foreignRuns: (now) => view?.foreignRuns(now) ?? [],
    foreignUnreadAt: () => unreadAt,
    logged: () => current().logged(),
    read: () => current().read(),
    readBatch: (request) => current().readBatch(request),
    messages: () => current().messages(),
    health: () => current().health(),
    async append(...rows) {
      const before = own.logged().length;
      const { appended } = await own.append(...rows);
      view?.add(own.logged().slice(before));
      return { appended, endCursor: current().logged().length };
    },
  };
}
