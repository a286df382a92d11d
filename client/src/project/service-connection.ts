import { codeOf } from '@zorlen/core';

const PAUSE_MILLISECONDS = 500; // a service that ended starts anew meanwhile

export interface ServiceConnectionOptions<Client> {
  connect(): Promise<MessagePort>;
  clientOf(port: MessagePort): Client;
}

/** A client of one of the application's services, and another one whenever that service has ended. */
export class ServiceConnection<Client> {
  readonly #options: ServiceConnectionOptions<Client>;
  #client: Promise<Client>;

  constructor(options: ServiceConnectionOptions<Client>) {
    this.#options = options;
    this.#client = this.#connect();
  }

  /** Rejects when the service is refused. */
  get client(): Promise<Client> {
    return this.#client;
  }

  async #connect(): Promise<Client> {
    const port = await this.#requestPort();
    port.addEventListener('close', () => {
      this.#client = pause().then(() => this.#connect());
      this.#client.catch(() => undefined); // whoever asks for it hears of it
    });
    return this.#options.clientOf(port);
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
