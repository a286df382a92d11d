import { CodedError, isEqual, randomUuid } from '@zorlen/core';
import type { TurnKey, TurnPlacementPort } from '@zorlen/types';
import type { ActorOptions } from 'xstate';
import { answeredApprovals } from '../contract/approvals.ts';
import type { ChatCommand, CommandAnswer, CommandPayload } from '../contract/commands.ts';
import { codedFailureDetail } from '../contract/failure-detail.ts';
import { unresolvedInvocations, type ChatLedger } from '../contract/ledger.ts';
import { hasEnded } from '../contract/legality.ts';
import type { LiveEvent } from '../contract/live-events.ts';
import type { ChatReadAnswer, ChatReadRequest } from '../contract/reads.ts';
import { shownWordsOf } from '../contract/shown-messages.ts';
import type { Turn, TurnDriver } from '../contract/turn-engine.ts';
import type { EventLog } from '../log/appender.ts';
import type { chatRunMachine, RunDelays } from '../run/chat-run.machine.ts';
import type { PreparedResume, RunRow } from '../run/events.ts';
import { ChatRunRegistry, hostClosed, type Claimed } from '../run/registry.ts';
import type { ChatServices, DriverRequest } from '../run/services.ts';
import type { ChatAttachments } from '../store/attachments.ts';
import { deferredDriver } from './deferred-driver.ts';
import { admittedRowOf, billingModeOf, configurationNow } from './failed-turns.ts';
import { HostedChat } from './hosted-chat.ts';
import {
  configurationToGoOn,
  engineFor,
  prepareAdmission,
  prepareResume,
  type TurnEngines,
} from './prepare-runs.ts';
import { RunOperations } from './run-operations.ts';
import { ChatSharing } from './sharing.ts';
import type { OpenImageConverter } from './store-uploads.ts';

export interface QivAgentHostOptions {
  /** Opens a chat for writing. */
  readonly openEventLog: (chatId: string) => Promise<EventLog>;
  readonly engines: TurnEngines;
  readonly attachments: ChatAttachments;
  /** Converts images. Without it, only those that providers take are taken. */
  readonly openImageConverter?: OpenImageConverter | undefined;
  /** Places turns on checkouts. Without it, agents work in the project folder itself. */
  readonly placement?: TurnPlacementPort | undefined;
  readonly publishLive?: ((event: LiveEvent) => void) | undefined;
  readonly delays?: Partial<RunDelays & HostDelays> | undefined;
  readonly clock?: ActorOptions<typeof chatRunMachine>['clock'] | undefined;
}

/** How long the host waits, in milliseconds. */
export interface HostDelays {
  readonly closingWait: number;
  /** How long a command waits for what other devices have written. */
  readonly segmentRefresh: number;
  /** The pause between two publications of a chat whose run goes on. */
  readonly heartbeat: number;
  /** The first pause before turns that a killed host left are tried to be settled again. */
  readonly heldRetry: number;
}

/** Owns the chats of one project: their logs, their runs and whoever waits for their rows. */
export class QivAgentHost {
  readonly #options: QivAgentHostOptions;
  readonly #chats = new Map<string, HostedChat>();
  readonly #registry: ChatRunRegistry;
  readonly #sharing: ChatSharing;
  /** The last command of each chat that is being looked into. */
  readonly #checks = new Map<string, Promise<unknown>>();
  readonly #relinquishing = new Map<string, Promise<void>>();
  /** With what the runs begin that are about to start. Only what was chosen here counts, never a row. */
  readonly #beginnings = new Map<string, Pick<Turn, 'configuration' | 'message'>>();
  /** The person's answers that the engine hears of now. */
  readonly #tellings = new Set<Promise<void>>();
  readonly #closed = new AbortController();
  /** The runs of all chats, for callers that wait for them. */
  readonly runs: RunOperations;
  #areLogsReleased = false;
  #closing: Promise<void> | undefined;

