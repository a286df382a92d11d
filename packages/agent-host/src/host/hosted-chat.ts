import { CodedError, createSerialQueue, onAbort } from '@zorlen/core';
import type { TurnKey } from '@zorlen/types';
import { foldPhysicalChatLedger } from '../contract/fold.ts';
import type { History } from '../contract/history.ts';
import {
  currentRunOf,
  emptyChatLedger,
  emptyRunEntry,
  type ChatLedger,
} from '../contract/ledger.ts';
import { admissionOf } from '../contract/project-row.ts';
import type { ChatReadAnswer, ChatReadRequest, SourceHealth } from '../contract/reads.ts';
import { hasEnded, reopens } from '../contract/legality.ts';
import { rowSchemas } from '../contract/row-schemas.ts';
import { isSettlement, type ChatLogRow, type OpaqueRow } from '../contract/rows.ts';
import type { EventLog } from '../log/appender.ts';
import type { TurnChat } from '../contract/turn-engine.ts';
import { EventLogError } from '../log/event-log-error.ts';
import { nameOfAttempt } from '../run/context.ts';
import type { RunEvent, RunRow } from '../run/events.ts';
import type { AppendedRows, AppendRequest } from '../run/services.ts';
import { AppendError, appendChatRows } from './append-rows.ts';
import {
  activeElsewhere,
  isUnknownElsewhere,
  runElsewhere,
  unknownElsewhere,
} from './elsewhere.ts';
import { admittedRowOf, withFailedTurns } from './failed-turns.ts';

/** A chat as this host has it open: its log, its ledger, and whoever waits for its rows. */
export class HostedChat {
  readonly #chatId: string;
  readonly #openEventLog: (chatId: string) => Promise<EventLog>;
  /** Openings, writes, reads and closes run one at a time, so that nobody sees half a write. */
  readonly #inOrder = createSerialQueue();
  readonly #waiting = new Set<() => void>();
  /** The attempts whose drivers may write. */
  readonly #live = new Set<string>();
  #log: Promise<EventLog> | undefined;
  #ledger: ChatLedger | undefined;
  #othersReadAt = 0;
  /** The attempts that go on elsewhere. Nothing of them may be written here any more. */
  readonly #takenOver = new Set<string>();
  #glance: Promise<{ readonly log: EventLog; readonly ledger: ChatLedger } | undefined> | undefined;
  #deliver: ((event: RunEvent) => void) | undefined;

  constructor(chatId: string, openEventLog: (chatId: string) => Promise<EventLog>) {
    this.#chatId = chatId;
    this.#openEventLog = openEventLog;
  }

  /** What was folded last, without opening anything. */
  get knownLedger(): ChatLedger | undefined {
    return this.#ledger;
  }

