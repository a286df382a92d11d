// Copies of the logs that other devices write for the same chat. They are read again and again while the chat is open,
// so what has not changed costs nothing.

import { createFold } from '../contract/fold.ts';
import { emptyChatLedger, keyOf, type ChatLedger } from '../contract/ledger.ts';
import { userMessageSchema, type UserMessage } from '../contract/messages.ts';
import { admissionOf } from '../contract/project-row.ts';
import type { ChatLogRow, OpaqueRow, RowKey, RunState } from '../contract/rows.ts';
import { isAbandonedTurn, outsideAgentMarkOf } from '../contract/whose-words.ts';
import { parseEventLogBytes, type LoggedRow } from './parse.ts';

type Row = ChatLogRow | OpaqueRow;

export interface Segment {
  readonly deviceId: string;
  readonly events: readonly Row[];
  /** When its bytes came here, in milliseconds since the epoch. */
  readonly receivedAt?: number | undefined;
  readonly pulledQuiet?: boolean | undefined;
  /** When bytes came that can't be read, so that the rows may lack the latest. */
  readonly unreadAt?: number | undefined;
}

export interface ParsedSegment {
  readonly bytes: Uint8Array;
  readonly rows: readonly LoggedRow[];
  readonly events: readonly Row[];
  /** The length of the log without a last line that is still being written. */
  readonly validByteLength: number;
}

/** The list from which a longer one grew, so that what was made of it can go on from there. */
const grownFrom = new WeakMap<readonly Row[], readonly Row[]>();

export function parseSegmentFrom(
  prior: ParsedSegment | undefined,
  bytes: Uint8Array,
): ParsedSegment {
  if (prior?.bytes === bytes) return prior;
  const known = prior?.validByteLength ?? 0;
  const isGrown =
    prior !== undefined &&
    known <= bytes.length &&
    Buffer.compare(prior.bytes.subarray(0, known), bytes.subarray(0, known)) === 0;
  if (!isGrown) {
    const { rows, validByteLength, needsSeparator } = parseEventLogBytes(bytes);
    return parsed(bytes, rows, rows.map(rowOf), validByteLength, needsSeparator);
  }
  const tail = parseEventLogBytes(bytes.subarray(known));
  const end = known + tail.validByteLength;
  if (tail.rows.length === 0) {
    return { ...parsed(bytes, prior.rows, prior.events, end, false) };
  }
  const events = [...prior.events, ...tail.rows.map(rowOf)];
  grownFrom.set(events, prior.events);
  return parsed(bytes, [...prior.rows, ...tail.rows], events, end, tail.needsSeparator);
}

/** A last row without its line feed is read, and read again once it has one: the next bytes could go on with it. */
function parsed(
  bytes: Uint8Array,
  rows: readonly LoggedRow[],
  events: readonly Row[],
  validByteLength: number,
  needsSeparator: boolean,
): ParsedSegment {
  if (!needsSeparator) return { bytes, rows, events, validByteLength };
  const whole = rows.slice(0, -1);
  const { byteLength } = rows.at(-1)!;
  return {
    bytes,
    rows: whole,
    events: events.slice(0, -1),
    validByteLength: validByteLength - byteLength + 1,
  };
}

const rowOf = ({ classified }: LoggedRow): Row => classified.row;

export interface SeenRun {
  readonly lastRecordedAt: number;
  readonly tip: RowKey;
  readonly words?: UserMessage;
}

export interface RunFold {
  readonly ledger: ChatLedger;
  readonly seen: ReadonlyMap<string, SeenRun>;
  readonly runs: readonly FoldedRun[];
  /** The runs whose turns the device has declared over in another's place. */
  readonly saidAbandoned: ReadonlySet<string>;
}

interface FoldedRun extends SeenRun {
  readonly deviceId: string;
  readonly runId: string;
  readonly state: RunState;
  readonly kind: 'qiv' | 'external' | undefined;
}

/** A run that another device has not brought to its end, as far as is known here. */
export interface ForeignRun extends FoldedRun {
  /** Since when nothing more was heard of it. */
  readonly observedAt: number;
  readonly pulledQuiet?: boolean;
  /** Another device has declared its turn over. */
  readonly takenOver?: true;
}

const unsettledStates: ReadonlySet<RunState | undefined> = new Set([
  'admitted',
  'running',
  'paused',
]);

