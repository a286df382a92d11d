import type { ShellPort } from '@zorlen/desktop-shell';
import type { RuntimeConnection } from '../runtime.ts';

/** The kernel hosts that were lent to the services host, by its requests. */
export class RuntimeLeases {
  readonly #leases = new Map<string, RuntimeConnection>();

  lend(requestId: string, connection: RuntimeConnection): ShellPort {
    this.#leases.set(requestId, connection);
    void connection.closed.then(() => this.#leases.delete(requestId));
    return connection.port;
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
