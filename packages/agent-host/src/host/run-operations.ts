// Runs as single operations that wait for their ends, for callers that don't follow a chat row by row.

import { CodedError, isPlainRecord, randomUuid } from '@zorlen/core';
import { waitFor } from 'xstate';
import type { RunSnapshot } from '../contract/channel.ts';
import type {
  ChatCommand,
  CommandAnswer,
  CommandPayload,
  RunCommandType,
} from '../contract/commands.ts';
import type { History } from '../contract/history.ts';
import { currentRunOf, type InterruptAnswer } from '../contract/ledger.ts';
import type { ChatRunActor } from '../run/chat-run-actor.ts';
import type { Claimed } from '../run/registry.ts';
import type { HostedChat } from './hosted-chat.ts';
import { kindOf } from './prepare-runs.ts';
import { turnOfRun, withFailureOf } from './run-snapshot.ts';

/** What the operations need of the host. */
export interface RunOperationsHost {
  command(command: ChatCommand): Promise<CommandAnswer>;
  claim(chatId: string): Promise<Claimed>;
  chatOf(chatId: string): HostedChat;
  actorOf(chatId: string): ChatRunActor | undefined;
  isFenced(chatId: string): boolean;
  /** Aborts when the host closes. */
  readonly closing: AbortSignal;
}

export interface PendingInterrupt {
  readonly interruptId: string;
  readonly runId: string;
  readonly kind: string;
  readonly prompt: string;
  readonly payload?: unknown;
}

/** The id of the command that an operation sends. A random one when absent. */
interface WithCommand {
  readonly commandId?: string;
}

export class RunOperations {
  readonly #host: RunOperationsHost;
  /** The chats of the runs that this host has seen. */
  readonly #chats = new Map<string, string>();
  /** The starts that aren't answered yet, by chat. */
  readonly #admissions = new Map<
    string,
    { readonly runId: string; readonly answer: Promise<CommandAnswer> }
  >();

  constructor(host: RunOperationsHost) {
    this.#host = host;
  }

