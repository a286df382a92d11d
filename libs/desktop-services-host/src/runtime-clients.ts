import { after } from '@zorlen/core';
import {
  createRuntimeClient,
  utilityMainTransport,
  type RuntimeClient,
} from '@zorlen/runtime/client';
import type { RuntimeLease } from './main-requests.ts';

export interface RuntimeLimits {
  /** Milliseconds for one operation. A model that takes longer hangs, and its kernel host with it. */
  readonly operation: number;
  /** Milliseconds after which a host ends that nobody has asked for; longer than any operation takes. */
  readonly idle?: number;
}

/** The limits for looking at a model's parameters. */
export const describingLimits: RuntimeLimits = { operation: 60_000 };

/** The limits for building models, which may take minutes. */
export const evaluatingLimits: RuntimeLimits = { operation: 10 * 60_000, idle: 15 * 60_000 };

/** One kernel host for each folder whose models this process works with. */
export class RuntimeClients {
  readonly #requestPort: (root: string) => Promise<RuntimeLease>;
  readonly #limits: RuntimeLimits;
  readonly #clients = new Map<string, Promise<RuntimeClient>>();
  readonly #idleEnds = new Map<string, () => void>();

  readonly #follow: (client: RuntimeClient) => (() => void) | undefined;

  /** Each new client is handed to whoever follows it, and the answer is called once its host has ended. */
  constructor(
    requestPort: (root: string) => Promise<RuntimeLease>,
    limits: RuntimeLimits,
    follow: (client: RuntimeClient) => (() => void) | undefined = () => undefined,
  ) {
    this.#requestPort = requestPort;
    this.#limits = limits;
    this.#follow = follow;
  }

  /** Returns one client for each root, and another one once its host has ended. */
  clientFor(root: string): Promise<RuntimeClient> {
    const { idle } = this.#limits;
    if (idle !== undefined) {
      this.#idleEnds.get(root)?.();
      this.#idleEnds.set(
        root,
        after(idle, () => this.close(root)),
      );
    }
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
    this.#idleEnds.get(root)?.();
    this.#idleEnds.delete(root);
    client?.then((connected) => connected.terminate()).catch(() => undefined);
  }

  closeAll(): void {
    for (const root of Array.from(this.#clients.keys())) this.close(root);
  }

  async #connect(root: string, forget: () => void): Promise<RuntimeClient> {
    try {
      const lease = await this.#requestPort(root);
      // Nobody gets a host that ends, also before it is known why.
      lease.port.on('close', forget);
      const release = () => {
        forget();
        lease.release();
      };
      const transport = utilityMainTransport({ ...lease, release });
      void transport.closed.then(forget);
      const client = createRuntimeClient({ transport });
      client.setOperationTimeout(this.#limits.operation);
      client.setTranscodeTimeout(this.#limits.operation); // or a picture that hangs would hold up its message for good
      const leave = this.#follow(client);
      if (leave) void transport.closed.then(leave);
      return client;
    } catch (error) {
      forget();
      throw error;
    }
  }
}
