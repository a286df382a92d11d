import { after } from '@zorlen/core';
import { operationTimeoutRecoveryGrace } from '../contracts/operation-errors.ts';
import { isPendingOperationId } from './operations/pending-operation-ids.ts';

/** Ends a host that stays silent about an operation whose deadline has passed. */
export class HostRecovery {
  readonly #terminate: () => void;
  readonly #timers = new Map<string, () => void>();

  constructor(terminate: () => void) {
    this.#terminate = terminate;
  }

  expectAnswer(operationId: string): void {
    if (this.#timers.has(operationId)) return;
    const stop = after(operationTimeoutRecoveryGrace, () => {
      this.#timers.delete(operationId);
      this.#terminate();
    });
    this.#timers.set(operationId, stop);
  }

  /**
   * Also acquits the host of operations that it hadn't begun: it was busy with this one, and now goes on.
   * No answer will ever carry their names.
   */
  answered(operationId: string): void {
    for (const [id, stop] of this.#timers) {
      if (id !== operationId && !isPendingOperationId(id)) continue;
      stop();
      this.#timers.delete(id);
    }
  }

  stop(): void {
    for (const stop of this.#timers.values()) stop();
    this.#timers.clear();
  }
}