  /** Hears of every command, whoever has sent it. */
  async note({ type, payload }: ChatCommand, answer: Promise<CommandAnswer>): Promise<void> {
    const { chatId, runId } = isPlainRecord(payload) ? payload : {};
    if (typeof chatId !== 'string' || typeof runId !== 'string') return;
    const admission = { runId, answer };
    if (type === 'start') this.#admissions.set(chatId, admission);
    try {
      const { status } = await answer;
      if (status !== 'refused') this.#chats.set(runId, chatId);
    } catch {
      // Whoever has sent the command hears of it.
    }
    if (this.#admissions.get(chatId) === admission) this.#admissions.delete(chatId);
  }

  noteRuns(chatId: string, runIds: Iterable<string>): void {
    for (const runId of runIds) this.#chats.set(runId, chatId);
  }

  /** Starts a run. With Qiv's own agent it gives the messages once the run is over. */
  async admit({
    commandId,
    retainedMessageIds,
    ...run
  }: WithCommand & CommandPayload<'start'>): Promise<History> {
    this.#assertOpen();
    const { chatId, runId, trigger, configuration } = run;
    const retained = trigger !== 'submit' && retainedMessageIds && [...retainedMessageIds];
    await this.#send('start', commandId ?? `start:${runId}`, {
      ...run,
      ...(retained && { retainedMessageIds: retained }),
    });
    if (kindOf(configuration) === 'qiv') await this.#slotReleased(chatId);
    else await this.#reserved(chatId).catch(() => undefined);
    if (this.#host.isFenced(chatId)) {
      throw new CodedError('LEADERSHIP_LOST', `This host no longer leads chat ${chatId}.`);
    }
    return this.#host.chatOf(chatId).history();
  }

  /** Goes on with the chat's last run, if it can. */
  async resume(chatId: string, { commandId = randomUuid() }: WithCommand = {}): Promise<History> {
    this.#assertOpen();
    const chat = this.#host.chatOf(chatId);
    const { currentRunId: runId } = await chat.ledger();
    if (runId === undefined) {
      if ((await chat.rows()).length > 0) return chat.history();
      throw new CodedError('NO_RUN_ADMITTED', `Chat ${chatId} has no durable session log.`);
    }
    const answer = await this.#ask('resume', commandId, { chatId, runId });
    if (answer.status === 'refused' && answer.code !== 'RESUME_UNAVAILABLE')
      throw refusalOf(answer);
    const isResumed = answer.status === 'applied' && answer.effect === 'durable';
    const isOwn = currentRunOf(await chat.ledger())?.kind !== 'external';
    if (isResumed && isOwn) await this.#slotReleased(chatId);
    return chat.history();
  }

  /**
   * Returns the run once it is admitted. Nothing when the chat has no run now, or another than the one that is named.
   */
  async waitForAdmission(chatId: string, runId?: string): Promise<RunSnapshot | undefined> {
    this.#assertOpen();
    const pending = this.#admissions.get(chatId);
    if (pending && (runId === undefined || pending.runId === runId)) {
      const { status } = await pending.answer;
      return status === 'refused' ? undefined : this.describeRun(chatId);
    }
    if (!this.#host.actorOf(chatId)?.getSnapshot().hasTag('slotHeld')) return undefined;
    const run = await this.describeRun(chatId);
    return runId === undefined || run?.runId === runId ? run : undefined;
  }

  /** Takes the chat over from a host that is gone, which ends the run that it left. */
  async markAbandoned(chatId: string): Promise<RunSnapshot | undefined> {
    this.#assertOpen();
    const claimed = await this.#host.claim(chatId);
    if ('refused' in claimed) {
      throw refusalOf(claimed.refused, 'The chat could not be claimed.');
    }
    return this.describeRun(chatId);
  }

  /** Asks the person, and returns their answer. */
  async interrupt({
    commandId = randomUuid(),
    ...question
  }: WithCommand & Omit<CommandPayload<'interrupt'>, 'chatId'>): Promise<InterruptAnswer> {
    this.#assertOpen();
    const { runId, interruptId } = question;
    const chatId = this.#chats.get(runId);
    if (chatId === undefined) {
      throw new CodedError('RUN_NOT_LIVE', `Run ${runId} isn't running in any chat here.`);
    }
    await this.#send('interrupt', commandId, { chatId, ...question });
    const chat = this.#host.chatOf(chatId);
    while (!this.#host.closing.aborted) {
      const { runs } = await chat.ledger();
      const answer = runs.get(runId)?.lastResolution;
      if (answer?.interruptId === interruptId) return answer;
      await chat.until(
        (ledger) => ledger.runs.get(runId)?.lastResolution?.interruptId === interruptId,
        this.#host.closing,
      );
    }
    throw closed();
  }

  async resolveInterrupt({
    commandId = randomUuid(),
    ...answer
  }: WithCommand & Omit<CommandPayload<'resolve-interrupt'>, 'chatId'>): Promise<void> {
    this.#assertOpen();
    const { runId, interruptId } = answer;
    const chatId = this.#chats.get(runId);
    if (chatId !== undefined) {
      return this.#send('resolve-interrupt', commandId, { chatId, ...answer });
    }
    const message = `Interrupt ${interruptId} is not pending on run ${runId}: it was already resolved, cancelled with the run, or never issued.`;
    throw new CodedError('INTERRUPT_NOT_PENDING', message);
  }

  /** A run that isn't there, or is over, needs no cancelling. */
  async cancel({
    runId,
    commandId = randomUuid(),
  }: WithCommand & { readonly runId: string }): Promise<void> {
    this.#assertOpen();
    const chatId = this.#chats.get(runId);
    if (chatId === undefined) return;
    const answer = await this.#ask('cancel', commandId, { chatId, runId });
    const isFailure = answer.code === 'HOST_CLOSED' || answer.code === 'LEADERSHIP_LOST';
    if (answer.status === 'refused' && isFailure)
      throw refusalOf(answer, 'The cancel was refused.');
  }

  /** Returns how the current run stands. Nothing in a chat without runs. */
  async describeRun(chatId: string): Promise<RunSnapshot | undefined> {
    this.#assertOpen();
    const chat = this.#host.chatOf(chatId);
    const ledger = await chat.ledger();
    const { currentRunId: runId } = ledger;
    const run = currentRunOf(ledger);
    if (runId === undefined || !run) return undefined;
    const [rows, messages] = [await chat.rows(), await chat.history()];
    const turnId = run.turnId ?? turnOfRun(rows, runId);
    const state = run.lifecycle ?? 'admitted';
    const snapshot = { chatId, runId, ...(turnId !== undefined && { turnId }), state, messages };
    return withFailureOf(snapshot, run, rows);
  }

  async pendingInterrupts(runId: string): Promise<PendingInterrupt[]> {
    const chatId = this.#chats.get(runId);
    if (chatId === undefined) return [];
    const { runs } = await this.#host.chatOf(chatId).ledger();
    return Array.from(
      runs.get(runId)?.pendingInterrupts ?? [],
      ([interruptId, { kind, prompt = '', context: payload }]) => {
        return { interruptId, runId, kind, prompt, ...(payload !== undefined && { payload }) };
      },
    );
  }

  #ask<Type extends RunCommandType>(
    type: Type,
    commandId: string,
    payload: CommandPayload<Type>,
  ): Promise<CommandAnswer> {
    return this.#host.command({ type, commandId, payload });
  }

  async #send<Type extends RunCommandType>(
    type: Type,
    commandId: string,
    payload: CommandPayload<Type>,
  ): Promise<void> {
    const answer = await this.#ask(type, commandId, payload);
    if (answer.status === 'refused') throw refusalOf(answer);
  }

  async #slotReleased(chatId: string): Promise<void> {
    const actor = this.#host.actorOf(chatId);
    if (!actor) return;
    const isFree = (state: ReturnType<ChatRunActor['getSnapshot']>) =>
      !state.hasTag('slotHeld') || state.status !== 'active';
    await waitFor(actor, isFree).catch(() => undefined); // it has ended
  }

  /** The outside agent has been started, or the run has ended before. */
  async #reserved(chatId: string): Promise<void> {
    const actor = this.#host.actorOf(chatId);
    if (!actor) return;
    await waitFor(
      actor,
      (state) => state.status !== 'active' || !state.matches('reserving' as never),
    );
  }

  #assertOpen(): void {
    if (this.#host.closing.aborted) throw closed();
  }
}

function closed(): CodedError {
  return new CodedError('HOST_CLOSED', 'The Qiv agent host is closed.');
}

/** A refusal as an error, for callers that can't go on. */
export function refusalOf(
  { code = 'HOST_FAULT', message, details }: CommandAnswer,
  otherwise = 'The command was refused.',
): CodedError {
  return Object.assign(
    new CodedError(code, message ?? otherwise),
    details !== undefined && { details },
  );
}
