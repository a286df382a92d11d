import {
  createRuntimeClient,
  utilityMainTransport,
  type RuntimeClient,
} from '@zorlen/runtime/client';
import type { RuntimeLease } from './main-requests.ts';

/** A model that takes longer to describe hangs, and its kernel host with it. */
const describeMilliseconds = 60_000;

/** One kernel host for each folder whose models this process has to know. */
export class RuntimeClients {
  readonly #requestPort: (root: string) => Promise<RuntimeLease>;
  readonly #clients = new Map<string, Promise<RuntimeClient>>();

  constructor(requestPort: (root: string) => Promise<RuntimeLease>) {
    this.#requestPort = requestPort;
  }

  /** Returns one client for each root, and another one once its host has ended. */
  clientFor(root: string): Promise<RuntimeClient> {
    const known = this.#clients.get(root);
    if (known) return known;
    const client = this.#connect(root, () => {
      if (this.#clients.get(root) === client) this.#clients.delete(root);
    });
    this.#clients.set(root, client);
    return client;
  }

  /** Ends the kernel host, also one that is still to come. */
  close(root: string): void {
    const client = this.#clients.get(root);
    this.#clients.delete(root);
    client?.then((connected) => connected.terminate()).catch(() => undefined);
  }

  closeAll(): void {
    for (const root of Array.from(this.#clients.keys())) this.close(root);
  }

  async #connect(root: string, forget: () => void): Promise<RuntimeClient> {
    try {
      const transport = utilityMainTransport(await this.#requestPort(root));
      void transport.closed.then(forget);
      const client = createRuntimeClient({ transport });
      client.setOperationTimeout(describeMilliseconds);
      return client;
    } catch (error) {
      forget();
      throw error;
    }
  }
}
