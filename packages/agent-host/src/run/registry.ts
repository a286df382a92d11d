import { after } from '@zorlen/core';
import { waitFor, type ActorOptions } from 'xstate';
import {
  commandPayloads,
  type ChatCommand,
  type CommandAnswer,
  type RunCommand,
} from '../contract/commands.ts';
import { createChatRunActor, type ChatRunActor } from './chat-run-actor.ts';
import type { chatRunMachine, RunDelays } from './chat-run.machine.ts';
import type { EndCause, RunContext } from './context.ts';
import type { Refusal } from './events.ts';
import type { ChatServices } from './services.ts';

export interface ChatRunRegistryOptions {
  readonly services: ChatServices;
  /** Names a new time of leadership. */
  readonly createTerm: () => string;
  readonly delays?: Partial<RunDelays & { readonly closingWait: number }>;
  readonly clock?: ActorOptions<typeof chatRunMachine>['clock'];
  /** Tells when a chat has nothing under way any more, and when it has again. */
  readonly onQuiescent?: (chatId: string, isQuiescent: boolean) => void;
  /** The chat's machine has ended, and nobody writes the chat until the next command. */
  readonly onEnded?: (chatId: string) => void;
}

export type Claimed = { readonly refused: CommandAnswer } | { readonly takeover: boolean };

/** A chat that closes is given this long before a command for it is refused. */
const closingWaitMilliseconds = 10_000;

interface Pending {
  readonly chatId: string;
  readonly resolve: (answer: CommandAnswer) => void;
}

/**
 * The entrance for all commands about runs. Each chat has one machine at most, under a leader term of its own, and
 * each command one answer.
 */
export class ChatRunRegistry {
  readonly #options: ChatRunRegistryOptions;
  readonly #actors = new Map<string, ChatRunActor>();
  readonly #terms = new Map<string, string>();
  readonly #pending = new Map<string, Pending>();
  readonly #inflight = new Map<string, Promise<CommandAnswer>>();
  readonly #served = new WeakSet<ChatRunActor>();
  readonly #fenced = new Set<string>();
  #isClosing = false;

  constructor(options: ChatRunRegistryOptions) {
    this.#options = options;
  }

  /** The term under which the chat's rows are written now. */
  termOf(chatId: string): string | undefined {
    return this.actorOf(chatId)?.getSnapshot().context.leaderEpoch;
  }

  actorOf(chatId: string): ChatRunActor | undefined {
    const actor = this.#actors.get(chatId);
    return actor && isActive(actor) ? actor : undefined;
  }

  /** Whether another host leads the chat now. */
  isFenced(chatId: string): boolean {
    return this.#fenced.has(chatId);
  }

  /** Notes that this host leads the chat. Its next machine writes under the term. */
  reserveTerm(chatId: string, term: string): void {
    this.#fenced.delete(chatId);
    this.#terms.set(chatId, term);
  }

  async execute(command: ChatCommand): Promise<CommandAnswer> {
    const read = readCommand(command);
    if ('refused' in read) return read.refused;
    const { commandId } = command;
    const underWay = this.#inflight.get(commandId);
    if (underWay) return asRepeated(await underWay);
    const answering = this.#run(read.command);
    this.#inflight.set(commandId, answering);
    try {
      return await answering;
    } finally {
      this.#inflight.delete(commandId);
    }
  }

  /** Has the chat opened and served, which ends a run whose host is gone. */
  async claim(chatId: string): Promise<Claimed> {
    const barred = await this.#barred(chatId, 'claim');
    if (barred) return { refused: barred };
    let isFresh = !this.actorOf(chatId);
    let actor = await this.#serve(chatId);
    if (!isFresh && contextOf(actor).cause === 'fenced') {
      await ended(actor);
      const barredNow = this.#barredNow(chatId, 'claim');
      if (barredNow) return { refused: barredNow };
      isFresh = !this.actorOf(chatId);
      actor = await this.#serve(chatId);
    }
    const { cause, failure, takeover } = contextOf(actor);
    if (cause === 'openFailed') return { refused: refusal('claim', failure!) };
    return { takeover: isFresh && takeover };
  }

  /** Ends the chat's machine, unless it has a run. */
  async evict(chatId: string): Promise<void> {
    const actor = this.actorOf(chatId);
    if (!actor) return;
    if (actor.getSnapshot().hasTag('slotHeld')) {
      const message = `Chat ${chatId} has a live run; evict it after the run ends.`;
      throw Object.assign(new Error(message), { code: 'CHAT_RUN_LIVE' });
    }
    actor.send({ type: 'close' });
    await ended(actor);
  }

