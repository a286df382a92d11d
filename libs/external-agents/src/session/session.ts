/*
 * Keeps an agent's program and its session alive over a row of turns. #run takes a turn from the
 * #next promise, has #serveTurn serve it, reports how it ended, and then either waits for another
 * or ends the program. The first turn also connects and opens the session; after that a turn
 * begins its callback, applies settings, sends the prompt, and #endTurn flushes and records the
 * result. Updates and requests of the agent come in meanwhile and reach the callback only while
 * #isPrompting is set. The fields describe one turn at a time, so turns must not overlap.
 */
import type { ContentBlock, PromptResponse, SessionUpdate } from '@agentclientprotocol/sdk';
import { after, CodedError, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { optionOfCategory } from '../agents/options.ts';
import { connectToAgent, type AgentConnection } from '../connection/connection.ts';
import type { Dialect, Stop, UsageLimit } from '../dialects/dialect.ts';
import { openDialect } from '../dialects/open-dialect.ts';
import { usageField, type SessionUsage } from '../dialects/session-usage.ts';
import type { PromptReport } from '../projection/turn-totals.ts';
import type { LentTurn, SessionActor, SessionEvent, SessionOptions, TurnOutcome } from './actor.ts';
import { failureOfError, failureOfTurn, stopIn, stopped, type AgentFailure } from './failures.ts';
import { greet, openSession, type AgentFacts, type OpenedSession } from './opening.ts';
import { sendable } from './prompt-capabilities.ts';
import { sessionRecordOf, type AcpSessionRecord } from './record.ts';
import { applySettings } from './settings.ts';
import { ShownSession } from './shown-session.ts';
import { isOfSession, refusalOf } from './request-answers.ts';
import type { SessionMessage, TurnCallback } from './turn-callback.ts';

const CANCEL_MILLISECONDS = 10_000; // agents end what they run first
const CLOSE_MILLISECONDS = 3000;

const cancelled: TurnOutcome = { ok: true, stopReason: 'cancelled' };

/** Opens a session of an agent for a turn, and serves one turn after the other with it. */
export function openAcpSession(options: SessionOptions, first: LentTurn): SessionActor {
  return new AcpSession(options, first);
}

class AcpSession implements SessionActor {
  readonly #options: SessionOptions;
  readonly #dialect: Dialect;
  readonly #shown: ShownSession;
  /**
   * Aborted once and for good by close, unlike #stopTurn, which is made anew for each turn.
   */
  readonly #closing = new AbortController();
  readonly #message: SessionMessage;
  #connection: AgentConnection | undefined;
  #facts: AgentFacts | undefined;
  #skillRoots: readonly string[] = [];
  #sessionId: string | undefined;
  #priorUsage: SessionUsage | undefined;
  #limit: UsageLimit | undefined;
  /** Whether the agent has told of its limit in this turn. */
  #hasToldLimit = false;
  /**
   * Undefined means that nothing is known, and the record then keeps what the earlier one said.
   * Null is a value of its own and is written as such.
   */
  #defaultModeId: string | null | undefined;
  #promptedRequestId: string | null = null;
  /** Whether the agent knows nothing of the chat yet. */
  #isNew = false;
  /** Stops the turn that runs. */
  #stopTurn: AbortController | undefined;
  #callback: TurnCallback | undefined;
  /** Whether the person has stopped the latest turn. */
  #wasStopped = false;
  #isPrompting = false;
  /**
   * Holds the turn to come, or undefined to end the loop. A promise settles only once, so #run
   * puts a new one in place as soon as it has taken a turn.
   */
  #next: PromiseWithResolvers<LentTurn | undefined>;

  constructor(options: SessionOptions, first: LentTurn) {
    this.#options = options;
    this.#dialect = openDialect(options.adapter);
    // The callback is looked up at each change, so changes between turns update the shown session
    // without reaching a turn that has ended.
    this.#shown = new ShownSession(this.#dialect, (presentation) =>
      this.#callback?.sessionState(presentation),
    );
    this.#message = { id: options.createId(), committed: false };
    this.#next = Promise.withResolvers();
    this.#next.resolve(first);
    void this.#run();
  }

  /**
   * Meant for a resting session. A second turn lent before the first is taken would be lost, since
   * the promise is already settled.
   */
  lend(turn: LentTurn): void {
    this.#next.resolve(turn);
  }

  cancel(): void {
    this.#stopTurn?.abort();
  }

  /**
   * The abort comes first, so that #run finds the session closing however it wakes up. A turn that
   * is running is stopped, a resting session ends through the undefined.
   */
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
        // Replaced before the turn is served, so that a close or a dying program during the turn
        // isn't forgotten.
        this.#next = Promise.withResolvers();
        if (!lent) break;
        // close may have come after the turn was lent but before it was taken. Its undefined then
        // went to the settled promise, so the new one gets it here.
        if (this.#closing.signal.aborted) this.#next.resolve(undefined);
        const { requestId } = lent;
        const outcome = await this.#serveTurn(lent);
        const leavesWork =
          (this.#wasStopped || !outcome.ok) && this.#dialect.leavesCommands === true;
        // Says whether the session can take another turn. The connection is there whenever a
        // session id is, since #open sets it earlier. A failed opening leaves no id, and so ends
        // the loop.
        const resting =
          !leavesWork &&
          this.#sessionId !== undefined &&
          !this.#connection!.closed.aborted &&
          !this.#closing.signal.aborted;
        // What an agent has left running that is dead, was stopped or has failed must not work on beside the next turn.
        if (this.#connection?.closed.aborted || leavesWork) await this.#end();
        tell({ type: 'turnEnded', requestId, outcome, resting });
        if (!resting) break;
      }
    } catch (error) {
      failure = failureOfError(error, adapter);
    }
    const exited: SessionEvent = { type: 'adapterExited', ...(failure && { failure }) };
    // A program that has ended by itself keeps no turn waiting: the next one starts it anew.
    const isGone = this.#connection?.closed.aborted === true;
    // The exit is told once, before or after the cleanup. In the usual case the program has been
    // ended by the time anyone hears of it.
    if (isGone) tell(exited);
    await this.#end();
    if (!isGone) tell(exited);
  }

  async #serveTurn(lent: LentTurn): Promise<TurnOutcome> {
    this.#stopTurn = new AbortController();
    const { signal } = this.#stopTurn;
    const stopWaiting = this.#endWhenCancelled(signal);
    let report: PromptReport | undefined;
    let outcome: TurnOutcome;
    try {
      // Only a turn that finds no session opens one. Later turns get no opening in what they begin
      // with.
      const opened = this.#sessionId === undefined ? await this.#open(lent, signal) : undefined;
      // Must follow the opening, which fills in the skill folders, the earlier usage and the
      // presentation passed on here.
      this.#callback = lent.begin({
        requestId: lent.requestId,
        adapter: this.#options.adapter,
        dialect: this.#dialect,
        cwd: this.#options.cwd,
        presentation: this.#shown.presentation,
        priorUsage: this.#priorUsage,
        sessionMessage: this.#message,
        skillRoots: this.#skillRoots,
        toolsToken: this.#options.toolsToken,
        ...(opened && { opening: { record: this.#recordOf(lent), notice: opened.notice } }),
      });
      await this.#callback.ready;
      this.#defaultModeId = await applySettings(this.#connection!, lent, {
        adapter: this.#options.adapter,
        dialect: this.#dialect,
        sessionId: this.#sessionId!,
        shown: this.#shown,
        defaultModeId: this.#defaultModeId,
        signal,
      });
      const prompt = await this.#promptOf(lent);
      // While a session is open but no prompt runs, the stop handler sends nothing to the agent.
      // Without this check a turn stopped while its prompt was being built would still be sent.
      signal.throwIfAborted();
      ({ report, outcome } = await this.#prompt(lent, prompt));
    } catch (error) {
      // Once the person has stopped the turn, whatever error follows counts as a cancellation and
      // not as a failure.
      outcome = signal.aborted ? cancelled : { ok: false, failure: this.#failureOf(error) };
    }
    // Cleared before the turn is flushed, so that late updates don't reach a callback that is
    // finishing.
    this.#isPrompting = false;
    this.#wasStopped = signal.aborted;
    // Also calls off the timer set by a stop. Otherwise it would end the program ten seconds
    // later, perhaps in the middle of the next turn.
    stopWaiting();
    const ended = await this.#endTurn(lent, report, outcome);
    this.#stopTurn = undefined;
    return ended;
  }

  /** Writes what is left of the turn, and keeps the session for the next one. */
  async #endTurn(
    lent: LentTurn,
    report: PromptReport | undefined,
    outcome: TurnOutcome,
  ): Promise<TurnOutcome> {
    const callback = this.#callback;
    // A turn that failed while opening never began a callback, so it has nothing to flush and
    // leaves no record here.
    if (!callback) return outcome;
    callback.cancelRequests();
    const { title, failure } = await callback.flush(report, outcome);
    this.#callback = undefined;
    // When the flush fails the earlier usage stays, and so it does when the turn brought no
    // report.
    if (!failure) this.#priorUsage = report?.usage ?? this.#priorUsage;
    // A failed flush turns a good outcome into a failure, while an outcome that had already failed
    // keeps its own reason.
    const ended: TurnOutcome =
      outcome.ok && failure ? { ok: false, failure } : outcome.ok ? { ...outcome, title } : outcome;
    // An agent that works and tells of no limit has none any more.
    if (ended.ok && !this.#wasStopped && !this.#hasToldLimit) this.#limit = undefined;
    // Recorded last, because the record takes in the usage and the limit as settled above. A
    // record that can't be kept fails the turn, even one that went well.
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
      // What a stop does depends on how far the turn is. During the opening it ends the program,
      // between opening and prompt it leaves the rest to the checks of the signal, and during a
      // prompt it asks the agent to cancel.
      if (!this.#isPrompting) {
        // Nothing of the protocol stops what comes before a prompt.
        if (this.#sessionId === undefined) void connection.process.end();
        return;
      }
      connection.notify('session/cancel', { sessionId: this.#sessionId });
      // The agent has ten seconds to finish the prompt by itself. If the turn ends sooner, the
      // returned function clears the timer and the program lives on.
      callOff = after(CANCEL_MILLISECONDS, () => void connection.process.end());
    };
    signal.addEventListener('abort', stop, { once: true });
    return () => {
      signal.removeEventListener('abort', stop);
      callOff?.();
    };
  }

  async #open(lent: LentTurn, signal: AbortSignal): Promise<OpenedSession> {
    const { adapter, cwd, onFrame, environment, publishSkills, mcpServers, tell } = this.#options;
    this.#skillRoots = await publishSkills(signal);
    // Until there is a connection the stop handler has nothing to end, so the signal is checked by
    // hand here and again after connecting.
    signal.throwIfAborted();
    const connection = await connectToAgent({
      adapter,
      cwd,
      onFrame,
      environment,
      onNotification: (method, params) => this.#takeNotification(method, params),
      onRequest: (method, params, asked) => this.#serve(method, params, asked),
    });
    // Stored before the greeting, so that a stop can end the program during it and #end can find
    // it after a failure.
    this.#connection = connection;
    // Wakes #run when the program dies while resting. Otherwise the loop would wait for a turn
    // that this session can no longer serve.
    connection.closed.addEventListener('abort', () => this.#next.resolve(undefined));
    signal.throwIfAborted();
    this.#facts = await greet(connection, this.#dialect);
    const { record, configuration } = lent;
    this.#defaultModeId = record?.defaultModeId;
    // Null in a record takes back an earlier limit, and here means the same as none.
    this.#limit = record?.limit ?? undefined;
    const opened = await openSession(connection, this.#dialect, this.#facts, {
      agentId: adapter.id,
      cwd,
      mcpServers,
      obeysProject: this.#options.obeysProject,
      skillRoots: this.#skillRoots,
      configuration,
      record,
    });
    this.#isNew = opened.isNew;
    // Usage and the prompted request belong to the earlier session, so a new one starts without
    // them. The default mode and the limit above are carried over either way.
    if (!opened.isNew) {
      this.#priorUsage = record?.acpPriorUsage;
      this.#promptedRequestId = record?.acpPromptedRequestId ?? null;
    }
    // Until the id is set, #takeUpdate keeps updates aside, such as those that come while a
    // session is loading. Set together with adopt, with no wait between, so none falls in the gap.
    this.#sessionId = opened.sessionId;
    this.#shown.adopt(opened.sessionId, opened.answer);
    tell({ type: 'opened' });
    return opened;
  }

  async #promptOf(lent: LentTurn): Promise<readonly ContentBlock[]> {
    // This stays true until a prompt has been answered, so after a failed first prompt the next
    // turn is again built for an agent that knows nothing.
    const first = this.#isNew;
    const blocks = await lent.prompt({ sessionId: first ? undefined : this.#sessionId, first });
    const { promptCapabilities = {} } = this.#facts!.capabilities;
    return sendable(blocks, promptCapabilities, this.#options.adapter.id);
  }

  async #prompt(
    { requestId, model }: LentTurn,
    prompt: readonly ContentBlock[],
  ): Promise<{ readonly report?: PromptReport; readonly outcome: TurnOutcome }> {
    const connection = this.#connection!;
    const sessionId = this.#sessionId!;
    const told = this.#dialect.beforePrompt?.(this.#shown.options);
    if (told) connection.notify(told.method, { sessionId, ...told.params });
    const metadata = this.#dialect.prompting?.({ sessionId, requestId });
    const sent = { sessionId, prompt, ...(metadata && { _meta: metadata }) };
    // Set before sending, so that the record of a turn that fails or is stopped still names the
    // request that the agent was given.
    this.#promptedRequestId = requestId;
    this.#hasToldLimit = false;
    this.#isPrompting = true;
    let answer: PromptResponse;
    try {
      answer = await connection.request<PromptResponse>('session/prompt', sent);
    } catch (error) {
      if (this.#stopTurn!.signal.aborted) return { outcome: cancelled };
      const { message, data } = Object(error) as {
        readonly message: string;
        readonly data?: unknown;
      };
      // A reason that the dialect already holds goes before one read from the error. With neither,
      // the error goes to #serveTurn, which describes it with the help of what the program wrote
      // to stderr.
      const stop = this.#dialect.stop ?? this.#dialect.stopOf?.({ message, data });
      if (!stop) throw error;
      return { outcome: this.#stoppedBy(stop) };
    }
    this.#isNew = false; // from here on it knows the chat
    const own = this.#dialect.usageIn?.(answer._meta, this.#priorUsage);
    const { usage } = answer as PlainRecord;
    // Usage in the answer itself goes before the dialect's. It is wrapped under the name that
    // usageField looks for, so both are read by the same rules.
    const report: PromptReport = {
      ...own,
      usage: usageField({ acpPriorUsage: usage }) ?? own?.usage,
      model: optionOfCategory(this.#shown.options, 'model')?.currentValue ?? model,
    };
    this.#takeLimit(answer._meta);
    const stop = this.#dialect.stopIn?.(answer._meta ?? {}) ?? stopIn(answer._meta);
    const { stopReason } = answer;
    // An answer can arrive and still tell of a stop. The turn then counts as failed, but its
    // report is kept for the totals.
    return { report, outcome: stop ? this.#stoppedBy(stop) : { ok: true, stopReason } };
  }

  #stoppedBy(stop: Stop): TurnOutcome {
    const { now = Date.now } = this.#options;
    return { ok: false, failure: stopped(this.#failureContext(), stop, now()) };
  }

  #takeLimit(metadata: unknown): void {
    if (!isPlainRecord(metadata)) return;
    const limit = this.#dialect.limitIn?.(metadata);
    if (!limit) return;
    this.#limit = limit;
    // Keeps #endTurn from clearing a limit that was told in this very turn.
    this.#hasToldLimit = true;
  }

  #takeNotification(method: string, params: unknown): void {
    if (!isPlainRecord(params)) return;
    switch (method) {
      case 'session/update':
        return this.#takeUpdate(params);
      case 'elicitation/complete': {
        const { elicitationId } = params;
        if (typeof elicitationId === 'string') this.#callback?.loginComplete(elicitationId);
        return undefined;
      }
      default: {
        const notice = this.#dialect.notice?.(method, params);
        if (notice?.type === 'options' && this.#sessionId !== undefined) {
          this.#shown.refreshOptions();
        }
        if (notice?.type === 'activity' && this.#isPrompting) {
          this.#callback?.activity(notice.activity);
        }
      }
    }
  }

  #takeUpdate(params: PlainRecord): void {
    if (!isPlainRecord(params.update)) return;
    const update = params.update as unknown as SessionUpdate;
    // With no id to compare with yet, the update is kept along with the session it names.
    if (this.#sessionId === undefined) return this.#shown.keepForLater(params.sessionId, update);
    if (!isOfSession(params, this.#sessionId)) return;
    // The shown session follows every update of its own, also between turns. The callback gets
    // them only during a prompt.
    this.#shown.update(update);
    if (this.#isPrompting) this.#callback?.update(update);
    if (update.sessionUpdate === 'usage_update') this.#takeLimit(update._meta);
  }

  async #serve(method: string, params: unknown, asked: AbortSignal): Promise<unknown> {
    // All three must hold: a turn has begun, its prompt is running, and the request names this
    // session. Otherwise the agent gets a refusal, or an error where a method has none.
    if (this.#callback && this.#isPrompting && isOfSession(params, this.#sessionId)) {
      return this.#callback.serve(method, params, asked);
    }
    const refusal = refusalOf(method, this.#dialect);
    if (refusal) return refusal;
    const message = 'This ACP filesystem request has no active session turn.';
    throw new CodedError('EXTERNAL_AGENT_INVALID_SESSION', message);
  }

  #failureOf(error: unknown): AgentFailure {
    const stderr = this.#connection?.process.stderr() ?? '';
    return failureOfTurn(this.#failureContext(), error, stderr);
  }

  #failureContext() {
    // A failure may come before the greeting is answered, when there are no facts yet.
    const authMethods = this.#facts?.authMethods ?? [];
    return { adapter: this.#options.adapter, authMethods, limit: this.#limit };
  }

  #recordOf(lent: LentTurn): AcpSessionRecord {
    const memory = {
      cwd: this.#options.cwd,
      sessionId: this.#sessionId,
      presentation: this.#shown.presentation,
      promptedRequestId: this.#promptedRequestId,
      defaultModeId: this.#defaultModeId,
      priorUsage: this.#priorUsage,
      limit: this.#limit,
    };
    return sessionRecordOf(memory, lent);
  }

  /** Closes the session where the agent can, and ends its program with all that it has started. */
  async #end(): Promise<void> {
    const connection = this.#connection;
    if (!connection) return;
    const sessionId = this.#sessionId;
    const canClose = this.#facts?.capabilities.sessionCapabilities?.close;
    // The session is closed only if the agent has announced that it can and is still there. An
    // error or a timeout after three seconds is ignored, since the program is ended next anyway.
    if (sessionId !== undefined && canClose && !connection.closed.aborted) {
      const closing = connection.call('session/close', { sessionId }, CLOSE_MILLISECONDS);
      await closing.catch(() => undefined);
    }
    await connection.process.end();
  }
}
