import { codeOf, isAtOrBelow, randomUuid } from '@zorlen/core';
import type { EntryReport, ParameterCall } from '@zorlen/desktop-services-host/agent-channel';
import type { ParameterOperation } from '@zorlen/parameters';
import { holdWindow, saveBeforeLeaving } from '../leaving.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';
import { openAgentChannel, requestAgentPort, type AgentChannel } from './agent-channel.ts';
import type { Project } from './project.ts';
import { ServiceConnection } from './service-connection.ts';

/** Why a change isn't saved; undefined once it is. */
type Problem = string | undefined;

/** The service ended before it told what became of a change. */
const lost = Symbol('lost');

/** Services that end over a change each time aren't asked for ever. */
const MOST_ATTEMPTS = 3;

interface Connection {
  readonly channel: AgentChannel;
  /** The changes that the service was sent and hasn't told of yet, by request. */
  readonly attempts: Map<string, PromiseWithResolvers<Problem | typeof lost>>;
}

interface Save {
  readonly entry: string;
  readonly operation: ParameterOperation;
  /** Whether the model has come here since the change was made, and doesn't wait for it. */
  readonly isLate: boolean;
  /** What becomes of the change in the end. */
  readonly outcome: Promise<Problem>;
  /** What becomes of it where the model has gone in the meantime. */
  moved?: Promise<Problem>;
}

/** Has the values of a project's models saved, by the one service that edits them. */
export class SavedParameters {
  readonly #connection: ServiceConnection<Connection>;
  /** The saves by request, in the order in which the changes were made. */
  readonly #saves = new Map<string, Save>();

  constructor(project: Project, scope: Scope) {
    this.#connection = new ServiceConnection({
      connect: () => requestAgentPort(project, scope),
      clientOf: (port) => this.#open(port),
      scope,
    });
    const saveAll = async () => {
      const problems = await Promise.all(Array.from(this.#saves.values(), (save) => save.outcome));
      return problems.some((problem) => problem !== undefined);
    };
    scope.own(saveBeforeLeaving(saveAll));
  }

  /** Otherwise the first change connects, which takes too long for a page that is being closed. */
  connect(): void {
    this.#connection.client.catch(() => undefined); // the first change tries again
  }

  isSaving(entry: string): boolean {
    return this.#saves.values().some((save) => save.entry === entry && !save.isLate);
  }

  /** Answers with the reason why the change isn't saved, or with nothing. */
  async save(entry: string, operation: ParameterOperation, isLate = false): Promise<Problem> {
    const requestId = randomUuid();
    const event = { type: 'submit', request: { requestId, operation } } as const;
    const outcome = this.#submit(requestId, { entry, event });
    const save: Save = { entry, operation, isLate, outcome };
    this.#saves.set(requestId, save);
    const release = holdWindow();
    const problem = await outcome;
    this.#saves.delete(requestId);
    release();
    return save.moved ?? problem;
  }

  /** Saves at its new path what was changed shortly before a model or its folder was moved. */
  noteMove(from: string, to: string): void {
    for (const save of this.#saves.values()) {
      if (!isAtOrBelow(save.entry, from)) continue;
      save.moved = this.save(to + save.entry.slice(from.length), save.operation, true);
    }
  }

  /** Asks the next service when one ends: to set the same value twice does no harm. */
  async #submit(requestId: string, request: ParameterCall): Promise<Problem> {
    for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt += 1) {
      try {
        const { channel, attempts } = await this.#connection.client;
        const outcome = Promise.withResolvers<Problem | typeof lost>();
        attempts.set(requestId, outcome);
        await channel.call('request', request);
        const problem = await outcome.promise;
        if (problem !== lost) return problem;
      } catch (error) {
        if (codeOf(error) !== 'CHANNEL_CLOSED') return reasonOf(error);
      }
    }
    return 'Qiv’s services had to start again.';
  }

  #open(port: MessagePort): Connection {
    const connection: Connection = { channel: openAgentChannel(port), attempts: new Map() };
    void this.#hear(connection);
    return connection;
  }

  async #hear({ channel, attempts }: Connection): Promise<void> {
    try {
      for await (const { entry, event } of channel.listen('events', undefined)) {
        if (event.type === 'confirmation-required' && attempts.has(event.requestId)) {
          const { requestId, planFingerprint } = event; // the person has just chosen it
          const confirm = { type: 'confirm', requestId, planFingerprint } as const;
          await channel.call('request', { entry, event: confirm });
        }
        this.#settle(event, attempts);
      }
    } catch {
      // The services have ended. The next attempt finds them started again.
    }
    for (const { resolve } of attempts.values()) resolve(lost);
  }

  #settle(event: EntryReport['event'], attempts: Connection['attempts']): void {
    if (event.type === 'settled' || event.type === 'command-rejected') {
      const { outcome } = event;
      const problem = outcome.status === 'committed' ? undefined : reasonOf(outcome.message);
      attempts.get(outcome.requestId)?.resolve(problem);
    } else if (event.type === 'cancelled') {
      const entry = this.#saves.get(event.requestId)?.entry;
      const latest = Array.from(this.#saves).findLast(([, save]) => save.entry === entry);
      // The change has given way to a later one, and is saved with it.
      const isLatest = latest?.[0] === event.requestId;
      const outcome = isLatest ? 'The project is closing.' : latest?.[1].outcome;
      attempts.get(event.requestId)?.resolve(outcome);
    }
  }
}
