/*
 * Runs the life of a project host as a state machine: `decide` picks the next state and a list of
 * effects, and the class carries these out. Calls from outside become events, and the slower
 * effects report back with further events such as `opened`, `drained` and `closed`. Ports and
 * waiting promises stay outside the state in two maps, so events and effects carry just their ids.
 * Each opening is chained to the latest closing through `#ended`.
 */
import { messageOf, randomUuid } from '@zorlen/core';
import type { MainMessagePort } from '@zorlen/rpc';
import { createActor, fromTransition } from 'xstate';
import type { HostLog } from '../log.ts';
import {
  decide,
  initialProjectHost,
  type ProjectHostEffect,
  type ProjectHostEvent,
  type ProjectHostState,
  type Released,
} from './decisions.ts';
import type { ProjectIncarnation } from './open-project-host.ts';

type OpenIncarnation = (admitting: () => boolean) => Promise<ProjectIncarnation>;

/**
 * The transition does no work itself: effects go out as emitted events, in the order in which
 * `decide` lists them.
 */
const projectHost = fromTransition<ProjectHostState, ProjectHostEvent, any, any, ProjectHostEffect>(
  (state, event, { emit }) => {
    const decision = decide(state, event);
    for (const effect of decision.effects) emit(effect);
    return decision.state;
  },
  initialProjectHost,
);

/** The one host of a workspace root: opened when a page connects, closed once all pages have let go of it. */
export class ProjectHost {
  readonly #openIncarnation: OpenIncarnation;
  readonly #log: HostLog;
  readonly #actor = createActor(projectHost);
  readonly #connections = new Map<string, MainMessagePort>();
  readonly #asked = new Map<string, PromiseWithResolvers<void>>();
  #incarnation: Promise<ProjectIncarnation> | undefined;
  /**
   * Outcome of the latest closing: null, or the message of what failed. It does not reject, since
   * `#endIncarnation` turns errors into text, so a failed closing does not block the next opening.
   */
  #ended: Promise<string | null> = Promise.resolve(null);
  #drain = new AbortController();

  constructor(openIncarnation: OpenIncarnation, log: HostLog) {
    this.#openIncarnation = openIncarnation;
    this.#log = log;
    this.#actor.on('*', (effect) => this.#perform(effect));
    this.#actor.start();
  }

  /** Serves the port, or closes it. */
  connect(port: MainMessagePort, gen: number | null): void {
    const connectionId = randomUuid();
    // Stored before the event is sent, because the effect that answers it brings just the id, and
    // `#take` must find the port by then.
    this.#connections.set(connectionId, port);
    this.#actor.send({ type: 'connect', connectionId, gen });
  }

  /** The titles of the chats whose agents work. */
  async workingChats(): Promise<readonly string[]> {
    // No incarnation, or one that failed to open, counts as no working chats.
    const incarnation = await this.#incarnation?.catch(() => undefined);
    return (await incarnation?.workingChats()) ?? [];
  }

  /** Settles once the host is closed, or stays for somebody who came back. */
  release(gen: number | null): Promise<void> {
    return this.#ask((requestId) => ({ type: 'release', requestId, gen }));
  }

  /** Closes the host for good, once the runs that began in it are over. */
  shutdown({ stopsAgents = false } = {}): Promise<void> {
    const closed = this.#ask((requestId) => ({ type: 'shutdown', requestId }));
    if (stopsAgents) void this.#stopAgents();
    return closed;
  }

  /** Closes the host for good without waiting for its runs. */
  dispose(): Promise<void> {
    // The order matters: if the shutdown starts a drain at once, `#drainRuns` has already put a
    // new controller in `#drain`, and the abort reaches that one. Aborting first would hit the
    // controller before it and leave the new drain waiting.
    const closed = this.shutdown();
    this.#drain.abort();
    return closed;
  }

  async #stopAgents(): Promise<void> {
    const incarnation = await this.#incarnation?.catch(() => undefined);
    await incarnation?.stopAgents().catch(() => undefined); // it is tried again, and told, when the host closes
  }

  #ask(eventOf: (requestId: string) => ProjectHostEvent): Promise<void> {
    const requestId = randomUuid();
    const answer = Promise.withResolvers<void>();
    // Registered before sending, since the `released` effect may come while `send` is still
    // running.
    this.#asked.set(requestId, answer);
    this.#actor.send(eventOf(requestId));
    return answer.promise;
  }

  #perform(effect: ProjectHostEffect): void {
    try {
      switch (effect.type) {
        case 'open':
          return this.#open(effect.incarnation);
        case 'serve':
          return void this.#serve(this.#take(effect.connectionId));
        case 'refuse':
          return this.#take(effect.connectionId).close();
        case 'drain':
          return void this.#drainRuns(effect.drain);
        case 'close':
          return void this.#close(effect.incarnation);
        case 'released':
          return this.#answer(effect);
      }
    } catch (error) {
      // Just synchronous errors arrive here; `#serve`, `#drainRuns` and `#close` deal with their
      // own. The incarnation is ended before the machine hears of the fault, so that a later
      // opening waits for this closing.
      this.#log('project-host.fault', { message: messageOf(error) }, 'error');
      this.#ended = this.#endIncarnation();
      this.#actor.send({ type: 'fault' });
    }
  }

  #open(incarnation: number): void {
    // Reads the state at the time of the call. Once incarnation 2 is serving, the function given
    // to incarnation 1 answers false.
    const admitting = () => {
      const { context } = this.#actor.getSnapshot();
      return context.phase === 'serving' && context.incarnation === incarnation;
    };
    const opening = this.#ended.then(() => this.#openIncarnation(admitting));
    this.#incarnation = opening;
    opening.then(
      () => this.#actor.send({ type: 'opened', incarnation }),
      (error) => this.#actor.send({ type: 'failed', incarnation, message: messageOf(error) }),
    );
  }

  async #serve(port: MainMessagePort): Promise<void> {
    try {
      (await this.#incarnation)!.serve(port);
    } catch (error) {
      this.#log('project-host.connection-failed', { message: messageOf(error) }, 'error');
      port.close();
    }
  }

  async #drainRuns(drain: number): Promise<void> {
    this.#drain.abort(); // nobody waits for an earlier one
    this.#drain = new AbortController();
    // Kept in a local, because a later drain replaces the field while this one still waits.
    const { signal } = this.#drain;
    try {
      await (await this.#incarnation)!.drained(signal);
    } catch (error) {
      this.#log('project-host.drain-failed', { message: messageOf(error) }, 'warn');
    }
    this.#actor.send({ type: 'drained', drain });
  }

  async #close(incarnation: number): Promise<void> {
    // Set before the first await, so that an opening requested meanwhile queues behind this
    // closing. `#endIncarnation` also reads `#incarnation` right away, so a later opening cannot
    // make it close the wrong one.
    this.#ended = this.#endIncarnation();
    this.#actor.send({ type: 'closed', incarnation, message: await this.#ended });
  }

  /** Tells what could not be released. */
  async #endIncarnation(): Promise<string | null> {
    const incarnation = await this.#incarnation?.catch(() => undefined);
    try {
      await incarnation?.closeHost();
      return null;
    } catch (error) {
      return messageOf(error);
    }
  }

  #take(connectionId: string): MainMessagePort {
    const port = this.#connections.get(connectionId)!;
    this.#connections.delete(connectionId);
    return port;
  }

  #answer({ requestId, outcome, message }: Released): void {
    const { resolve, reject } = this.#asked.get(requestId)!;
    this.#asked.delete(requestId);
    if (outcome === 'failed') reject(new Error(message ?? 'The project host failed.'));
    else resolve();
  }
}
