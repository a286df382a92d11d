/*
 * Keeps the bound machines as entries and streams their changes to watchers. Session reports are
 * folded into a whole snapshot, joined with what the host adds, and then either appended to a
 * bounded ring of events or noted as a movement of single components. Both wake the watch loops,
 * each of which holds its own cursor and movement mark and turns them into events, observations or
 * a whole snapshot. Closing is final: one signal ends the loops, and changes throw from then on.
 * The relay at the end stands apart and guards a stream for one caller.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  cloneBoundedJson,
  isEqual,
  randomUuid,
  untilAborted,
  type BoundedJsonLimits,
} from '@zorlen/core';
import {
  admitComponentObservations,
  componentKeyOf,
  machineDirectoryCursorSchema,
  machineObservationSchema,
  maximumDirectoryEntries,
  mergeObservations,
  type ComponentObservation,
  type MachineAlert,
  type MachineDescriptor,
  type MachineDirectoryCursor,
  type MachineDirectoryEntry,
  type MachineDirectoryEvent,
  type MachineDirectoryFrame,
  type MachineDirectorySnapshot,
  type MachineMovement,
  type MachineOperationRecord,
  type MachineSession,
  type MachineSnapshot,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { Commits } from './commits.ts';
import { differsLastingly } from './lasting.ts';

/** Host alerts can be told from a machine's own by it. */
export const hostAlertPrefix = 'host.';

const REPORTS_IN_A_ROW = 16;
const MAX_LAG = 512; // events that are kept for watchers who are behind
/**
 * The host part may hold more; an entry shows the first 32, which are the newest.
 */
const MAX_OPERATIONS = 32;
/**
 * Bounds the set of names already told, however many a provider comes up with.
 */
const MAX_REPORTED_COMPONENTS = 128;
const DESCRIBING_MILLISECONDS = 2000; // a machine learns what it has, such as a feeder that was plugged in
const COALESCING_MILLISECONDS = 30; // moving values go out together; nobody sees a shorter delay

/**
 * Bounds for the copy that is made of each report before the schema reads it.
 */
const reportLimits: BoundedJsonLimits = {
  code: 'MACHINE_REPORT',
  maximumNodes: 100_000,
  maximumDepth: 32,
  maximumCharacters: 2 * 1024 * 1024,
};

export interface MachineDirectoryOptions {
  readonly identity: { readonly hostId: string; readonly authorityId: string };
  readonly onError: (error: Error) => void;
}

/** What the host itself knows of a machine. */
export interface HostPart {
  /** Newest first. */
  readonly operations: readonly MachineOperationRecord[];
  readonly testing: boolean;
  readonly alerts: readonly MachineAlert[];
}

export interface DirectorySession {
  readonly machineId: string;
  readonly providerId: string;
  readonly name: string;
  /** Gives the same object for as long as nothing has changed. */
  readonly describe: () => Promise<MachineDescriptor>;
  readonly session: MachineSession;
  readonly signal: AbortSignal;
  /**
   * Called once the directory shows the entry. An error thrown in it ends the following of this
   * machine.
   */
  readonly onReported: (entry: MachineDirectoryEntry) => void;
}

/**
 * Testing belongs to the host, so a report has no say in it.
 */
type PublishedEntry = Omit<MachineDirectoryEntry, 'testing'>;

/** The bound machines as they are now, and a stream for each who watches them. */
export class MachineDirectory {
  readonly #identity: MachineDirectoryOptions['identity'];
  readonly #onError: (error: Error) => void;
  /**
   * New for each directory, so a cursor from an earlier one is refused even when its numbers would
   * fit.
   */
  readonly #generation = randomUuid();
  readonly #entries = new Map<string, MachineDirectoryEntry>();
  readonly #hostParts = new Map<string, HostPart>();
  /** The latest events, each with the position that it stands at. */
  readonly #ring: { readonly sequence: number; readonly event: MachineDirectoryEvent }[] = [];
  /**
   * Counts the events so far, and is thus the sequence that the next one gets.
   */
  #position = 0;
  #revision = 0;
  /** When the value of a component moved last, by machine and component. */
  readonly #movements = new Map<string, Map<string, number>>();
  /**
   * Counts movements across the machines. It isn't part of a cursor; each watch remembers how far
   * it has come.
   */
  #movement = 0;
  readonly #shutdown = new AbortController();
  readonly commits: Commits;

