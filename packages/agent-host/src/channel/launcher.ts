import { codeOf, isPlainRecord } from '@zorlen/core';
import type { AttachDetails, RunSnapshot } from '../contract/channel.ts';
import { requireChatId } from '../contract/chat-id.ts';
import type { ChatCommand, CommandAnswer } from '../contract/commands.ts';
import { currentRunOf } from '../contract/ledger.ts';
import { hasEnded } from '../contract/legality.ts';
import type { LiveEvent } from '../contract/live-events.ts';
import type { ChatReadAnswer, ChatReadRequest } from '../contract/reads.ts';
import { QivAgentHost, type QivAgentHostOptions } from '../host/agent-host.ts';
import { runElsewhere } from '../host/elsewhere.ts';
import { isNews, ledgerOf } from '../host/hosted-chat.ts';
import { kindOf } from '../host/prepare-runs.ts';
import { refusalOf } from '../host/run-operations.ts';
import { withFailureOf } from '../host/run-snapshot.ts';
import type { EventLog } from '../log/appender.ts';
import { observeOwnTurns, type ObservationOptions } from '../log/observe-turns.ts';
import type { ChatStore } from '../store/chat-store.ts';
import type { ChatView as LeaderView, LeadershipPort } from '../store/leadership.ts';
import { FanOut } from './fan-out.ts';
import { settleHeldTurns } from './held-turns.ts';
import { StoredChats, type ChatView } from './stored-chats.ts';

export interface AgentLauncherOptions extends Pick<
  QivAgentHostOptions,
  'engines' | 'openImageConverter' | 'placement' | 'delays' | 'clock'
> {
  readonly store: ChatStore;
  /** False while the project closes: then nothing new is started. */
  readonly admitting?: () => boolean;
  /** Whether the host belongs to an account. That of a desktop does. */
  readonly isPaired?: () => boolean;
}

/**
 * The entrance to the agent of a project. It checks what comes from pages, has only one host write a chat, and reads
 * chats without taking them from whoever writes them.
 */
export class AgentLauncher {
  readonly #options: AgentLauncherOptions;
  readonly #host: QivAgentHost;
  readonly #leadership: LeadershipPort;
  readonly #stored: StoredChats;
  readonly #live = new FanOut<LiveEvent>((chatId) => this.#stored.own(chatId));
  /** Logs that were opened to look at a chat, and not yet taken by the host. */
  readonly #views = new Map<string, Promise<EventLog>>();
  /** The logs of the chats that the host writes. */
  readonly #writers = new Map<string, EventLog>();
  /** Logs that are being closed, by chat. */
  readonly #closings = new Map<string, Promise<void>>();
  /** How many commands are under way, by chat. */
  readonly #busy = new Map<string, number>();
  readonly #stopped = new AbortController();
  #closing: Promise<void> | undefined;