  /** Opens the chat for a machine, which hears of all rows from now on. */
  open(deliver: (event: RunEvent) => void): Promise<{
    readonly ledger: ChatLedger;
    readonly repair: readonly RunRow[];
  }> {
    return this.#inOrder(async () => {
      this.#ledger = undefined;
      this.#deliver = deliver;
      const log = await this.#openLog();
      await this.#readOthers(log);
      const ledger = await this.#foldLedger();
      assertNotElsewhere(log, ledger);
      return { ledger, repair: missedRewind(ledger, log.read()) };
    });
  }

  async append({ leaderEpoch, rows, ends }: Omit<AppendRequest, 'chatId'>): Promise<AppendedRows> {
    for (const { runId, body } of rows) assertSettlementShape(runId, body);
    if (ends) this.#live.delete(nameOfAttempt(ends));
    return this.#inOrder(async () => {
      const log = await this.#openLog();
      if (ends) await this.#assertNotTakenOver(log, ends);
      const ledger = await this.#foldLedger();
      // Another device's run may have been heard of while one went on here.
      if (rows.some((row) => beginsAttempt(ledger, row))) {
        assertNotElsewhere(log, ledger);
        const unreadAt = log.foreignUnreadAt?.();
        if (isUnknownElsewhere(unreadAt, Date.now())) throw unknownElsewhere(unreadAt);
      }
      const now = Date.now();
      const { written, ledger: after } = await appendChatRows({
        chatId: this.#chatId,
        log,
        ledger,
        leaderEpoch,
        recordedAt: new Date(log.stampAfterRead?.(now) ?? now).toISOString(),
        rows: withFailedTurns(rows, ledger, () => log.read()),
      });
      this.#ledger = after;
      this.wake();
      const messageIds = written.flatMap((row) =>
        row.type === 'message.appended' ? [row.message.id] : [],
      );
      return { ledger: after, messageIds };
    });
  }

  /** The chat for the driver of an attempt, until the attempt's end is written or the log is closed. */
  openForDriver(key: TurnKey, leaderEpoch: string): Pick<TurnChat, 'append' | 'rows' | 'history'> {
    const { runId } = key;
    const attempt = nameOfAttempt(key);
    this.#live.add(attempt);
    const whileLive = <Result>(act: () => Promise<Result>): Promise<Result> => {
      if (this.#live.has(attempt)) return act();
      const message = 'This turn has ended, so the chat is closed to it.';
      return Promise.reject(new AppendError('TURN_ENDED', message, { effect: 'not-applied' }));
    };
    return {
      rows: () => whileLive(() => this.rows()),
      history: () => whileLive(() => this.history()),
      append: (bodies) =>
        whileLive(async () => {
          await this.#inOrder(async () => this.#assertNotTakenOver(await this.#openLog(), key));
          const rows = bodies.map((body) => ({ runId, body }));
          const appended = await this.append({ leaderEpoch, rows });
          this.#deliver?.({ type: 'rowsCommitted', ...appended });
        }),
    };
  }

  /** Whether other devices have written something that isn't known here. */
  hasForeignNews(): Promise<boolean> {
    return this.#inOrder(async () => (this.#log ? this.#readOthers(await this.#log) : false));
  }

  async #readOthers(log: EventLog): Promise<boolean> {
    this.#othersReadAt = Date.now();
    const isNew = (await log.refresh?.()) ?? false;
    if (isNew) {
      this.#ledger = undefined;
      this.wake();
    }
    return isNew;
  }

  /** A computer that slept for long may find that its run went on elsewhere. */
  async #assertNotTakenOver(log: EventLog, key: TurnKey): Promise<void> {
    const name = nameOfAttempt(key);
    const isDue = Date.now() - this.#othersReadAt >= OTHERS_INTERVAL;
    if (isDue && (await this.#readOthers(log))) {
      const run = (await this.#foldLedger()).runs.get(key.runId);
      if (run?.attempt !== key.attempt || hasEnded(run)) this.#takenOver.add(name);
    }
    if (!this.#takenOver.has(name)) return;
    throw new EventLogError('LOG_FENCED', 'Another device has taken this run over.');
  }

  async rows(): Promise<readonly (ChatLogRow | OpaqueRow)[]> {
    return this.#inOrder(async () => (await this.#openLog()).read());
  }

  async history(): Promise<History> {
    return this.#inOrder(async () => {
      const log = await this.#openLog();
      if (log.health().historyIntact) return log.messages();
      throw new EventLogError(
        'HISTORY_INVALID',
        'This chat has a history row Qiv cannot apply; it can be read, not run.',
      );
    });
  }

  ledger(): Promise<ChatLedger> {
    return this.#inOrder(() => this.#foldLedger());
  }

  /**
   * A page of the log. At its end it waits until there is something new or the signal aborts. Nothing once the log is
   * closed: whoever only reads must not open it for writing.
   */
  async read(
    request: ChatReadRequest,
    signal: AbortSignal,
    isFenced: () => boolean,
  ): Promise<ChatReadAnswer | undefined> {
    while (true) {
      const { woken, leave } = this.#wait(signal); // before the read, so that no row is missed
      try {
        if (isFenced()) {
          return { status: 'refused', chatId: this.#chatId, reason: 'owner-fenced' };
        }
        const answer = await this.#whileOpen((log, ledger) =>
          readAnswerOf(this.#chatId, log, ledger, request),
        );
        if (!answer || isNews(answer, request.sourceHealth) || signal.aborted) return answer;
        await woken;
      } finally {
        leave();
      }
    }
  }

  /** Settles once the ledger passes, the log is closed or the signal aborts. */
  async until(test: (ledger: ChatLedger) => boolean, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      const { woken, leave } = this.#wait(signal);
      try {
        if ((await this.#whileOpen((_, ledger) => test(ledger))) ?? true) return;
        await woken;
      } finally {
        leave();
      }
    }
  }

  wake(): void {
    for (const wake of this.#waiting) wake();
  }

  /** Closes the log. The next one who needs it opens it anew, and reads what it holds then. */
  close(): Promise<void> {
    return this.#inOrder(async () => {
      const log = await this.#log?.catch(() => undefined);
      this.#log = undefined;
      this.#ledger = undefined;
      this.#live.clear();
      this.wake();
      await log?.close();
    });
  }

  #wait(signal: AbortSignal) {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#waiting.add(resolve);
    const forgetSignal = onAbort(signal, () => resolve());
    const leave = (): void => {
      this.#waiting.delete(resolve);
      forgetSignal();
    };
    return { woken: promise, leave };
  }

  /** All who look at the chat between two writes do so at once: the next write waits for one of them, not for each. */
  async #whileOpen<Result>(
    look: (log: EventLog, ledger: ChatLedger) => Result,
  ): Promise<Result | undefined> {
    this.#glance ??= this.#inOrder(async () => {
      this.#glance = undefined;
      if (!this.#log) return undefined;
      return { log: await this.#log, ledger: await this.#foldLedger() };
    });
    const opened = await this.#glance;
    return opened && look(opened.log, opened.ledger);
  }

  async #foldLedger(): Promise<ChatLedger> {
    const log = await this.#openLog();
    this.#ledger ??= ledgerOf(log);
    return this.#ledger;
  }

  #openLog(): Promise<EventLog> {
    if (this.#log) return this.#log;
    const opening = this.#openEventLog(this.#chatId);
    this.#log = opening;
    opening.catch(() => {
      if (this.#log === opening) this.#log = undefined; // the next one tries again
    });
    return opening;
  }
}