  constructor(options: QivAgentHostOptions) {
    const { placement, delays, clock } = options;
    this.#options = options;
    const services: ChatServices = {
      placement,
      openLog: async ({ chatId, deliver }) => {
        const { ledger, repair } = await this.#chatOf(chatId).open(deliver);
        this.runs.noteRuns(chatId, ledger.runs.keys());
        return { ledger, repair: [...repair, ...(await this.#settledCalls(ledger))] };
      },
      append: async ({ chatId, ...request }) => {
        const appended = await this.#chatOf(chatId).append(request);
        this.#sharing.noteRows(chatId, request.rows[0]!.runId);
        return appended;
      },
      prepareAdmission: async ({ payload }) => {
        const { message, ...prepared } = await prepareAdmission(options.engines, payload, {
          write: (path, bytes) => options.attachments.write(payload.chatId, path, bytes),
          openImageConverter: options.openImageConverter,
        });
        this.#beginnings.set(nameOfRun(payload), { message, configuration: payload.configuration });
        return prepared;
      },
      prepareResume: ({ payload, signal }) => this.#prepareResume(payload, signal),
      startDriver: (request) => this.#startDriver(request),
    };
    this.#sharing = new ChatSharing({
      placement,
      liveRunOf: (chatId) => (this.isRunning(chatId) ? this.#currentRunOf(chatId) : undefined),
      segmentRefresh: delays?.segmentRefresh,
      heartbeat: delays?.heartbeat,
    });
    this.#registry = new ChatRunRegistry({
      services,
      createTerm: randomUuid,
      // A log that nobody writes holds its writer lock and its rows in memory for nothing.
      onEnded: (chatId) => void this.#chats.get(chatId)?.close().catch(reportCloseFailure),
      ...(delays && { delays }),
      ...(clock && { clock }),
    });
    this.runs = new RunOperations({
      command: (command) => this.command(command),
      claim: (chatId) => this.claim(chatId),
      chatOf: (chatId) => this.#chatOf(chatId),
      actorOf: (chatId) => this.#registry.actorOf(chatId),
      isFenced: (chatId) => this.#registry.isFenced(chatId),
      closing: this.#closed.signal,
    });
  }