  constructor(options: AgentLauncherOptions) {
    const { store, admitting: _, isPaired: _paired, ...hosted } = options;
    this.#options = options;
    this.#stored = new StoredChats(store);
    this.#host = new QivAgentHost({
      ...hosted,
      attachments: store.attachments,
      openEventLog: (chatId) => this.#openEventLog(chatId),
      publishLive: (event) => this.#live.publish(event),
    });
    this.#leadership = store.leadership({
      openView: (chatId) => this.#openView(chatId),
      claim: async (chatId, epoch) => {
        if (epoch !== undefined) this.#host.assumeLeadership(chatId, epoch);
        const claimed = await this.#host.claim(chatId);
        if ('refused' in claimed) throw refusalOf(claimed.refused);
      },
    });
    if (!options.placement) return;
    settleHeldTurns({
      placement: options.placement,
      openChat: (chatId) => this.#leadership.reconcile(chatId, { wait: true }),
      knowsRun: (chatId, runId) => this.#host.knownLedger(chatId)?.runs.has(runId) ?? true,
      signal: this.#stopped.signal,
      retryPause: options.delays?.heldRetry,
    });
  }

  async execute(command: ChatCommand): Promise<CommandAnswer> {
    const { commandId, payload } = command;
    if (this.#closing)
      return refusal(commandId, 'HOST_CLOSED', 'The Qiv agent launcher is closed.');
    let chatId: string;
    try {
      chatId = requireChatId(isPlainRecord(payload) ? payload.chatId : undefined);
    } catch (error) {
      return refusal(commandId, 'STORAGE_PATH_INVALID', (error as Error).message);
    }
    if (command.type === 'attach') return this.#attach(chatId, commandId);
    if (!(this.#options.isPaired?.() ?? true) && (await this.#startsOwnAgent(chatId, command))) {
      return refusal(commandId, 'HOST_NOT_PAIRED', notPaired);
    }
    this.#busy.set(chatId, (this.#busy.get(chatId) ?? 0) + 1);
    try {
      return await this.#leadership.execute(chatId, command, (epoch) => {
        if (epoch !== undefined) this.#host.assumeLeadership(chatId, epoch);
        return this.#runHere(chatId, command);
      });
    } finally {
      await this.#leave(chatId);
    }
  }

  /** Loads Qiv's own agent before its first turn. A failure is told by that turn. */
  async prepareAgent(): Promise<void> {
    await this.#options.engines.qiv?.prepare?.().catch(() => undefined);
  }

  /** Rows of a chat from the cursor on. At the end it waits for new ones, until the signal aborts. */
  async read(request: ChatReadRequest, signal: AbortSignal): Promise<ChatReadAnswer> {
    const { chatId } = request;
    requireChatId(chatId);
    const stopping = AbortSignal.any([signal, this.#stopped.signal]);
    while (true) {
      // Without an answer, the chat has found or lost its writer, and the reader goes on there.
      const answer = this.#writers.has(chatId)
        ? await this.#readHosted(request, stopping)
        : await this.#stored.read(request, stopping);
      if (answer) return answer;
    }
  }

  async #readHosted(
    request: ChatReadRequest,
    signal: AbortSignal,
  ): Promise<ChatReadAnswer | undefined> {
    const { chatId, sourceHealth } = request;
    const answer = await this.#host.read(request, signal);
    if (answer?.status !== 'batch') return answer;
    if (!isNews(answer, sourceHealth) && !signal.aborted) return undefined;
    return { ...answer, sourceGeneration: this.#stored.nameOf(chatId, await this.#view(chatId)) };
  }

  /** All rows from the cursor on, and each new one as it comes. */
  async *catchUp(
    request: Omit<ChatReadRequest, 'sourceHealth'>,
    signal: AbortSignal,
  ): AsyncGenerator<ChatReadAnswer, void> {
    let { cursor } = request;
    let last = request.last;
    let sourceHealth: ChatReadRequest['sourceHealth'];
    const isOver = () => signal.aborted || this.#stopped.signal.aborted;
    while (!isOver()) {
      const next = {
        ...request,
        cursor,
        ...(last && { last }),
        ...(sourceHealth && { sourceHealth }),
      };
      const answer = await this.read(next, signal).catch((error: unknown) => {
        if (!isOver()) throw error;
      });
      if (!answer) return;
      yield answer;
      if (answer.status === 'refused') return;
      cursor = answer.nextCursor;
      last = answer.events.at(-1) ?? last;
      sourceHealth = answer.sourceHealth;
    }
  }

  liveEvents(chatId: string, signal: AbortSignal): AsyncIterable<LiveEvent> {
    return this.#live.subscribe(chatId, AbortSignal.any([signal, this.#stopped.signal]));
  }

  /** What the chat's runs on this device did until now: each device tells of its own. Nobody is kept from writing it. */
  async observeTurns(chatId: string, options?: ObservationOptions) {
    const { log, own = log } = await this.#view(requireChatId(chatId));
    return observeOwnTurns(async (request) => own.readBatch(request), chatId, options);
  }

  followRuns(chatId: string, runIds: readonly string[], signal: AbortSignal): Promise<void> {
    return this.#host.followRuns(chatId, runIds, signal);
  }

  /** The titles of the chats whose agents work here. That of a new chat may be empty. */
  async workingChats(): Promise<string[]> {
    const working = Array.from(this.#writers.keys()).filter((id) => this.#host.isRunning(id));
    const { store } = this.#options;
    return Promise.all(working.map(async (id) => (await store.titleOf?.(id)) ?? ''));
  }

  /** Ends all runs and lets go of all chats. When that fails it can be tried again. */
  close(): Promise<void> {
    this.#closing ??= this.#close().catch((error: unknown) => {
      this.#closing = undefined;
      throw error;
    });
    return this.#closing;
  }

  async #close(): Promise<void> {
    this.#stopped.abort();
    const failures: unknown[] = [];
    const views = () =>
      Promise.all(Array.from(this.#views.keys(), (chatId) => this.#dropView(chatId)));
    const steps = [() => this.#leadership.close(), () => this.#host.close(), views];
    for (const step of steps) await step().catch((error: unknown) => failures.push(error));
    this.#stored.close();
    this.#live.close();
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) {
      throw new AggregateError(failures, 'The Qiv agent launcher could not close every part.');
    }
  }

  async #runHere(chatId: string, command: ChatCommand): Promise<CommandAnswer> {
    const { type, commandId } = command;
    const isNewRun = type === 'start' || type === 'resume';
    const { admitting = () => true } = this.#options;
    if (isNewRun && !admitting() && !this.#host.hasApplied(chatId, commandId)) {
      return refusal(commandId, 'HOST_CLOSED', projectCloses);
    }
    return this.#host.command(command);
  }

  async #startsOwnAgent(chatId: string, { type, payload }: ChatCommand): Promise<boolean> {
    if (type === 'resume')
      return currentRunOf((await this.#view(chatId)).ledger)?.kind !== 'external';
    if (type !== 'start') return false;
    const { configuration } = payload as { readonly configuration?: unknown };
    return !isPlainRecord(configuration) || kindOf(configuration as never) === 'qiv';
  }

  /** Tells how the chat stands. Nothing is written, and whoever leads the chat goes on. */
  async #attach(chatId: string, commandId: string): Promise<CommandAnswer> {
    await this.#host.readOthers(chatId);
    const view = await this.#view(chatId);
    const { ledger } = view;
    const run = currentRunOf(ledger);
    const now = Date.now();
    const snapshot = snapshotOf(chatId, view);
    const details: AttachDetails = {
      ...(snapshot && { snapshot }),
      takeover:
        run?.lifecycle !== undefined &&
        !hasEnded(run) &&
        !this.#host.isRunning(chatId) &&
        !runElsewhere(view.foreignRuns?.(now), ledger, now),
      endCursor: ledger.position.cursor,
      role: this.#leadership.role(chatId).role,
    };
    const generation = ledger.maxEpoch;
    return { commandId, generation, status: 'applied', effect: 'not-applied', details };
  }

  async #view(chatId: string): Promise<ChatView> {
    const log = this.#writers.get(chatId);
    if (!log) return this.#stored.view(chatId);
    const { own, foreignRuns } = log;
    const ledger = this.#host.knownLedger(chatId) ?? ledgerOf(log);
    return { log, ledger, ...(own && { own }), ...(foreignRuns && { foreignRuns }) };
  }

  /** Looks at a chat as whoever would lead it. That takes the writer lock, which the host gets from here. */
  async #openView(chatId: string): Promise<LeaderView> {
    const held = this.#writers.get(chatId);
    if (held) return { kind: 'read', epoch: ledgerOf(held).maxEpoch + 1 };
    const opening = this.#views.getOrInsertComputed(chatId, () => this.#openWriter(chatId));
    try {
      return { kind: 'read', epoch: ledgerOf(await opening).maxEpoch + 1 };
    } catch (error) {
      if (this.#views.get(chatId) === opening) this.#views.delete(chatId);
      if (codeOf(error) === 'WRITER_LOCKED') return { kind: 'refused', code: 'WRITER_LOCKED' };
      throw error;
    }
  }

  /** The chat's log for the host, which is its one writer from now on. */
  async #openEventLog(chatId: string): Promise<EventLog> {
    const { store } = this.#options;
    const viewed = this.#views.get(chatId);
    this.#views.delete(chatId);
    const log = await (viewed ?? this.#openWriter(requireChatId(chatId)));
    const endWatch = this.#watchOthers(chatId);
    const written: EventLog = {
      ...log,
      append: async (...rows) => {
        try {
          const appended = await log.append(
            ...rows.map((row) => {
              const isAdmission = row.type === 'run.lifecycle' && row.state === 'admitted';
              return isAdmission ? { ...row, storageDurability: store.durability } : row;
            }),
          );
          if (appended.appended) this.#leadership.appended(chatId, appended.endCursor);
          return appended;
        } catch (error) {
          if (codeOf(error) === 'LOG_FENCED') this.#leadership.fenced(chatId);
          throw error;
        }
      },
      close: async () => {
        endWatch();
        this.#writers.delete(chatId);
        this.#leadership.fenced(chatId); // another program may write the chat now
        await this.#closeLog(chatId, log);
      },
    };
    this.#writers.set(chatId, written);
    this.#stored.handOver(chatId);
    return written;
  }

  /** Whoever reads a chat that rests here also sees what other devices add to it. */
  #watchOthers(chatId: string): () => void {
    const ending = new AbortController();
    const { signal } = ending;
    const onError = () => undefined; // they are read again before the next run
    const onChange = () => void this.#host.readOthers(chatId).catch(onError);
    const watching = this.#options.store.observeBytes?.(chatId, { signal, onChange, onError });
    watching?.catch(onError);
    return () => ending.abort();
  }

  /** A refused command leaves a look at the chat behind, which keeps other programs from writing it. */
  async #leave(chatId: string): Promise<void> {
    const left = this.#busy.get(chatId)! - 1;
    if (left > 0) {
      this.#busy.set(chatId, left);
      return;
    }
    this.#busy.delete(chatId);
    await this.#dropView(chatId);
  }

  async #dropView(chatId: string): Promise<void> {
    const view = this.#views.get(chatId);
    if (!view) return;
    this.#views.delete(chatId);
    this.#leadership.fenced(chatId);
    await this.#closeLog(chatId, await view);
  }

  /** Whoever opens the chat again waits, or would meet this host's own lock. */
  async #closeLog(chatId: string, log: EventLog): Promise<void> {
    const closing = log.close();
    this.#closings.set(chatId, closing);
    try {
      await closing;
    } finally {
      if (this.#closings.get(chatId) === closing) this.#closings.delete(chatId);
    }
  }

  async #openWriter(chatId: string): Promise<EventLog> {
    await this.#closings.get(chatId)?.catch(() => undefined);
    return this.#options.store.openWriter(chatId);
  }
}

function snapshotOf(chatId: string, { log, ledger }: ChatView): RunSnapshot | undefined {
  const runId = ledger.currentRunId;
  const run = currentRunOf(ledger);
  if (runId === undefined || !run) return undefined;
  const snapshot: RunSnapshot = {
    chatId,
    runId,
    ...(run.turnId !== undefined && { turnId: run.turnId }),
    state: run.lifecycle ?? 'admitted',
    messages: log.messages(),
  };
  return withFailureOf(snapshot, run, log.read());
}

const notPaired =
  'This Qiv host is not paired with your account, so it cannot start a Qiv run. Pair it (the `qiv serve` terminal shows a code), then send the message again. Reading chats and external agents keep working.';
const projectCloses =
  'This project host is closing and starts no new run. Send the message again once the project is open.';

function refusal(commandId: string, code: string, message: string): CommandAnswer {
  return { commandId, generation: 0, status: 'refused', effect: 'not-applied', code, message };
}
