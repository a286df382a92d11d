import { messageOf } from '@zorlen/core';
import { waitWithAbort } from '../client/waiting.ts';
import { digestAction } from './canonical-action.ts';
import type {
  ComputeBinding,
  ComputeCapability,
  ComputeCodec,
  ComputeEvaluation,
  ComputeEvaluationResult,
} from './contract.ts';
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

export interface ComputeCapabilityHostOptions {
  readonly binding: ComputeBinding;
  /** Over a durable binding, the channel to the store names the workspace. */
  readonly workspace: string;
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
  return binding.mode === 'off' ? computeOff : createStoringHost(binding, options);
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

function createStoringHost(
  binding: StoreBinding,
  options: ComputeCapabilityHostOptions,
): ComputeCapabilityHost {
  const { workspace, isIdle = () => true } = options;
  const sources = new PublicationSources();
  /** By the signal of each evaluation. */
  const operations = new WeakMap<AbortSignal, ComputeOperation>();
  const publications = new DeferredPublications({
    isIdle,
    onSettled(settled) {
      sources.release(settled.actionDigest);
      options.onPublicationSettled?.(settled);
    },
  });
  const scopes = new PublicationScopes({
    openSession: async () => (await connect()).session,
    onSettled: (settled) => options.onScopeSettled?.(settled),
  });

  let opening: Promise<OpenStore> | undefined;
  const connect = (): Promise<OpenStore> => {
    opening ??= openStore(binding, workspace, {
      publications: sources,
      schedulePublication(task) {
        const source = sources.get(task.actionDigest);
        if (!source) return;
        sources.retain(task.actionDigest, source);
        publications.add(task, operations.get(task.signal!)!);
      },
    }).catch((error: unknown) => {
      opening = undefined; // the next one tries again
      throw error;
    });
    return opening;
  };

  let reported: string | undefined;
  const reportOnce = (message: string): void => {
    if (message !== reported) options.onDiagnostic?.(message);
    reported = message;
  };

  const evaluate = async <Value>(
    evaluation: ComputeEvaluation<Value>,
    signal: AbortSignal,
    operation: ComputeOperation,
  ): Promise<ComputeEvaluationResult<Value>> => {
    const { action, codec, policy } = evaluation;
    const actionDigest = digestAction({ action });
    const reach = async () => {
      const store = await connect();
      const generation = await store.session.refreshGeneration();
      await publications.publishNow(actionDigest);
      return { ...store, generation };
    };
    let store: Awaited<ReturnType<typeof reach>>;
    try {
      store = await waitWithAbort(reach(), signal, () => signal.reason);
    } catch (error) {
      if (signal.aborted || policy === 'required') throw error;
      reportOnce(`Computed results are not reused: ${messageOf(error)}`);
      const value = await evaluation.compute({ signal });
      const publication = { status: 'skipped', reason: 'unavailable' } as const;
      return { source: 'computed', value, actionDigest, publication };
    }

    const { session, service, generation } = store;
    const { determinism = 'byte-exact' } = codec;
    sources.retain(actionDigest, { action, determinism, generation });
    const ownSignal = AbortSignal.any([signal]); // tells whose result is to be stored
    operations.set(ownSignal, operation);
    try {
      return await service.evaluate({
        ...evaluation,
        signal: ownSignal,
        codec: refusingWhenCleared(codec, session, generation),
      });
    } finally {
      sources.release(actionDigest);
    }
  };

  const drain: ComputeCapabilityHost['drain'] = async ({ deadline = defaultDrainBudget } = {}) => {
    const late = Promise.withResolvers<true>();
    const timer = setTimeout(() => late.resolve(true), deadline);
    const finish = async () => {
      await scopes.finish();
      await publications.finish();
      return false;
    };
    const isLate = await Promise.race([late.promise, finish()]);
    clearTimeout(timer);
    if (isLate) scopes.abandonAll('drain-deadline');
    publications.giveUp(isLate ? 'drain-deadline' : 'undelivered');
  };

  return {
    capability(signal, operationId = 'unobserved', { hold = false } = {}) {
      const operation = { operationId, hold };
      return {
        status: 'on',
        mode: binding.mode,
        evaluate: (evaluation) => evaluate(evaluation, evaluation.signal ?? signal, operation),
        openScope: (request) => scopes.open(request, operation, signal),
      };
    },
    permitPublication() {
      scopes.permit();
      publications.permit();
    },
    interruptPublication: () => publications.interrupt(),
    notifyIdle: () => publications.pump(),
    drain,
    async dispose() {
      await drain();
      scopes.abandonAll('undelivered');
      const store = await opening?.catch(() => undefined);
      await store?.session.close();
    },
  };
}

/** A result from before the store was cleared is computed again. */
function refusingWhenCleared<Value>(
  codec: ComputeCodec<Value>,
  session: LiveSession,
  generation: number,
): ComputeCodec<Value> {
  const refuseIfCleared = async (when: 'before' | 'during'): Promise<void> => {
    if ((await session.refreshGeneration()) === generation) return;
    throw new CacheCorruptionError(`Compute generation changed ${when} cached decoding.`);
  };
  return {
    ...codec,
    encode: (input) => codec.encode(input),
    async decode(input) {
      await refuseIfCleared('before');
      const value = await codec.decode(input);
      await refuseIfCleared('during');
      return value;
    },
  };
}
