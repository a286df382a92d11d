import { createSerialQueue, messageOf, untilAborted } from '@zorlen/core';
import type { ActionDigest } from '../contracts/compute.ts';
import type { PublicationTask } from './reuse-service.ts';

/** An operation whose results are stored. */
export interface ComputeOperation {
  readonly operationId: string;
  /** The operation's inputs still change, as while a slider moves: these results are given up first. */
  readonly hold: boolean;
}

/** The end of a result that was to be stored after its operation. */
export interface SettledPublication {
  readonly actionDigest: ActionDigest;
  readonly operationId: string;
  readonly status: 'stored' | 'skipped' | 'dropped';
  readonly reason?: string;
  /** Milliseconds since it was first tried; 0 when it never was. */
  readonly duration: number;
}

interface DeferredPublication {
  readonly task: PublicationTask;
  readonly operation: ComputeOperation;
  /** The answer that it belongs to has left. */
  permitted: boolean;
  startedAt?: number;
}

interface RunningPublication {
  readonly entry: DeferredPublication;
  readonly controller: AbortController;
  /** An operation waits for it. */
  readonly isWanted: boolean;
}

export interface DeferredPublicationsOptions {
  isIdle(): boolean;
  onSettled(settled: SettledPublication): void;
}

/** Each keeps a value in memory. */
const maxDeferredPublications = 32;

/** Stores results one at a time, whenever no operation wants the thread. */
export class DeferredPublications {
  readonly #options: DeferredPublicationsOptions;
  /** The oldest first. */
  readonly #entries = new Set<DeferredPublication>();
  readonly #inTurn = createSerialQueue();
  #running: RunningPublication | undefined;
  #pump: Promise<void> | undefined;
  #isDraining = false;

  constructor(options: DeferredPublicationsOptions) {
    this.#options = options;
  }

  add(task: PublicationTask, operation: ComputeOperation): void {
    this.#entries.add({ task, operation, permitted: false });
    while (this.#entries.size > maxDeferredPublications) {
      const waiting = [...this.#entries].filter((entry) => entry !== this.#running?.entry);
      const dropped = waiting.find((entry) => entry.operation.hold) ?? waiting[0]!;
      this.#settle(dropped, 'dropped', 'queue-full');
    }
  }

  permit(): void {
    for (const entry of this.#entries) entry.permitted = true;
    this.pump();
  }

  /** What is being stored begins again later. */
  interrupt(): void {
    if (!this.#running?.isWanted) this.#running?.controller.abort('interrupted');
  }

  /** Stores what is permitted as soon as the thread has nothing better to do. */
  pump(): void {
    if (this.#pump || this.#isDraining || !this.#next()) return;
    const run = async () => {
      await new Promise((resolve) => setTimeout(resolve));
      if (!this.#isDraining) await this.#runDeferred({ ignoreIdle: false });
      this.#pump = undefined;
      if (this.#options.isIdle()) this.pump();
    };
    this.#pump = run();
  }

  /** Stores what waits under the digest, because reading it again is quicker than computing it again. */
  async publishNow(actionDigest: ActionDigest): Promise<void> {
    for (const entry of this.#entries) {
      if (entry.task.actionDigest === actionDigest) await this.#runEntry(entry, { isWanted: true });
    }
  }

  /** Stores everything, whether the thread is idle or not. */
  async finish(): Promise<void> {
    this.#isDraining = true;
    for (const entry of this.#entries) entry.permitted = true;
    await this.#pump;
    await this.#runDeferred({ ignoreIdle: true });
  }

  /** Ends what is running and drops the rest. */
  giveUp(reason: 'drain-deadline' | 'undelivered'): void {
    this.#running?.controller.abort(reason);
    for (const entry of this.#entries) {
      if (entry !== this.#running?.entry) this.#settle(entry, 'dropped', reason);
    }
    this.#isDraining = false;
  }

  #next(): DeferredPublication | undefined {
    return [...this.#entries].find(({ permitted }) => permitted);
  }

  async #runDeferred({ ignoreIdle }: { readonly ignoreIdle: boolean }): Promise<void> {
    for (let entry = this.#next(); entry; entry = this.#next()) {
      if (!ignoreIdle && !this.#options.isIdle()) return;
      if ((await this.#runEntry(entry)) === 'interrupted') return;
    }
  }

  #runEntry(
    entry: DeferredPublication,
    { isWanted = false } = {},
  ): Promise<'settled' | 'interrupted'> {
    return this.#inTurn(async () => {
      if (!this.#entries.has(entry)) return 'settled';
      const controller = new AbortController();
      const { signal } = controller;
      this.#running = { entry, controller, isWanted };
      entry.startedAt ??= performance.now();
      try {
        // An encoder needn't know of the signal.
        const outcome = await untilAborted(entry.task.run({ signal }), signal);
        if (outcome.status === 'skipped') this.#settle(entry, 'skipped', outcome.reason);
        else this.#settleStored(entry);
      } catch (error) {
        if (signal.reason === 'interrupted') return 'interrupted';
        if (signal.aborted) this.#settle(entry, 'dropped', 'aborted');
        else this.#settle(entry, 'skipped', messageOf(error));
      } finally {
        this.#running = undefined;
      }
      return 'settled';
    });
  }

  #settleStored(entry: DeferredPublication): void {
    this.#settle(entry, 'stored');
    const { actionDigest } = entry.task;
    for (const other of this.#entries) {
      if (other.task.actionDigest === actionDigest) this.#settle(other, 'dropped', 'duplicate');
    }
  }

  #settle(entry: DeferredPublication, status: SettledPublication['status'], reason?: string): void {
    if (!this.#entries.delete(entry)) return;
    const { task, operation, startedAt } = entry;
    this.#options.onSettled({
      actionDigest: task.actionDigest,
      operationId: operation.operationId,
      status,
      ...(reason !== undefined && { reason }),
      duration: startedAt === undefined ? 0 : performance.now() - startedAt,
    });
  }
}