  constructor({ identity, onError }: MachineDirectoryOptions) {
    this.#identity = identity;
    this.#onError = onError;
    this.commits = new Commits(onError);
  }

  get entries(): readonly MachineDirectoryEntry[] {
    return [...this.#entries.values()];
  }

  entry(machineId: string): MachineDirectoryEntry | undefined {
    return this.#entries.get(machineId);
  }

  snapshot(): MachineDirectorySnapshot {
    return { cursor: this.#cursor(), entries: this.entries };
  }

  /** Shows a machine as it was reported. What only its values moved by takes no event. */
  publish(reported: PublishedEntry): MachineDirectoryEntry {
    this.#assertOpen();
    const entry = this.#decorate(reported);
    const shown = this.#entries.get(entry.machineId);
    // Descriptors are compared by identity here because differsLastingly leaves them out. A new
    // descriptor object therefore takes an event even if its content is the same.
    if (shown && shown.descriptor === entry.descriptor && !differsLastingly(shown, entry)) {
      this.#move(shown, entry);
    } else {
      this.#upsert(entry);
    }
    return entry;
  }

  /** Changes what the host adds to a machine. What isn't given stays. */
  update({ machineId, ...changes }: { readonly machineId: string } & Partial<HostPart>): void {
    this.#assertOpen();
    // Checked before anything is stored. The prefix is also how #decorate finds the host alerts
    // already in a shown entry: one without it would pass for the machine's own and appear twice.
    if (changes.alerts?.some(({ code }) => !code.startsWith(hostAlertPrefix))) {
      throw new TypeError('MACHINE_DIRECTORY_HOST_ALERT_CODE');
    }
    const before = this.#hostParts.get(machineId);
    // Later spreads win: defaults, then what was known, then the changes.
    this.#hostParts.set(machineId, {
      operations: [],
      testing: false,
      alerts: [],
      ...before,
      ...changes,
    });
    const shown = this.#entries.get(machineId);
    // What the host knows may come before the first report; it is kept until the machine is
    // published.
    if (!shown) return;
    const entry = this.#decorate(shown);
    if (!isEqual(entry, shown)) this.#upsert(entry);
  }

  remove(machineId: string): void {
    this.#assertOpen();
    if (!this.#entries.delete(machineId)) {
      throw new MachineError('MACHINE_DIRECTORY_UNKNOWN_MACHINE');
    }
    // Has to go together with the entry, since #movementsSince looks up the entry of each machine
    // in this map without a check.
    this.#movements.delete(machineId);
    this.#hostParts.delete(machineId);
    this.#append({ type: 'machine-directory-removed', machineId });
  }