export function foldRuns(
  deviceId: string,
  prior: RunFold | undefined,
  rows: readonly Row[],
): RunFold {
  const fold = createFold(prior?.ledger ?? emptyChatLedger);
  const seen = new Map(prior?.seen);
  const saidAbandoned = new Set(prior?.saidAbandoned);
  for (const row of rows) {
    fold.step(row);
    const { runId } = row;
    const known = seen.get(runId);
    const words = wordsOf(row) ?? known?.words;
    if (row.type === 'message.appended' && isAbandonedTurn((row as any).message ?? {})) {
      saidAbandoned.add(runId);
    }
    seen.set(runId, {
      lastRecordedAt: Math.max(known?.lastRecordedAt ?? 0, Date.parse(row.recordedAt)),
      tip: keyOf(row),
      ...(words && { words }),
    });
  }
  const ledger = fold.draft;
  const runs = Array.from(seen).flatMap(([runId, run]): FoldedRun[] => {
    const { lifecycle: state, kind } = ledger.runs.get(runId) ?? {};
    return state && unsettledStates.has(state) ? [{ ...run, deviceId, runId, state, kind }] : [];
  });
  return { ledger, seen, runs, saidAbandoned };
}

/** What the person said, where the row holds it. */
export function wordsOf(event: Row): UserMessage | undefined {
  const row = event as ChatLogRow;
  if (row.type === 'run.lifecycle') {
    return row.state === 'admitted' ? admissionOf(row)?.message : undefined;
  }
  if (row.type === 'turn.history-projection-committed') {
    return userMessageSchema.safeParse(row.message).data;
  }
  if (row.type !== 'message.appended' || row.message?.role !== 'user') return undefined;
  return outsideAgentMarkOf(row.message) ? row.message : undefined;
}

const SIGHTINGS_LIMIT = 1000;

/** Remembers what other devices' logs came to, so that each is folded once. */
export class SegmentRuns {
  readonly #folds = new WeakMap<readonly Row[], Map<string, RunFold>>();
  /** When each tip was seen first, the latest at the end. */
  readonly #sightings = new Map<string, number>();
  readonly #told = new WeakMap<FoldedRun, ForeignRun>();

  runFoldOf({ deviceId, events }: Segment): RunFold {
    const folds = this.#folds.getOrInsertComputed(events, () => new Map());
    return folds.getOrInsertComputed(deviceId, () => {
      const before = grownFrom.get(events);
      const prior = before && this.#folds.get(before)?.get(deviceId);
      return foldRuns(deviceId, prior, prior ? events.slice(before.length) : events);
    });
  }

  /** A run that is told as before is the same object. */
  unsettledParsedRuns(segments: readonly Segment[], now: number): ForeignRun[] {
    const folds = segments.map((segment) => ({ segment, fold: this.runFoldOf(segment) }));
    const abandoned = new Set(folds.flatMap(({ fold }) => [...fold.saidAbandoned]));
    return folds.flatMap(({ segment: { receivedAt, pulledQuiet }, fold }) =>
      fold.runs.map((run): ForeignRun => {
        const observedAt = this.sighted(run, receivedAt, now);
        const takenOver = abandoned.has(run.runId);
        const known = this.#told.get(run);
        const isSame =
          known?.observedAt === observedAt &&
          known.pulledQuiet === pulledQuiet &&
          Boolean(known.takenOver) === takenOver;
        if (isSame) return known;
        const told: ForeignRun = {
          ...run,
          observedAt,
          ...(pulledQuiet !== undefined && { pulledQuiet }),
          ...(takenOver && { takenOver }),
        };
        this.#told.set(run, told);
        return told;
      }),
    );
  }

  /** When the run was last heard of by this computer's clock: that of the other device may be hours off. */
  sighted(
    { deviceId, runId, tip }: FoldedRun,
    receivedAt: number | undefined,
    now: number,
  ): number {
    if (receivedAt !== undefined) return receivedAt;
    const key = JSON.stringify([deviceId, runId, tip.leaderEpoch, tip.sequence]);
    const first = this.#sightings.get(key) ?? now;
    this.#sightings.delete(key);
    this.#sightings.set(key, first);
    if (this.#sightings.size > SIGHTINGS_LIMIT) {
      this.#sightings.delete(this.#sightings.keys().next().value!);
    }
    return first;
  }
}
