import type { ShellPort } from '@zorlen/desktop-shell';
import type { HostExitRecord } from '@zorlen/types';
import type { RuntimeConnection } from '../runtime.ts';

/** The kernel hosts that were lent to the services host, by its requests. */
export class RuntimeLeases {
  readonly #leases = new Map<string, RuntimeConnection>();
  readonly #tellExit: (requestId: string, exit: HostExitRecord) => void;

  /** `tellExit` hears how each of the hosts has ended. */
  constructor(tellExit: (requestId: string, exit: HostExitRecord) => void) {
    this.#tellExit = tellExit;
  }

  lend(requestId: string, connection: RuntimeConnection): ShellPort {
    this.#leases.set(requestId, connection);
    void this.#follow(requestId, connection);
    return connection.port;
  }

  async #follow(requestId: string, { closed }: RuntimeConnection): Promise<void> {
    const exit = await closed;
    this.#leases.delete(requestId);
    this.#tellExit(requestId, exit);
  }

  release(requestId: string): void {
    this.#leases.get(requestId)?.dispose();
  }

  /** Settles once the processes of all leases have ended. */
  async releaseAll(): Promise<void> {
    const leases = Array.from(this.#leases.values());
    for (const lease of leases) lease.dispose();
    await Promise.all(leases.map(({ closed }) => closed));
  }
}