  /**
   * Shows what a session reports until it ends, and then that it isn't current any more. Tells whether the machine was
   * ever connected.
   */
  async follow({
    session,
    signal,
    describe,
    onReported,
    ...machine
  }: DirectorySession): Promise<boolean> {
    const stop = AbortSignal.any([signal, this.#shutdown.signal]);
    const reportRefused = this.#refusalReporter(machine.providerId);
    // The iterator is driven by hand so that a wait for the next report can be given up on a stop,
    // even if the session stays silent.
    const reports = session.observe({ signal: stop })[Symbol.asyncIterator]();
    let report: MachineSnapshot | undefined;
    let described = { descriptor: await describe(), at: performance.now() };
    let wasConnected = false;
    try {
      for (let count = 1; !stop.aborted; count += 1) {
        const { done, value } = await untilAborted(reports.next(), stop);
        if (done) break;
        // A machine that reports without end must not keep the others, or a stop, from their turn.
        if (count % REPORTS_IN_A_ROW === 0) await nextTurn();
        report = fold(report, value, reportRefused);
        // The descriptor is asked for again only when a report comes in and the last answer is
        // over two seconds old.
        if (performance.now() - described.at > DESCRIBING_MILLISECONDS) {
          described = { descriptor: await describe(), at: performance.now() };
        }
        // The waits above may have let a stop in. Without this check a report could still be shown
        // after it, and publishing to a closed directory would throw.
        if (stop.aborted) break;
        const { descriptor } = described;
        onReported(this.publish({ ...machine, descriptor, snapshot: report }));
        if (report.connection === 'connected') wasConnected = true;
        else if (wasConnected) break;
      }
    } catch (error) {
      // After a stop, an error is just the consequence of it and isn't told.
      if (!stop.aborted) this.#onError(error as Error);
    } finally {
      // Not awaited, because an async generator answers this only after its pending step, which
      // may take long.
      reports.return?.()?.catch(() => undefined); // the session is closed in any case
      // #upsert doesn't check whether the directory is open, so this keeps events from being added
      // after closing.
      if (!this.#shutdown.signal.aborted) this.#markStale(machine.machineId);
    }
    return wasConnected;
  }

  async *watch({
    cursor,
    signal,
  }: {
    readonly cursor?: MachineDirectoryCursor;
    readonly signal: AbortSignal;
  }): AsyncGenerator<MachineDirectoryFrame> {
    const stop = AbortSignal.any([signal, this.#shutdown.signal]);
    // Taken before the first frames are built, so that changes made while the reader handles those
    // already find a follower.
    const commits = this.commits.follow();
    let from = cursor;
    let isFirst = true;
    // A cursor says nothing about movements. Someone who comes back therefore gets the present
    // value of each component that has a movement on record.
    let seen = 0;
    try {
      while (!stop.aborted) {
        const frames = this.#framesSince(from, { isFirst, seen });
        isFirst = false;
        // Both marks are set before the first yield. Whatever changes while a slow reader handles
        // these frames is newer than the marks and comes in the next round.
        from = this.#cursor();
        seen = this.#movement;
        for (const frame of frames) {
          yield frame;
          if (stop.aborted) return;
        }
        if (!(await commits.wait(stop, COALESCING_MILLISECONDS))) return;
      }
    } finally {
      commits.close();
    }
  }

  close(): void {
    // The reason given here is what later calls to publish, update and remove throw.
    this.#shutdown.abort(new MachineError('MACHINE_DIRECTORY_CLOSED'));
    this.commits.dispose();
  }

  #framesSince(
    cursor: MachineDirectoryCursor | undefined,
    { isFirst, seen }: { readonly isFirst: boolean; readonly seen: number },
  ): MachineDirectoryFrame[] {
    if (!cursor) return [{ type: 'snapshot', snapshot: this.snapshot() }];
    const resync = (reason: 'revision-mismatch' | 'lag'): MachineDirectoryFrame[] => [
      { type: 'resync-required', reason, snapshot: this.snapshot() },
    ];
    // Only the first cursor comes from outside; later ones are the loop's own.
    if (isFirst && !this.#honours(cursor)) return resync('revision-mismatch');
    // At position 600 the ring holds sequences 88 to 599. A cursor at 88 is 512 behind and can
    // still be served; one at 87 has missed an event that is gone.
    if (this.#position - cursor.position > MAX_LAG) return resync('lag');
    // A position counts the events already seen: a cursor at 3 has had 0, 1 and 2, so 3 is its
    // next.
    const events = this.#ring
      .filter(({ sequence }) => sequence >= cursor.position)
      .map(({ sequence, event }): MachineDirectoryFrame => {
        // The cursor points past its own event, so whoever leaves between two frames goes on with
        // the following one.
        const position = sequence + 1;
        return {
          type: 'event',
          cursor: { ...this.#cursor(), position, revision: event.revision },
          event,
        };
      });
    const machines = this.#movementsSince(seen);
    // Values come last. An event carries the entry as it was then, and would put older values over
    // newer ones if it came after them.
    return machines.length > 0 ? [...events, { type: 'observations', machines }] : events;
  }

  #movementsSince(seen: number): MachineMovement[] {
    return [...this.#movements].flatMap(([machineId, versions]) => {
      // The empty key holds the machine's latest movement of any kind. If only the time of
      // observation moved, the machine is sent with no components.
      if (versions.get('')! <= seen) return [];
      // Reads the present entry, so several movements since the last round go out as one, with the
      // latest values.
      const { observedAt, components } = this.#entries.get(machineId)!.snapshot;
      const moved = components.filter((one) => (versions.get(componentKeyOf(one)) ?? 0) > seen);
      return [{ machineId, observedAt, components: moved }];
    });
  }

  #honours(cursor: MachineDirectoryCursor): boolean {
    if (!machineDirectoryCursorSchema.safeParse(cursor).success) return false;
    const current = this.#cursor();
    const { hostId, authorityId, generation, position, revision } = cursor;
    if (
      hostId !== current.hostId ||
      authorityId !== current.authorityId ||
      generation !== current.generation ||
      position > current.position
    ) {
      return false;
    }
    // A cursor older than the ring passes here without a check of its revision, so that it is
    // answered with lag and not with a mismatch.
    const isBeforeRing = position < (this.#ring[0]?.sequence ?? 0);
    // Revision and position rise together, so the distance must agree: at position 10 and revision
    // 10, a cursor at position 7 needs revision 7.
    return isBeforeRing || current.revision - (current.position - position) === revision;
  }

  #cursor(): MachineDirectoryCursor {
    return {
      ...this.#identity,
      generation: this.#generation,
      position: this.#position,
      revision: this.#revision,
    };
  }

  #decorate(reported: MachineDirectoryEntry): MachineDirectoryEntry {
    const { testing: _testing, ...entry } = reported;
    const part = this.#hostParts.get(entry.machineId);
    // Drops host codes that a machine reports, and also the host alerts of an entry that was
    // decorated before, so that decorating again doesn't double them.
    const own = entry.snapshot.alerts.filter(({ code }) => !code.startsWith(hostAlertPrefix));
    return {
      ...entry,
      snapshot: {
        ...entry.snapshot,
        alerts: [...own, ...(part?.alerts ?? [])],
        operations: part?.operations.slice(0, MAX_OPERATIONS) ?? [],
      },
      ...(part?.testing && { testing: true }),
    };
  }

  #upsert(entry: MachineDirectoryEntry): void {
    // Only a new machine can meet the limit; those already shown go on being updated in a full
    // directory.
    if (!this.#entries.has(entry.machineId) && this.#entries.size >= maximumDirectoryEntries) {
      throw new MachineError('MACHINE_DIRECTORY_ENTRY_LIMIT');
    }
    this.#entries.set(entry.machineId, entry);
    this.#append({ type: 'machine-directory-upserted', entry });
  }

  #append(
    change:
      | { readonly type: 'machine-directory-upserted'; readonly entry: MachineDirectoryEntry }
      | { readonly type: 'machine-directory-removed'; readonly machineId: string },
  ): void {
    // The order matters: the first event gets revision 1 and sequence 0, and the position becomes
    // 1 afterwards. #honours relies on both counters rising only here, one step at a time.
    this.#revision += 1;
    const event = { ...this.#identity, revision: this.#revision, ...change };
    this.#ring.push({ sequence: this.#position, event });
    if (this.#ring.length > MAX_LAG) this.#ring.shift();
    this.#position += 1;
    // Comes last, so that whoever wakes finds the entry, the ring and both counters in agreement.
    this.commits.emit('change');
  }

  #move(shown: MachineDirectoryEntry, entry: MachineDirectoryEntry): void {
    const before = new Map(shown.snapshot.components.map((one) => [componentKeyOf(one), one]));
    // The time of receipt is compared too, so an unchanged value that was read anew counts as
    // moved.
    const moved = entry.snapshot.components.filter(
      (one) => !isEqual(before.get(componentKeyOf(one)), one),
    );
    // With neither a new value nor a new time, the shown entry stays and nobody is woken.
    if (moved.length === 0 && shown.snapshot.observedAt === entry.snapshot.observedAt) return;
    this.#movement += 1;
    const versions = this.#movements.getOrInsertComputed(entry.machineId, () => new Map());
    for (const one of moved) versions.set(componentKeyOf(one), this.#movement);
    versions.set('', this.#movement);
    // Replaces the entry without an event, so position and revision stay as they are.
    this.#entries.set(entry.machineId, entry);
    this.commits.emit('movement');
  }

  #markStale(machineId: string): void {
    const shown = this.#entries.get(machineId);
    // The machine may have been removed while it was followed, or be stale already; neither needs
    // an event.
    if (!shown || shown.freshness === 'stale') return;
    this.#upsert({ ...shown, freshness: 'stale' });
  }

  /** Tells each component that doesn't read once, however often it is reported. */
  #refusalReporter(providerId: string): RefusalReporter {
    const reported = new Set<string>();
    return ({ componentId = '?', group = '?', error }) => {
      const names = `${componentId} ${group}`;
      // Once 128 names have been told, further ones are passed over in silence.
      if (reported.has(names) || reported.size >= MAX_REPORTED_COMPONENTS) return;
      reported.add(names);
      const message = `MACHINE_DIRECTORY_UNREADABLE_COMPONENT: ${providerId} ${names}`;
      this.#onError(new Error(message, { cause: error }));
    };
  }

  #assertOpen(): void {
    this.#shutdown.signal.throwIfAborted();
  }
}

type RefusalReporter = (
  refusal: ReturnType<typeof admitComponentObservations>['refused'][number],
) => void;

/** The report after one more item of a session's stream. */
function fold(
  shown: MachineSnapshot | undefined,
  value: unknown,
  onRefused: RefusalReporter,
): MachineSnapshot {
  // The value is unknown until it has been copied within the limits and parsed. An error here ends
  // the following of this machine.
  const item = machineObservationSchema.parse(cloneBoundedJson(value, reportLimits));
  const observedAt = item.type === 'snapshot' ? item.snapshot.observedAt : item.observedAt;
  const candidates = item.type === 'snapshot' ? item.snapshot.components : item.components;
  // Components are admitted one by one, so a refused one is told and left out while the rest of
  // the report counts.
  const { components, refused } = admitComponentObservations(candidates, observedAt);
  for (const refusal of refused) onRefused(refusal);
  // A whole snapshot replaces the former one without a look at its time.
  if (item.type === 'snapshot') return { ...item.snapshot, components };
  if (!shown) throw new Error('A machine’s first report has to be a whole snapshot.');
  return {
    ...shown,
    observedAt: laterOf(shown.observedAt, observedAt),
    components: mergeObservations(shown.components, newerOnes(shown.components, components)),
  };
}

const CLOCK_STEP = 60_000; // no value arrives so late: somebody has set the clock back

function newerOnes(
  shown: readonly ComponentObservation[],
  reported: readonly ComponentObservation[],
): readonly ComponentObservation[] {
  const times = new Map(shown.map((one) => [componentKeyOf(one), Date.parse(one.receivedAt)]));
  return reported.filter((one) => {
    // If 12:00:05 is shown, a value of 12:00:04 is one second late and dropped, and one of the
    // same time is taken. One that is five minutes late is taken as well, or the component would
    // stand still until the clock had caught up. A component not seen before gives minus infinity
    // and is taken.
    const lateBy = (times.get(componentKeyOf(one)) ?? -Infinity) - Date.parse(one.receivedAt);
    return lateBy <= 0 || lateBy > CLOCK_STEP;
  });
}

/**
 * The first stays when both are equal, or when the second can't be read as a time.
 */
const laterOf = (first: string, second: string) =>
  Date.parse(second) > Date.parse(first) ? second : first;

/** Hands a stream on to a caller for as long as they are admitted. */
export async function* relay<Item>(
  source: AsyncIterable<Item>,
  caller: {
    readonly admission: { assertCurrent(): void; readonly signal: AbortSignal };
    readonly signal: AbortSignal;
  },
): AsyncGenerator<Item> {
  const stop = AbortSignal.any([caller.signal, caller.admission.signal]);
  const items = source[Symbol.asyncIterator]();
  // An abort reason can be any value, so one that isn't an Error is replaced by one.
  const errorOf = (reason: unknown) =>
    reason instanceof Error ? reason : new Error('Operation aborted.');
  try {
    for (;;) {
      const { done, value } = await untilAborted(items.next(), stop, errorOf);
      if (done) return;
      // An item may arrive just as the signal fires. The admission is then asked as well, so each
      // item is checked right before it is handed on.
      stop.throwIfAborted();
      caller.admission.assertCurrent();
      yield value;
    }
  } finally {
    items.return?.()?.catch(() => undefined);
  }
}
