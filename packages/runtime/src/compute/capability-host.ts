import { messageOf, untilAborted, waitAtMost, type ContentDigest } from '@zorlen/core';
import type {
  ActionDigest,
  CanonicalAction,
  ComputeCapability,
  ComputeCodec,
  ComputeEvaluation,
  ComputeEvaluationResult,
} from '../contracts/compute.ts';
import { digestAction } from './canonical-action.ts';
import {
  DeferredPublications,
  type ComputeOperation,
  type SettledPublication,
} from './deferred-publications.ts';
import { CacheCorruptionError } from './errors.ts';
import type { LiveSession } from './live-session.ts';
import { openStore, type OpenStore, type StoreBinding } from './open-store.ts';
import { PublicationScopes, type SettledScope } from './publication-scopes.ts';
import { PublicationSources } from './publication-sources.ts';
import type { ComputeBinding } from './store-contract.ts';

export interface ComputeCapabilityHostOptions {
  readonly binding: ComputeBinding;
  /** Over a durable binding, the channel to the store names the workspace. */
  readonly workspace: string;
  /** Names the program that computes. What another one has computed is computed anew. */
  readonly program?: Promise<ContentDigest>;
  /** Hears why results aren't reused. */
  onDiagnostic?(message: string): void;
  /** Whether no operation runs or waits; without it, always. */
  isIdle?(): boolean;
  onPublicationSettled?(settled: SettledPublication): void;
  onScopeSettled?(settled: SettledScope): void;
}

/** Gives the operations of a kernel host what was computed before, and stores what they compute. */
export interface ComputeCapabilityHost {
  capability(
    signal: AbortSignal,
    operationId?: string,
    options?: Partial<Pick<ComputeOperation, 'hold'>>,
  ): ComputeCapability;
  /** An answer has left: what belongs to it may be stored. */
  permitPublication(): void;
  /** An operation comes: storing makes room for it and begins again later. */
  interruptPublication(): void;
  notifyIdle(): void;
  /** Stores what is left, for at most so many milliseconds. */
  drain(options?: { readonly deadline?: number }): Promise<void>;
  /** Drains first. */
  dispose(): Promise<void>;
}

export function createComputeCapabilityHost(
  options: ComputeCapabilityHostOptions,
): ComputeCapabilityHost {
  const { binding } = options;
  return binding.mode === 'off' ? computeOff : new StoringHost(binding, options);
}

const computeOff: ComputeCapabilityHost = {
  capability: () => ({ status: 'off' }),
  permitPublication() {},
  interruptPublication() {},
  notifyIdle() {},
  async drain() {},
  async dispose() {},
};

/** Milliseconds for which a host that is closed goes on storing. */
const defaultDrainBudget = 1000;

class StoringHost implements ComputeCapabilityHost {
  readonly #binding: StoreBinding;
  readonly #options: ComputeCapabilityHostOptions;
  readonly #sources = new PublicationSources();
  /** The operations by the signal of each evaluation. */
  readonly #operations = new WeakMap<AbortSignal, ComputeOperation>();
  readonly #publications: DeferredPublications;
  readonly #scopes: PublicationScopes;
  #opening: Promise<OpenStore> | undefined;
  #opened: OpenStore | undefined;
  #reported: string | undefined;

