import { codeOf } from '@zorlen/core';

const PAUSE_MILLISECONDS = 500; // a service that ended starts anew meanwhile

export interface ServiceConnectionOptions<Client> {
  connect(): Promise<MessagePort>;
  clientOf(port: MessagePort): Client;
}

/** A client of one of the application's services, and another one after that service has ended. */
export class ServiceConnection<Client> {
  readonly #options: ServiceConnectionOptions<Client>;
  #client: Promise<Client> | undefined;
  #rest: Promise<void> | undefined;

  constructor(options: ServiceConnectionOptions<Client>) {
    this.#options = options;
  }

  /** Connects when it is first asked for, and again after a failure. */
  get client(): Promise<Client> {
    this.#client ??= this.#connect();
    return this.#client;
  }

  async #connect(): Promise<Client> {
    try {
      await this.#rest;
      const port = await this.#requestPort();
      port.addEventListener('close', () => this.#forget());
      return this.#options.clientOf(port);
    } catch (error) {
      this.#forget();
      throw error;
    }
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
