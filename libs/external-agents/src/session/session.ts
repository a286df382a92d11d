import type {
  ContentBlock,
  InitializeResponse,
  McpServer,
  NewSessionResponse,
  PromptResponse,
  SessionConfigOption,
  SessionUpdate,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import { after, CodedError, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { AcpAdapter } from '../agents/adapters.ts';
import {
  grokControlsSupported,
  grokNamespace,
  grokPermissionMetadata,
  grokPermissionNotification,
  grokPermissionsId,
  grokPlanningId,
  withGrokControls,
  withGrokModels,
} from '../agents/grok-controls.ts';
import {
  confirmedValues,
  modeDecision,
  nextStep,
  optionOfCategory,
  withoutPlanValues,
  type Configuration,
} from '../agents/options.ts';
import type { FrameTap } from '../connection/adapter-process.ts';
import { connectToAgent, type AgentConnection } from '../connection/connection.ts';
import { grokPromptUsageOf, type GrokNotification } from '../projection/grok-presentation.ts';
import { permissionPersistence } from '../projection/permission-payload.ts';
import {
  emptyPresentation,
  presentationAfter,
  type SessionPresentation,
} from '../projection/presentation.ts';
import { promptUsageOf } from '../projection/prompt-usage.ts';
import type { SessionUsage } from '../projection/session-usage.ts';
import type { PromptReport } from '../projection/turn-projection.ts';
import {
  callError,
  claudeLimitOf,
  failureOfCall,
  failureOfError,
  stopIn,
  stopped,
  type AgentFailure,
  type Stop,
  type UsageLimit,
} from './failures.ts';
import { grokFailureOf } from './grok-failures.ts';
import { sendable } from './prompt-capabilities.ts';
import type { AcpSessionRecord } from './record.ts';
import {
  isOfSession,
  refusalOf,
  type CallbackInput,
  type SessionMessage,
  type TurnCallback,
} from './turn-callback.ts';

/** One turn of a chat, lent a session. */
export interface LentTurn {
  readonly requestId: string;
  /** The model that the chat asks for. */
  readonly model?: string | undefined;
  readonly configuration: Configuration;
  /** The chat's last session with this agent. */
  readonly record?: AcpSessionRecord | undefined;
  /** The prompt for a session that has seen the chat up to its own last turn, or nothing of it when it is new. */
  prompt(session: {
    readonly sessionId?: string | undefined;
    readonly first: boolean;
  }): Promise<readonly ContentBlock[]>;
  begin(input: CallbackInput): TurnCallback;
}

export type TurnOutcome =
  | { readonly ok: true; readonly stopReason: string; readonly title?: string | undefined }
  | { readonly ok: false; readonly failure: AgentFailure };

export type SessionEvent =
  | { readonly type: 'opened' }
  | {
      readonly type: 'turnEnded';
      readonly requestId: string;
      readonly outcome: TurnOutcome;
      /** Whether the session can serve another turn. */
      readonly resting: boolean;
    }
  | { readonly type: 'adapterExited'; readonly failure?: AgentFailure };

/** A session as the pool knows it. */
export interface SessionActor {
  lend(turn: LentTurn): void;
  /** Ends the turn that runs. */
  cancel(): void;
  close(): void;
  /** Ends its program at once. */
  kill(): void;
}

export interface SessionOptions {
  readonly adapter: AcpAdapter;
  readonly cwd: string;
  readonly mcpServers: readonly McpServer[];
  readonly publishSkills: (signal: AbortSignal) => Promise<readonly string[]>;
  readonly createId: () => string;
  readonly bind?: CallbackInput['bind'];
  readonly onFrame?: FrameTap | undefined;
  readonly environment?: NodeJS.ProcessEnv | undefined;
  readonly tell: (event: SessionEvent) => void;
  readonly now?: () => number;
}

interface Facts {
  readonly agentCapabilities: NonNullable<InitializeResponse['agentCapabilities']>;
  readonly authMethods: readonly PlainRecord[];
  readonly permissionReadback: boolean;
  readonly pluginDirectories: boolean;
  readonly grokControls: boolean;
}

const OPEN_MILLISECONDS = 120_000; // the agent may have to start tool servers of the person's own
const SETTING_MILLISECONDS = 30_000;
const CANCEL_MILLISECONDS = 10_000; // agents end what they run first
const CLOSE_MILLISECONDS = 3000;

const cancelled: TurnOutcome = { ok: true, stopReason: 'cancelled' };

/** Opens a session of an agent for a turn, and serves one turn after the other with it. */
export function openAcpSession(options: SessionOptions, first: LentTurn): SessionActor {
  return new AcpSession(options, first);
}

class AcpSession implements SessionActor {
  readonly #options: SessionOptions;
  readonly #closing = new AbortController();
  readonly #message: SessionMessage;
  #connection: AgentConnection | undefined;
  #facts: Facts | undefined;
  #skillRoots: readonly string[] = [];
  #sessionId: string | undefined;
  /** Updates of a session whose id isn't known yet. */
  #early: PlainRecord[] | undefined = [];
  #presentation: SessionPresentation = emptyPresentation;
  #grokAutoAvailable = false;
  #grokModels: unknown;
  #grokStop: Stop | undefined;
  /** Whether Grok was last told to plan. */
  #isPlanning = false;
  #priorUsage: SessionUsage | undefined;
  #limit: UsageLimit | undefined;
  #defaultModeId: string | null | undefined;
  #promptedRequestId: string | null = null;
  #notice: string | undefined;
  #isNew = false;
  /** The turn that runs. */
  #turn: { readonly lent: LentTurn; readonly cancel: AbortController } | undefined;
  #callback: TurnCallback | undefined;
  #isPrompting = false;
  #next: PromiseWithResolvers<LentTurn | undefined>;

  constructor(options: SessionOptions, first: LentTurn) {
    this.#options = options;
    this.#message = { id: options.createId(), committed: false };
    this.#next = Promise.withResolvers();
    this.#next.resolve(first);
    void this.#run();
  }

  lend(turn: LentTurn): void {
    this.#next.resolve(turn);
  }

  cancel(): void {
    this.#turn?.cancel.abort();
  }

  close(): void {
    this.#closing.abort();
    this.#next.resolve(undefined);
    this.cancel();
  }

  kill(): void {
    this.close();
    void this.#connection?.process.end();
  }

  async #run(): Promise<void> {
    const { tell, adapter } = this.#options;
    let failure: AgentFailure | undefined;
    try {
      for (;;) {
        const lent = await this.#next.promise;
        this.#next = Promise.withResolvers();
        if (!lent) break;
        if (this.#closing.signal.aborted) this.#next.resolve(undefined);
        const { requestId } = lent;
        const outcome = await this.#serveTurn(lent);
        const resting =
          this.#sessionId !== undefined &&
          !this.#connection!.closed.aborted &&
          !this.#closing.signal.aborted;
        // What a dead agent has left running must not work on beside the next turn.
        if (this.#connection?.closed.aborted) await this.#end();
        tell({ type: 'turnEnded', requestId, outcome, resting });
        if (!resting) break;
      }
    } catch (error) {
      failure = failureOfError(error, adapter);
    }
    const exited: SessionEvent = { type: 'adapterExited', ...(failure && { failure }) };
    // A program that has ended by itself keeps no turn waiting: the next one starts it anew.
    const isGone = this.#connection?.closed.aborted === true;
    if (isGone) tell(exited);
    await this.#end();
    if (!isGone) tell(exited);
  }

  async #serveTurn(lent: LentTurn): Promise<TurnOutcome> {
    const cancel = new AbortController();
    this.#turn = { lent, cancel };
    this.#grokStop = undefined;
    const stopWaiting = this.#endWhenCancelled(cancel.signal);
    let report: PromptReport | undefined;
    let outcome: TurnOutcome;
    try {
      const isOpening = this.#sessionId === undefined;
      if (isOpening) {
        await this.#open(lent, cancel.signal);
        this.#options.tell({ type: 'opened' });
      }
      this.#callback = lent.begin({
        requestId: lent.requestId,
        adapter: this.#options.adapter,
        cwd: this.#options.cwd,
        presentation: this.#presentation,
        priorUsage: this.#priorUsage,
        permissionReadback: this.#facts!.permissionReadback,
        sessionMessage: this.#message,
        skillRoots: this.#skillRoots,
        bind: this.#options.bind,
        ...(isOpening && {
          opening: { record: this.#recordOf(lent), notice: this.#notice },
        }),
      });
      await this.#callback.ready;
      await this.#configure(lent, cancel.signal);
      const prompt = await this.#promptOf(lent);
      cancel.signal.throwIfAborted();
      ({ report, outcome } = await this.#prompt(lent, prompt));
    } catch (error) {
      outcome = cancel.signal.aborted ? cancelled : { ok: false, failure: this.#failureOf(error) };
    }
    this.#isPrompting = false;
    stopWaiting();
    const ended = await this.#endTurn(lent, report, outcome);
    this.#turn = undefined;
    return ended;
  }

  /** Writes what is left of the turn, and keeps the session for the next one. */
  async #endTurn(
    lent: LentTurn,
    report: PromptReport | undefined,
    outcome: TurnOutcome,
  ): Promise<TurnOutcome> {
    const callback = this.#callback;
    if (!callback) return outcome;
    callback.cancelRequests();
    const { title, failure } = await callback.flush(report);
    this.#callback = undefined;
    if (!failure) this.#priorUsage = report?.usage ?? this.#priorUsage;
    const ended: TurnOutcome =
      outcome.ok && failure ? { ok: false, failure } : outcome.ok ? { ...outcome, title } : outcome;
    const lost = await callback.record(this.#recordOf(lent), { required: ended.ok });
    return lost ? { ok: false, failure: lost } : ended;
  }

  /** Asks the agent to stop, and ends its program when it doesn't. */
  #endWhenCancelled(signal: AbortSignal): () => void {
    let callOff: (() => void) | undefined;
    const stop = (): void => {
      this.#callback?.cancelRequests();
      const connection = this.#connection;
      if (!connection) return;
      if (!this.#isPrompting) {
        // Nothing of the protocol stops what comes before a prompt.
        if (this.#sessionId === undefined) void connection.process.end();
        return;
      }
      connection.notify('session/cancel', { sessionId: this.#sessionId });
      callOff = after(CANCEL_MILLISECONDS, () => void connection.process.end());
    };
    signal.addEventListener('abort', stop, { once: true });
    return () => {
      signal.removeEventListener('abort', stop);
      callOff?.();
    };
  }

  async #open(lent: LentTurn, signal: AbortSignal): Promise<void> {
    const { adapter, cwd, onFrame, environment, publishSkills, mcpServers } = this.#options;
    this.#skillRoots = await publishSkills(signal);
    signal.throwIfAborted();
    this.#connection = await connectToAgent({
      adapter,
      cwd,
      onFrame,
      environment,
      onNotification: (method, params) => this.#takeNotification(method, params),
      onRequest: (method, params, asked) => this.#serve(method, params, asked),
    });
    this.#connection.closed.addEventListener('abort', () => this.#next.resolve(undefined));
    signal.throwIfAborted();
    const isGrok = adapter.id === 'grok';
    const answer = await this.#call<InitializeResponse>(
      'initialize',
      {
        protocolVersion: 1,
        clientCapabilities: {
          fs: { readTextFile: !isGrok, writeTextFile: !isGrok },
          elicitation: { form: {}, url: {} },
        },
        clientInfo: { name: 'qiv-host', version: '1' },
        ...(isGrok && { _meta: { clientIdentifier: 'qiv-host', clientVersion: '1' } }),
        ...(adapter.id === 'codex' && { _meta: { [permissionPersistence]: { version: 1 } } }),
      },
      OPEN_MILLISECONDS,
    );
    this.#takeFacts(answer);
    await this.#openSession(lent, mcpServers);
  }

  #takeFacts(answer: InitializeResponse): void {
    const { adapter, mcpServers } = this.#options;
    const { id } = adapter;
    const { protocolVersion, agentCapabilities = {}, authMethods = [], _meta: meta = {} } = answer;
    const told = agentCapabilities._meta ?? {};
    const isTold = (name: string) => meta?.[name] ?? told[name];
    this.#facts = {
      agentCapabilities,
      authMethods: authMethods as unknown as readonly PlainRecord[],
      permissionReadback: id === 'codex' && isPlainRecord(isTold(permissionPersistence)),
      pluginDirectories: isTold(`${grokNamespace}/pluginDirs`) === true,
      grokControls: grokControlsSupported(id, meta),
    };
    const refuse = (message: string): never => {
      throw new CodedError('EXTERNAL_AGENT_UNAVAILABLE', message);
    };
    if (protocolVersion !== 1) {
      refuse(
        `${id} speaks ACP version ${protocolVersion}; this Qiv Host speaks 1. Update one of them.`,
      );
    }
    const takesFolders = agentCapabilities.sessionCapabilities?.additionalDirectories;
    if (this.#skillRoots.length > 0 && !takesFolders && !this.#facts.pluginDirectories) {
      refuse(`${id} does not support ACP additional directories required for Qiv skills.`);
    }
    if (mcpServers.length > 0 && !agentCapabilities.mcpCapabilities?.http) {
      refuse(`${id} does not support the HTTP MCP server required by Qiv.`);
    }
  }

  /** Goes on in the chat's earlier session where the agent can: resumes it, else loads it, else opens a new one. */
  async #openSession(
    { record, configuration }: LentTurn,
    mcpServers: readonly McpServer[],
  ): Promise<void> {
    const { adapter, cwd } = this.#options;
    const { agentCapabilities } = this.#facts!;
    const shared = { cwd, mcpServers, ...this.#lifecycleDirectories(configuration) };
    const isMoved = record !== undefined && record.acpSessionId !== '' && record.cwd !== cwd;
    const known = isMoved ? undefined : record?.acpSessionId || undefined;
    const ways = [
      ...(agentCapabilities.sessionCapabilities?.resume ? ['session/resume'] : []),
      ...(agentCapabilities.loadSession ? ['session/load'] : []),
    ];
    this.#defaultModeId = record?.defaultModeId;
    this.#limit = record?.limit ?? undefined;
    for (const method of known === undefined ? [] : ways) {
      try {
        const params = { sessionId: known, ...shared };
        const answer = await this.#call<NewSessionResponse>(method, params, OPEN_MILLISECONDS);
        this.#priorUsage = record?.acpPriorUsage;
        this.#promptedRequestId = record?.acpPromptedRequestId ?? null;
        return this.#adopt(known!, answer ?? {});
      } catch (error) {
        if (!isLostSession(error) || this.#connection!.closed.aborted) throw error;
      }
    }
    if (isMoved) {
      this.#notice = `${adapter.id} moved to a different Qiv checkout, so it is starting a new session in that tree. Its earlier conversation remains in this chat but is not in the new agent session.`;
    } else if (known !== undefined) {
      this.#notice = `${adapter.id} could not restore this chat's earlier session, so it is starting a new one. Everything before this point is missing from its own context.`;
    }
    this.#isNew = true;
    const answer = await this.#call<NewSessionResponse>('session/new', shared, OPEN_MILLISECONDS);
    this.#adopt(answer.sessionId, answer);
  }

  #adopt(sessionId: string, answer: Partial<NewSessionResponse>): void {
    this.#sessionId = sessionId;
    const { modes, configOptions } = answer;
    const modeId = modes?.currentModeId;
    const early = this.#early ?? [];
    this.#early = undefined;
    this.#presentation = {
      ...this.#presentation,
      sessionId,
      configOptions: this.#shownOptions(configOptions ?? []),
      ...(modeId !== undefined && { modeId }),
      ...(modes && {
        modes: modes.availableModes.filter(({ id }) => id !== 'plan' || id === modeId),
      }),
    };
    for (const params of early) if (isOfSession(params, sessionId)) this.#present(params.update);
  }

  /** The agent's options, with what Qiv adds to those of some agents. */
  #shownOptions(
    options: readonly SessionConfigOption[],
    selection?: Configuration,
  ): readonly SessionConfigOption[] {
    const { grokControls } = this.#facts!;
    const withModels = withGrokModels(options, this.#grokModels) ?? options;
    const context = { grokControls, grokAutoAvailable: this.#grokAutoAvailable };
    const before = this.#presentation.configOptions.find(({ id }) => id === grokPermissionsId);
    const kept = before ? { [grokPermissionsId]: before.currentValue } : {};
    return withoutPlanValues(withGrokControls(context, withModels, { ...kept, ...selection }));
  }

  #lifecycleDirectories(configuration: Configuration): object {
    const { agentCapabilities, pluginDirectories, grokControls } = this.#facts!;
    const roots = this.#skillRoots;
    const takesFolders = agentCapabilities.sessionCapabilities?.additionalDirectories;
    return {
      ...(takesFolders && roots.length > 0 && { additionalDirectories: roots }),
      ...((pluginDirectories || grokControls) && {
        _meta: {
          [`${grokNamespace}/restore_code`]: false,
          ...(grokControls && grokPermissionMetadata(configuration[grokPermissionsId])),
          ...(roots.length > 0 && { pluginDirs: roots.map((root) => `${root}/.agents`) }),
        },
      }),
    };
  }

  /** Sets what the turn asks for, one option after the other: each answer may change what is offered. */
  async #configure(lent: LentTurn, signal: AbortSignal): Promise<void> {
    const { adapter } = this.#options;
    const configured = new Set<string>();
    const sessionId = this.#sessionId;
    const toPlan = lent.configuration[grokPlanningId] === true;
    const isPlanning = this.#isPlanning || this.#presentation.modeId === 'plan';
    if (this.#facts!.grokControls && (toPlan || isPlanning)) {
      const modeId = toPlan ? 'plan' : 'default';
      await this.#call('session/set_mode', { sessionId, modeId }, SETTING_MILLISECONDS);
      this.#isPlanning = toPlan;
      this.#show({ ...this.#presentation, modeId: 'default' }); // planning is shown as a setting
    }
    for (;;) {
      signal.throwIfAborted();
      const { configOptions } = this.#presentation;
      const mode = modeDecision(configOptions, {
        requested: lent.configuration,
        known: this.#defaultModeId,
        adapter,
        grokAutoAvailable: this.#grokAutoAvailable,
      });
      const model = optionOfCategory(configOptions, 'model');
      const asked = {
        ...(model && lent.model !== undefined && { [model.id]: lent.model }),
        ...lent.configuration,
        ...(mode && { [mode.optionId]: mode.value }),
      };
      const step = nextStep(configOptions, { asked, configured });
      if (!step) {
        if (mode) this.#defaultModeId = mode.isDefault ? mode.value : null;
        return;
      }
      if (step.type === 'refuse') throw new CodedError(step.code, step.message);
      const { option, value } = step;
      configured.add(option.id);
      if (option.id.startsWith('qiv.grok.')) {
        const selected = { [option.id]: value };
        this.#show({
          ...this.#presentation,
          configOptions: this.#shownOptions(configOptions, selected),
        });
        continue;
      }
      const answer = await this.#call<SetSessionConfigOptionResponse>(
        'session/set_config_option',
        {
          sessionId,
          configId: option.id,
          value,
          ...(option.type === 'boolean' && { type: 'boolean' }),
        },
        SETTING_MILLISECONDS,
      );
      const options = this.#shownOptions(answer?.configOptions ?? []);
      this.#show({ ...this.#presentation, configOptions: options });
    }
  }

  async #promptOf(lent: LentTurn): Promise<readonly ContentBlock[]> {
    const first = this.#isNew;
    const blocks = await lent.prompt({ sessionId: first ? undefined : this.#sessionId, first });
    const { promptCapabilities = {} } = this.#facts!.agentCapabilities;
    return sendable(blocks, promptCapabilities, this.#options.adapter.id);
  }

  async #prompt(
    { requestId, model }: LentTurn,
    prompt: readonly ContentBlock[],
  ): Promise<{ readonly report?: PromptReport; readonly outcome: TurnOutcome }> {
    const { adapter, now = Date.now } = this.#options;
    const sessionId = this.#sessionId!;
    const isGrok = adapter.id === 'grok';
    if (this.#facts!.grokControls) {
      const mode = confirmedValues(this.#presentation.configOptions)[grokPermissionsId];
      this.#connection!.notify(grokPermissionNotification, {
        sessionId,
        ...grokPermissionMetadata(mode),
      });
    }
    this.#promptedRequestId = requestId;
    this.#isPrompting = true;
    const sent = { sessionId, prompt, ...(isGrok && { _meta: { promptId: requestId } }) };
    let answer: PromptResponse;
    try {
      answer = await this.#connection!.request<PromptResponse>('session/prompt', sent);
    } catch (error) {
      const { signal } = this.#turn!.cancel;
      if (signal.aborted) return { outcome: cancelled };
      if (!this.#grokStop) throw error;
      return { outcome: this.#stoppedBy(this.#grokStop, undefined, now()) };
    }
    this.#isNew = false; // from here on it knows the chat
    const { configOptions } = this.#presentation;
    const usage = promptUsageOf(answer, adapter.id, this.#priorUsage);
    const report: PromptReport = {
      usage,
      model: optionOfCategory(configOptions, 'model')?.currentValue ?? model,
      ...(isGrok && { grokUsage: grokPromptUsageOf(answer._meta) }),
    };
    const stop = stopIn(answer._meta);
    const outcome: TurnOutcome = stop
      ? this.#stoppedBy(stop, answer._meta, now())
      : { ok: true, stopReason: answer.stopReason };
    return { report, outcome };
  }

  #stoppedBy(stop: Stop, metadata: unknown, now: number): TurnOutcome {
    const { failure, limit } = stopped(this.#failureContext(), stop, metadata, now);
    this.#limit = limit;
    return { ok: false, failure };
  }

  #takeNotification(method: string, params: unknown): void {
    if (!isPlainRecord(params)) return;
    if (method === 'elicitation/complete') {
      if (typeof params.elicitationId === 'string') {
        this.#callback?.loginComplete(params.elicitationId);
      }
      return;
    }
    if (method.startsWith(`_${grokNamespace}/`)) return this.#takeGrok(method, params);
    if (method !== 'session/update') return;
    if (this.#early) {
      // An agent that loads a session repeats all that was said in it.
      const { sessionUpdate } = isPlainRecord(params.update) ? params.update : {};
      if (typeof sessionUpdate === 'string' && ofSession.has(sessionUpdate))
        this.#early.push(params);
      return;
    }
    if (!isOfSession(params, this.#sessionId) || !isPlainRecord(params.update)) return;
    this.#present(params.update);
    if (this.#isPrompting) this.#callback?.update(params.update as unknown as SessionUpdate);
    if (params.update.sessionUpdate === 'usage_update') {
      this.#limit = claudeLimitOf(params.update._meta) ?? this.#limit;
    }
  }

  #present(told: unknown): void {
    const update = told as SessionUpdate;
    const next = presentationAfter(this.#presentation, update);
    if (next === this.#presentation) return;
    const isOptions = update.sessionUpdate === 'config_option_update';
    this.#show(
      isOptions ? { ...next, configOptions: this.#shownOptions(next.configOptions) } : next,
    );
  }

  #show(presentation: SessionPresentation): void {
    this.#presentation = presentation;
    this.#callback?.sessionState(presentation);
  }

  #takeGrok(method: string, params: PlainRecord): void {
    if (this.#options.adapter.id !== 'grok') return;
    if (method.endsWith('/models')) {
      this.#grokModels = params;
      const options = withGrokModels(this.#presentation.configOptions, params);
      if (options) this.#show({ ...this.#presentation, configOptions: options });
      return;
    }
    if (method.endsWith('/settings')) {
      this.#grokAutoAvailable = params.autoPermissionModeAvailable === true;
      const options = this.#facts && this.#shownOptions(this.#presentation.configOptions);
      if (options) this.#show({ ...this.#presentation, configOptions: options });
      return;
    }
    const { update, _meta: meta = {} } = params;
    const requestId = this.#turn?.lent.requestId;
    const isTaken =
      this.#isPrompting &&
      isOfSession(params, this.#sessionId) &&
      isPlainRecord(update) &&
      isPlainRecord(meta) &&
      meta.isReplay !== true &&
      this.#promptedRequestId === requestId &&
      (meta.promptId ?? requestId) === requestId;
    if (!isTaken) return;
    this.#callback?.grokNotification(params as unknown as GrokNotification);
    this.#grokStop = grokFailureOf(update) ?? this.#grokStop;
  }

  async #serve(method: string, params: unknown, asked: AbortSignal): Promise<unknown> {
    if (this.#callback && this.#isPrompting && isOfSession(params, this.#sessionId)) {
      return this.#callback.serve(method, params, asked);
    }
    const refusal = refusalOf(method);
    if (refusal) return refusal;
    const message = 'This ACP filesystem request has no active session turn.';
    throw new CodedError('EXTERNAL_AGENT_INVALID_SESSION', message);
  }

  async #call<Answer>(method: string, params: object, milliseconds: number): Promise<Answer> {
    const late = Promise.withResolvers<never>();
    const callOff = after(milliseconds, () =>
      late.reject(new Error(`it did not answer "${method}" within ${milliseconds / 1000} s`)),
    );
    try {
      const answer = this.#connection!.request<Answer>(method, params);
      return await Promise.race([answer, late.promise]);
    } finally {
      callOff();
    }
  }

  #failureOf(error: unknown): AgentFailure {
    const { adapter } = this.#options;
    const { code, details } = Object(error) as PlainRecord;
    const isOwn =
      typeof code === 'string' && (error instanceof CodedError || details !== undefined);
    const stderr = this.#connection?.process.stderr() ?? '';
    return isOwn
      ? failureOfError(error, adapter)
      : failureOfCall(this.#failureContext(), callError(error, stderr));
  }

  #failureContext() {
    const authMethods = this.#facts?.authMethods ?? [];
    return { adapter: this.#options.adapter, authMethods, limit: this.#limit };
  }

  #recordOf({ model, record }: LentTurn): AcpSessionRecord {
    const { configOptions, hostId, title = record?.title } = this.#presentation;
    const mode = optionOfCategory(configOptions, 'mode')?.currentValue ?? this.#presentation.modeId;
    const answering = optionOfCategory(configOptions, 'model')?.currentValue ?? model;
    const defaultModeId = this.#defaultModeId ?? record?.defaultModeId;
    const limit = this.#limit ?? (record?.limit ? null : undefined);
    return {
      acpSessionId: this.#sessionId ?? '',
      ...(hostId !== undefined && { hostId }),
      acpPromptedRequestId: this.#promptedRequestId,
      cwd: this.#options.cwd,
      ...(mode !== undefined && { mode }),
      ...(this.#defaultModeId === null
        ? { defaultModeId: null }
        : defaultModeId !== undefined && { defaultModeId }),
      ...(answering !== undefined && { model: answering }),
      config: confirmedValues(configOptions),
      ...(this.#priorUsage && { acpPriorUsage: this.#priorUsage }),
      ...(title !== undefined && { title }),
      ...(limit !== undefined && { limit }),
    };
  }

  /** Closes the session where the agent can, and ends its program with all that it has started. */
  async #end(): Promise<void> {
    const connection = this.#connection;
    if (!connection) return;
    const sessionId = this.#sessionId;
    const canClose = this.#facts?.agentCapabilities.sessionCapabilities?.close;
    if (sessionId !== undefined && canClose && !connection.closed.aborted) {
      await this.#call('session/close', { sessionId }, CLOSE_MILLISECONDS).catch(() => undefined);
    }
    await connection.process.end();
  }
}

/** Updates that concern the session as a whole. */
const ofSession: ReadonlySet<string> = new Set([
  'plan',
  'plan_update',
  'plan_removed',
  'available_commands_update',
  'config_option_update',
  'current_mode_update',
  'session_info_update',
]);

/** The agent doesn't know the session any more, while everything else is well. */
function isLostSession(error: unknown): boolean {
  const { code, message } = Object(error) as PlainRecord;
  if (code === -32_002 || code === -32_601) return true;
  return (
    /session|conversation|thread|rollout/i.test(String(message)) &&
    /not found|unknown|no such|does not exist|expired|missing/i.test(String(message))
  );
}