  constructor(binding: StoreBinding, options: ComputeCapabilityHostOptions) {
    this.#binding = binding;
    this.#options = options;
    this.#publications = new DeferredPublications({
      isIdle: () => options.isIdle?.() ?? true,
      onSettled: (settled) => {
        this.#sources.release(settled.actionDigest);
        options.onPublicationSettled?.(settled);
      },
    });
    this.#scopes = new PublicationScopes({
      openSession: async () => (await this.#open()).session,
      onSettled: (settled) => options.onScopeSettled?.(settled),
    });
  }

  capability: ComputeCapabilityHost['capability'] = (
    signal,
    operationId = 'unobserved',
    { hold = false } = {},
  ) => {
    const operation = { operationId, hold };
    return {
      status: 'on',
      mode: this.#binding.mode,
      evaluate: (evaluation) => this.#evaluate(evaluation, evaluation.signal ?? signal, operation),
      openScope: (request) => this.#scopes.open(request, operation, signal),
    };
  };

  permitPublication = (): void => {
    this.#scopes.permit();
    this.#publications.permit();
  };

  interruptPublication = (): void => this.#publications.interrupt();

  notifyIdle = (): void => this.#publications.pump();

  async drain({ deadline = defaultDrainBudget } = {}): Promise<void> {
    let isLate = true;
    const finish = async () => {
      await Promise.all([this.#scopes.finish(), this.#publications.finish()]);
      isLate = false;
    };
    await waitAtMost(deadline, finish());
    if (isLate) this.#scopes.abandonAll('drain-deadline');
    this.#publications.giveUp(isLate ? 'drain-deadline' : 'undelivered');
  }

  async dispose(): Promise<void> {
    await this.drain();
    this.#scopes.abandonAll('undelivered');
    await this.#opened?.session.close();
  }

  async #evaluate<Value>(
    evaluation: ComputeEvaluation<Value>,
    signal: AbortSignal,
    operation: ComputeOperation,
  ): Promise<ComputeEvaluationResult<Value>> {
    const { codec, policy } = evaluation;
    const action = await this.#byThisProgram(evaluation.action, signal);
    const actionDigest = digestAction({ action });
    let generation: number;
    try {
      generation = await untilAborted(this.#reach(actionDigest), signal);
    } catch (error) {
      if (signal.aborted || policy === 'required') throw error;
      this.#reportOnce(`Computed results are not reused: ${messageOf(error)}`);
      const value = await evaluation.compute({ signal });
      const publication = { status: 'skipped', reason: 'unavailable' } as const;
      return { source: 'computed', value, actionDigest, publication };
    }

    const { session, service, adapter } = this.#opened!;
    if (policy === 'required') adapter.forget(); // only what the store still has can be pinned there
    const { determinism = 'byte-exact' } = codec;
    this.#sources.retain(actionDigest, { action, determinism, generation });
    const ownSignal = AbortSignal.any([signal]); // tells whose result is to be stored
    this.#operations.set(ownSignal, operation);
    try {
      return await service.evaluate({
        ...evaluation,
        action,
        signal: ownSignal,
        codec: refusingWhenCleared(codec, session, generation),
      });
    } finally {
      this.#sources.release(actionDigest);
    }
  }

  /** People who write kernels forget to raise their versions. */
  async #byThisProgram(action: CanonicalAction, signal: AbortSignal): Promise<CanonicalAction> {
    const { program } = this.#options;
    if (!program) return action;
    const { producer } = action;
    const implementationAssets = [
      ...producer.implementationAssets,
      await untilAborted(program, signal),
    ];
    return { ...action, producer: { ...producer, implementationAssets } };
  }

  /** Answers the store's generation, once everything is in it that was computed for the action before. */
  async #reach(actionDigest: ActionDigest): Promise<number> {
    const { session } = await this.#open();
    await this.#publications.publishNow(actionDigest);
    return session.refreshGeneration();
  }

  #open(): Promise<OpenStore> {
    this.#opening ??= this.#openStore().catch((error: unknown) => {
      this.#opening = undefined; // the next one tries again
      throw error;
    });
    return this.#opening;
  }

  async #openStore(): Promise<OpenStore> {
    this.#opened = await openStore(this.#binding, this.#options.workspace, {
      publications: this.#sources,
      schedulePublication: (task) => {
        const source = this.#sources.get(task.actionDigest);
        if (!source) return;
        this.#sources.retain(task.actionDigest, source);
        this.#publications.add(task, this.#operations.get(task.signal!)!);
      },
    });
    return this.#opened;
  }

  #reportOnce(message: string): void {
    if (message !== this.#reported) this.#options.onDiagnostic?.(message);
    this.#reported = message;
  }
}

/** A result from before the store was cleared is computed again. */
function refusingWhenCleared<Value>(
  codec: ComputeCodec<Value>,
  session: LiveSession,
  generation: number,
): ComputeCodec<Value> {
  const refuseUnless = (current: number, when: string): void => {
    if (current === generation) return;
    throw new CacheCorruptionError(`Compute generation changed ${when} cached decoding.`);
  };
  return {
    ...codec,
    encode: (input) => codec.encode(input),
    async decode(input) {
      refuseUnless(session.liveGeneration(), 'before');
      const value = await codec.decode(input);
      refuseUnless(await session.refreshGeneration(), 'during');
      return value;
    },
  };
}
