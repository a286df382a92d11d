import { after } from '@zorlen/core';
import { operationTimeoutRecoveryGrace } from '../contracts/operation-errors.ts';
import { isEvaluateOperationId } from '../contracts/operation-ids.ts';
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

  answered(operationId: string): void {
    this.#acquit((id) => id === operationId);
  }

  /**
   * The host is done with what kept it busy. Some operations never get an answer: those that it hadn't begun,
   * and evaluations that it dropped because a file changed.
   */
  advanced(): void {
    this.#acquit((id) => isPendingOperationId(id) || isEvaluateOperationId(id));
  }

  stop(): void {
    this.#acquit(() => true);
  }

  #acquit(isConcerned: (operationId: string) => boolean): void {
    for (const [id, stop] of this.#timers) {
      if (!isConcerned(id)) continue;
      stop();
      this.#timers.delete(id);
    }
  }
}