  get #isClosed(): boolean {
    return this.#closed.signal.aborted;
  }

  async command(command: ChatCommand): Promise<CommandAnswer> {
    if (this.#isClosed) return hostClosed(command.commandId);
    const answering = this.#executeAfterChecks(command);
    void this.runs.note(command, answering);
    const answer = withApprovalHint(command, await answering);
    if (command.type === 'resolve-interrupt' && answer.status === 'applied') {
      const telling = this.#tellEngine(command);
      this.#tellings.add(telling);
      await telling; // else the run could go on before its answer counts
      this.#tellings.delete(telling);
    }
    return answer;
  }

  /** A command that is looked into first isn't overtaken by those behind it. */
  #executeAfterChecks(command: ChatCommand): Promise<CommandAnswer> {
    const { chatId } = command.payload as { readonly chatId: string };
    const before = this.#checks.get(chatId);
    const isChecked = this.#startsAgent(command);
    if (!before && !isChecked) return this.#registry.execute(command);
    const check = async (): Promise<CommandAnswer | undefined> => {
      await before;
      return isChecked ? this.#admitAcross(chatId, command.commandId) : undefined;
    };
    const checking = check();
    this.#checks.set(chatId, checking);
    return checking.then((refused) => {
      if (this.#checks.get(chatId) === checking) this.#checks.delete(chatId);
      return refused ?? this.#registry.execute(command);
    });
  }

  /**
   * Whether the command would have an agent work in a chat that rests here. A chat that is opened for it looks itself.
   */
  #startsAgent(command: ChatCommand): boolean {
    const { type, commandId, payload } = command;
    const { chatId } = payload as { readonly chatId: string };
    if (type !== 'start' && type !== 'resume' && !isApproval(command)) return false;
    const isResting = this.#registry.actorOf(chatId) !== undefined && !this.isRunning(chatId);
    const isShared = this.#options.placement?.pull !== undefined;
    return (isResting || isShared) && !this.hasApplied(chatId, commandId);
  }

  /** An opening chat refuses commands while another device has an agent at it. */
  async #admitAcross(chatId: string, commandId: string): Promise<CommandAnswer | undefined> {
    try {
      await this.#sharing.askPull(chatId);
      await this.readOthers(chatId);
      return undefined;
    } catch (error) {
      const { code = 'SEGMENTS_UNREADABLE', message, details } = codedFailureDetail(error);
      const generation = this.knownLedger(chatId)?.maxEpoch ?? 0;
      const refusal = { commandId, generation, status: 'refused', effect: 'not-applied' } as const;
      return { ...refusal, code, message, ...(details && { details }) };
    }
  }

  /** Lets go of a chat that rests here when another device has gone on with it. The next command opens it anew. */
  async readOthers(chatId: string): Promise<void> {
    const isResting = () => this.#registry.actorOf(chatId) && !this.isRunning(chatId);
    if (!isResting() || !(await this.#chatOf(chatId).hasForeignNews())) return;
    if (isResting()) await this.#registry.evict(chatId);
  }

  #currentRunOf(chatId: string): string | undefined {
    return this.knownLedger(chatId)?.currentRunId;
  }

  /** An answer counts once the engine has noted it. */
  async #tellEngine({ commandId, payload }: ChatCommand): Promise<void> {
    const { chatId, runId } = payload as CommandPayload<'resolve-interrupt'>;
    try {
      for (const answered of answeredApprovals(await this.#chatOf(chatId).rows(), runId)) {
        const isToTool = answered.asked.toolName !== undefined; // outside agents get their answers themselves
        if (answered.commandId !== commandId || !isToTool) continue;
        await this.#options.engines.qiv?.answerApproval?.(answered);
      }
    } catch (error) {
      console.warn('[agent-host] An answer could not be noted:', error);
    }
  }

  /** Whether the chat's log is known to hold rows of the command. */
  hasApplied(chatId: string, commandId: string): boolean {
    return this.knownLedger(chatId)?.applied.has(commandId) ?? false;
  }

  /** Whether a run of the chat has a driver here, or is about to. */
  isRunning(chatId: string): boolean {
    return this.#registry.actorOf(chatId)?.getSnapshot().hasTag('slotHeld') ?? false;
  }

  /** The ledger as it was folded last, without opening the chat. */
  knownLedger(chatId: string): ChatLedger | undefined {
    return this.#chats.get(chatId)?.knownLedger;
  }

  /** This host leads the chat from now on. Rows bear the ordinal and letters, since two devices may reach the same. */
  assumeLeadership(chatId: string, epoch: number): void {
    this.#registry.reserveTerm(chatId, `${epoch}-${randomUuid()}`);
  }

  /** Rows of a chat that is written here. At the end of the log it waits for new ones. */
  async read(request: ChatReadRequest, signal: AbortSignal): Promise<ChatReadAnswer | undefined> {
    this.#assertOpen();
    signal.throwIfAborted();
    const { chatId } = request;
    return this.#chatOf(chatId).read(request, signal, () => this.#registry.isFenced(chatId));
  }

  /** Opens the chat, which ends a run whose host is gone and settles what was left. */
  async claim(chatId: string): Promise<Claimed> {
    await this.#relinquishing.get(chatId);
    return this.#isClosed ? { refused: hostClosed('claim') } : this.#registry.claim(chatId);
  }

  /** Settles once the attempts of these runs are over, with their files, or when the signal aborts. */
  async followRuns(chatId: string, runIds: readonly string[], signal: AbortSignal): Promise<void> {
    const { placement } = this.#options;
    if (!this.#registry.actorOf(chatId)) return; // then none of its runs is live
    await this.#chatOf(chatId).until(
      ({ runs }) =>
        runIds.every((runId) => {
          const run = runs.get(runId);
          return !run || (hasEnded(run) && (!placement || run.appendState === 'settled'));
        }),
      signal,
    );
  }

  /** Gives the chat to another host. Calls that overlap share one end. */
  relinquish(chatId: string): Promise<void> {
    if (this.#closing) return this.#closing;
    const relinquishing = this.#relinquishing.getOrInsertComputed(chatId, async () => {
      try {
        await this.#registry.relinquish(chatId);
        this.#chats.get(chatId)?.wake();
        await this.#chats.get(chatId)?.close();
      } finally {
        this.#relinquishing.delete(chatId);
      }
    });
    return relinquishing;
  }

  /** Ends all runs, then closes all logs. When that fails it can be tried again. */
  close(): Promise<void> {
    this.#closing ??= this.#close().catch((error: unknown) => {
      this.#closing = undefined;
      throw error;
    });
    return this.#closing;
  }

  async #close(): Promise<void> {
    this.#closed.abort();
    this.#sharing.close();
    const ended = await Promise.allSettled([this.#registry.close()]);
    await Promise.all(this.#tellings); // they read the logs
    const chats = [...this.#chats.values()];
    for (const chat of chats) chat.wake();
    this.#areLogsReleased = true;
    const closed = await Promise.allSettled(chats.map((chat) => chat.close()));
    for (const result of [...ended, ...closed]) {
      if (result.status === 'rejected') throw result.reason;
    }
  }

  #chatOf(chatId: string): HostedChat {
    return this.#chats.getOrInsertComputed(
      chatId,
      () =>
        new HostedChat(chatId, async () => {
          if (this.#areLogsReleased) throw closedHost();
          return this.#options.openEventLog(chatId);
        }),
    );
  }

  async #prepareResume(
    { chatId, runId, configuration: brought }: CommandPayload<'resume'>,
    signal: AbortSignal,
  ): Promise<PreparedResume> {
    const chat = this.#chatOf(chatId);
    const { message, recorded, billingMode } = await this.#admissionOf(chat, runId);
    const ledger = await chat.ledger();
    const entry = ledger.runs.get(runId)!;
    const configuration = configurationToGoOn(entry.kind ?? 'qiv', recorded, brought);
    this.#beginnings.set(nameOfRun({ chatId, runId }), { message, configuration });
    const before = 'model' in recorded ? recorded.model : undefined;
    const now = 'model' in configuration ? configuration.model : undefined;
    const changed = isEqual(before, now) ? undefined : now;
    // Who pays couldn't be learnt when the run began, and without that no model was called. What stands in the way
    // now is told by the start.
    const admitted =
      billingMode === undefined && entry.kind !== 'external'
        ? await this.#options.engines.qiv?.admit?.(configuration).catch(() => undefined)
        : undefined;
    const run = { runId, message, billingMode: admitted?.billingMode, model: changed };
    const prepared = prepareResume(entry, await chat.history(), await chat.rows(), run);
    const open = prepared.kind === 'qiv' ? unresolvedInvocations(ledger) : [];
    if (open.length === 0) return prepared;
    const { qiv } = this.#options.engines;
    const calls = open.map(([, call]) => call);
    const stopping = AbortSignal.any([signal, this.#closed.signal]);
    const settled = await qiv?.settleCalls?.(calls, 'all', stopping);
    return { ...prepared, intent: [...(settled ?? []), ...prepared.intent] };
  }

  /** The receipts that came while nobody had the chat open. */
  async #settledCalls(ledger: ChatLedger): Promise<readonly RunRow[]> {
    const open = unresolvedInvocations(ledger);
    if (open.length === 0) return [];
    const { qiv } = this.#options.engines;
    const calls = open.map(([, call]) => call);
    const settling = qiv?.settleCalls?.(calls, 'known', this.#closed.signal);
    const rows = (await settling?.catch(() => undefined)) ?? []; // it is asked again before the run goes on
    return rows.map((body) => ({ runId: ledger.invocations.get(body.attemptId)!.runId, body }));
  }

  #startDriver({ key, mode, kind, grant, leaderEpoch, report }: DriverRequest): TurnDriver {
    const { engines, attachments, publishLive = () => undefined } = this.#options;
    const { chatId, runId } = key;
    const chat = this.#chatOf(chatId);
    const opened = chat.openForDriver(key, leaderEpoch);
    const { message, configuration } = this.#beginnings.get(nameOfRun(key))!;
    this.#beginnings.delete(nameOfRun(key));
    const build = async (): Promise<TurnDriver> => {
      const billingMode = billingModeOf(await chat.rows(), runId);
      const turn: Turn = {
        key,
        mode,
        message,
        configuration,
        billingMode,
        placement: grant,
        leaderEpoch,
        publishLive,
        report,
        chat: {
          ...opened,
          readAttachment: (path) => attachments.read(chatId, path),
          writeAttachment: (path, bytes) => attachments.write(chatId, path, bytes),
        },
        interrupt: (interrupt) =>
          this.command({
            type: 'interrupt',
            commandId: `interrupt:${interrupt.interruptId}`,
            payload: { chatId, runId, ...interrupt },
          }),
      };
      return engineFor(engines, kind).start(turn);
    };
    return deferredDriver(build(), report);
  }

  /** Returns how the run was started, as far as the chat shows it. */
  async #admissionOf(chat: HostedChat, runId: string) {
    const rows = await chat.rows();
    const row = admittedRowOf(rows, runId);
    const message = shownWordsOf(rows, runId);
    if (!message || !row?.configuration) {
      const reason = `Run ${runId} cannot be continued; try the turn again.`;
      throw new CodedError('RESUME_UNAVAILABLE', reason);
    }
    const recorded = configurationNow(row.configuration, rows, runId);
    return { message, recorded, billingMode: billingModeOf(rows, runId) };
  }

  #assertOpen(): void {
    if (this.#isClosed) throw closedHost();
  }
}

const nameOfRun = ({ chatId, runId }: Pick<TurnKey, 'chatId' | 'runId'>) => `${chatId} ${runId}`;

function isApproval({ type, payload }: ChatCommand): boolean {
  if (type !== 'resolve-interrupt') return false;
  return (payload as CommandPayload<'resolve-interrupt'>).outcome === 'approved';
}

/** Tells whoever allows something that the turn isn't theirs to go on with now. */
function withApprovalHint(command: ChatCommand, answer: CommandAnswer): CommandAnswer {
  const isHeldUp = answer.code === 'RUN_ACTIVE_ON_ANOTHER_DEVICE';
  if (!isHeldUp || !isApproval(command)) return answer;
  const hint =
    'This paused turn stopped holding the chat, and another device has taken it over; deny the request or resume the turn once that run finishes.';
  return { ...answer, message: `${answer.message} ${hint}` };
}

function closedHost(): CodedError {
  return new CodedError('HOST_CLOSED', 'The Qiv agent host is closed.');
}

function reportCloseFailure(error: unknown): void {
  console.warn('[agent-host] A chat could not be closed:', error);
}