const OTHERS_INTERVAL = 5000; // milliseconds between two looks at the other devices' logs, while a run writes rows

function beginsAttempt({ runs }: ChatLedger, { runId, body }: RunRow): boolean {
  if (body.type !== 'run.lifecycle') return false;
  return body.state === 'admitted' || reopens(runs.get(runId) ?? emptyRunEntry, body.state);
}

function assertNotElsewhere(log: EventLog, ledger: ChatLedger): void {
  const now = Date.now();
  const run = runElsewhere(log.foreignRuns?.(now), ledger, now);
  if (run) throw activeElsewhere(run);
}

export function ledgerOf(log: Pick<EventLog, 'read' | 'health'>): ChatLedger {
  const ledger = foldPhysicalChatLedger(emptyChatLedger, log.read());
  return log.health().historyIntact ? ledger : { ...ledger, historyIntact: false };
}

export function readAnswerOf(
  chatId: string,
  log: Pick<EventLog, 'readBatch' | 'health'>,
  ledger: ChatLedger,
  request: ChatReadRequest,
): ChatReadAnswer {
  const batch = log.readBatch(request);
  if (batch.status === 'refused') return { ...batch, chatId };
  const { historyIntact, anomalies } = log.health();
  const sourceHealth = {
    historyIntact: historyIntact && ledger.historyIntact,
    newerHistory: ledger.newerHistory,
    quarantined: anomalies.some(({ kind }) => kind === 'quarantined'),
  };
  return { ...batch, chatId, sourceHealth };
}

export function isNews(answer: ChatReadAnswer, known: SourceHealth | undefined): boolean {
  if (answer.status === 'refused' || answer.events.length > 0) return true;
  const { sourceHealth: health } = answer;
  return (
    health.historyIntact !== known?.historyIntact ||
    health.newerHistory !== known.newerHistory ||
    health.quarantined !== known.quarantined
  );
}

/** What the current run should have taken back before it started, when its host was gone too soon. */
function missedRewind(ledger: ChatLedger, rows: readonly (ChatLogRow | OpaqueRow)[]): RunRow[] {
  const runId = ledger.currentRunId;
  if (runId === undefined || !currentRunOf(ledger)) return [];
  const admitted = admittedRowOf(rows, runId);
  const rewind = admitted && admissionOf(admitted)?.rewind;
  if (!rewind) return [];
  const isDone = rows.some((row) => row.runId === runId && row.type === 'history.rewound');
  return isDone ? [] : [{ runId, body: { type: 'history.rewound', ...rewind } }];
}

/** The revisions write these rows, and a chat would ask for one that it can't read for ever. */
function assertSettlementShape(runId: string, body: RunRow['body']): void {
  if (!isSettlement(body)) return;
  const probe = {
    ...body,
    version: 1,
    leaderEpoch: '-',
    sequence: 0,
    recordedAt: new Date(0).toISOString(),
    runId,
  };
  if (rowSchemas[body.type].safeParse(probe).success) return;
  const message = `This settlement for run ${runId} is not in the settlement shape.`;
  throw new CodedError('EVENT_INVALID', message);
}