  /** Gives the chat up: another host leads it from now on. */
  async relinquish(chatId: string): Promise<void> {
    this.#fenced.add(chatId);
    const actor = this.actorOf(chatId);
    actor?.send({ type: 'relinquish' });
    if (actor) await ended(actor);
  }

  /** Whether the chat's machine isn't on its way out any more. */
  async pastClosing(chatId: string): Promise<boolean> {
    const actor = this.actorOf(chatId);
    if (!actor?.getSnapshot().matches('closing' as never)) return true;
    const { clock, delays } = this.#options;
    const milliseconds = delays?.closingWait ?? closingWaitMilliseconds;
    const late = Promise.withResolvers<void>();
    const timer = clock?.setTimeout(late.resolve, milliseconds);
    const callOff = clock ? () => clock.clearTimeout(timer) : after(milliseconds, late.resolve);
    await Promise.race([ended(actor), late.promise]);
    callOff();
    return !isActive(actor);
  }

  /** Settles once every run has ended and every command has its answer. */
  async close(): Promise<void> {
    this.#isClosing = true;
    const actors = Array.from(this.#actors.values()).filter(isActive);
    for (const actor of actors) actor.send({ type: 'close' });
    await Promise.all(actors.map(ended));
    for (const commandId of this.#pending.keys()) this.#settle(hostClosed(commandId));
  }

  async #run(command: RunCommand): Promise<CommandAnswer> {
    const { commandId } = command;
    const { chatId } = command.payload;
    const barred = await this.#barred(chatId, commandId);
    if (barred) return barred;
    let actor = await this.#serve(chatId);
    if (!isActive(actor)) {
      const { cause, failure } = contextOf(actor);
      if (cause === 'openFailed') return refusal(commandId, failure!);
      const barredNow = this.#barredNow(chatId, commandId);
      if (barredNow) return barredNow;
      if (cause === 'relinquish') {
        const message = `The incarnation for chat ${chatId} stopped while opening.`;
        return refusal(commandId, { code: 'HOST_FAULT', message });
      }
      actor = await this.#serve(chatId);
    }
    const { promise, resolve } = Promise.withResolvers<CommandAnswer>();
    this.#pending.set(commandId, { chatId, resolve });
    if (isActive(actor)) actor.send(command);
    else this.#drain(chatId, contextOf(actor));
    return promise;
  }

  /** Why the chat can't be opened here. */
  async #barred(chatId: string, commandId: string): Promise<CommandAnswer | undefined> {
    const isPast = this.#barredNow(chatId, commandId) || (await this.pastClosing(chatId));
    const barred = this.#barredNow(chatId, commandId);
    if (barred || isPast) return barred;
    const message = `Chat ${chatId} is still closing; send the command again in a moment.`;
    return refusal(commandId, { code: 'HOST_FAULT', message });
  }

  #barredNow(chatId: string, commandId: string): CommandAnswer | undefined {
    if (this.#isClosing) return hostClosed(commandId);
    if (!this.#fenced.has(chatId)) return undefined;
    const message = `This host no longer leads chat ${chatId}.`;
    return refusal(commandId, { code: 'LEADERSHIP_LOST', message });
  }

  /** The chat's machine, once it has opened the chat or failed to. */
  async #serve(chatId: string): Promise<ChatRunActor> {
    const actor = this.actorOf(chatId) ?? this.#open(chatId);
    if (!this.#served.has(actor)) {
      await waitFor(actor, isServing).catch(() => undefined); // it has ended, which its state tells
      this.#served.add(actor);
    }
    return actor;
  }

