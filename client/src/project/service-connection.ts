import { codeOf } from '@zorlen/core';
import type { Scope } from '../scope.ts';

const PAUSE_MILLISECONDS = 500; // a service that ended starts anew meanwhile

export interface ServiceConnectionOptions<Client> {
  connect(): Promise<MessagePort>;
  clientOf(port: MessagePort): Client;
  /** The connection ends with it. */
  readonly scope: Scope;
}

/** A client of one of the application's services, and another one after that service has ended. */
export class ServiceConnection<Client extends object> {
  readonly #options: ServiceConnectionOptions<Client>;
  #client: Promise<Client> | undefined;
  #rest: Promise<void> | undefined;

  constructor(options: ServiceConnectionOptions<Client>) {
    this.#options = options;
  }

  /**
   * Connects when it is first asked for, and again after a failure. The service may end before anybody here knows: what it
   * is asked then, and what has changed nothing, is asked of the next one.
   */
  get client(): Promise<Client> {
    this.#client ??= this.#connect();
    return this.#client.then((client) => this.#lasting(client));
  }

  async #connect(): Promise<Client> {
    const { scope, clientOf } = this.#options;
    try {
      await this.#rest;
      scope.signal.throwIfAborted();
      const port = await this.#requestPort();
      const closePort = scope.own(() => port.close());
      port.addEventListener('close', () => {
        closePort();
        this.#forget();
      });
      return clientOf(port);
    } catch (error) {
      this.#forget();
      throw error;
    }
  }

  /** Wraps a client. The client's methods are called on the client itself, which may keep private fields. */
  #lasting(client: Client): Client {
    return new Proxy(client, {
      get: (_, name) => {
        const member: unknown = Reflect.get(client, name);
        if (typeof member !== 'function') return member;
        return (...args: unknown[]) => {
          const answer: unknown = Reflect.apply(member, client, args);
          if (!(answer instanceof Promise)) return answer;
          return answer.catch((error: unknown) => this.#askAgain(name, args, error));
        };
      },
    });
  }

  async #askAgain(name: PropertyKey, args: readonly unknown[], error: unknown): Promise<unknown> {
    if ((error as { changedNothing?: boolean }).changedNothing !== true) throw error;
    const next = await (this.#client ??= this.#connect());
    return Reflect.apply(Reflect.get(next, name) as () => unknown, next, args);
  }

  #forget(): void {
    this.#client = undefined;
    this.#rest = pause();
  }

  /** Waits while the application asks whether it should end. */
  async #requestPort(): Promise<MessagePort> {
    for (;;) {
      try {
        return await this.#options.connect();
      } catch (error) {
        if (codeOf(error) !== 'services.quiescing') throw error;
        await pause();
      }
    }
  }
}

function pause(): Promise<void> {
  return new Promise((resolve) => {
    setTimeout(resolve, PAUSE_MILLISECONDS);
  });
}