  #open(chatId: string): ChatRunActor {
    const { services, createTerm, delays, clock } = this.#options;
    const leaderEpoch = this.#terms.get(chatId) ?? createTerm();
    this.#terms.delete(chatId);
    const input = { chatId, leaderEpoch, placement: services.placement !== undefined };
    const actor = createChatRunActor(input, {
      services,
      delays,
      clock,
      answer: (answer) => this.#settle(answer),
      redeliver: (commands) =>
        queueMicrotask(() => commands.forEach((command) => this.#redeliver(command))),
    });
    this.#actors.set(chatId, actor);
    this.#follow(chatId, actor);
    return actor.start();
  }

  #follow(chatId: string, actor: ChatRunActor): void {
    let wasQuiescent: boolean | undefined;
    const tell = (isQuiescent: boolean): void => {
      if (isQuiescent !== wasQuiescent) this.#options.onQuiescent?.(chatId, isQuiescent);
      wasQuiescent = isQuiescent;
    };
    const leave = (context: Pick<RunContext, 'cause' | 'failure'>): void => {
      if (this.#actors.get(chatId) === actor) this.#actors.delete(chatId);
      tell(true);
      this.#options.onEnded?.(chatId);
      this.#drain(chatId, context);
    };
    actor.subscribe({
      next: (snapshot) => tell(snapshot.status === 'active' && snapshot.hasTag('quiescent')),
      complete: () => leave(contextOf(actor)),
      error(error) {
        console.error(`[agent-host] The runs of chat ${chatId} failed:`, error);
        leave({ cause: 'fault', failure: undefined });
      },
    });
  }

  /** Sends a command to whoever has the chat now. */
  #redeliver(command: RunCommand): void {
    const { commandId, payload } = command;
    if (this.#pending.has(commandId)) this.actorOf(payload.chatId)?.send(command);
  }

  /** Answers what the chat's machine left without an answer. */
  #drain(chatId: string, { cause, failure }: Pick<RunContext, 'cause' | 'failure'>): void {
    for (const [commandId, pending] of this.#pending) {
      if (pending.chatId === chatId) this.#settle(this.#drained(chatId, commandId, cause, failure));
    }
  }

  #drained(
    chatId: string,
    commandId: string,
    cause: EndCause | undefined,
    failure: RunContext['failure'],
  ): CommandAnswer {
    if (cause === 'openFailed' && failure) return refusal(commandId, failure);
    if (cause === 'close' || cause === 'evicted' || this.#isClosing) return hostClosed(commandId);
    const message = `This host no longer leads chat ${chatId}.`;
    return { ...refusal(commandId, { code: 'LEADERSHIP_LOST', message }), effect: 'unknown' };
  }

  #settle(answer: CommandAnswer): void {
    this.#pending.get(answer.commandId)?.resolve(answer);
    this.#pending.delete(answer.commandId);
  }
}

function readCommand(
  command: ChatCommand,
): { readonly command: RunCommand } | { readonly refused: CommandAnswer } {
  const { type, commandId, payload } = command;
  const schema = Object.hasOwn(commandPayloads, type)
    ? commandPayloads[type as RunCommand['type']]
    : undefined;
  const read = schema?.safeParse(payload);
  if (read?.success) return { command: { type, commandId, payload: read.data } as RunCommand };
  const issues = read?.error.issues.map(
    ({ path, message }) => `${path.join('.') || '(root)'} ${message}`,
  ) ?? ['(root) There is no such command.'];
  const message = `The ${type} command's payload is unreadable: ${issues.join('; ')}`;
  return { refused: refusal(commandId, { code: 'COMMAND_UNREADABLE', message }) };
}

/** Who sent a command twice hears that it had taken effect already. */
function asRepeated(answer: CommandAnswer): CommandAnswer {
  const isDurable = answer.status === 'applied' && answer.effect === 'durable';
  return isDurable ? { ...answer, status: 'replayed' } : answer;
}

function refusal(commandId: string, reason: Refusal): CommandAnswer {
  return { commandId, generation: 0, status: 'refused', effect: 'not-applied', ...reason };
}

export function hostClosed(commandId: string): CommandAnswer {
  const message = 'The Qiv agent host is closed.';
  return refusal(commandId, { code: 'HOST_CLOSED', message });
}

function contextOf(actor: ChatRunActor): RunContext {
  return actor.getSnapshot().context;
}

function isActive(actor: ChatRunActor): boolean {
  return actor.getSnapshot().status === 'active';
}

const beforeServing = ['opening', 'reconciling', { idle: 'orphaned' }, 'settling', 'closing'];

/** Whether the chat can be asked. It can while it tries again to save the files of an attempt. */
function isServing(snapshot: ReturnType<ChatRunActor['getSnapshot']>): boolean {
  if (snapshot.status !== 'active') return true;
  const matches = (state: unknown) => snapshot.matches(state as never);
  return matches({ settling: 'backingOff' }) || !beforeServing.some(matches);
}

async function ended(actor: ChatRunActor): Promise<void> {
  // An actor that fails has ended as well.
  await waitFor(actor, ({ status }) => status !== 'active').catch(() => undefined);
}
