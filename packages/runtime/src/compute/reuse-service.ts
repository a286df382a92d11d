/*
 * Answers an evaluation from the stores if it can, and otherwise computes the value and publishes
 * it. Callers with the same action and policy share one run, which looks up, computes and then
 * stores or schedules. A required result is afterwards pinned for each caller separately, outside
 * the shared run, because retentions differ. Failures of the stores turn into misses or skipped
 * publications for a best effort, and into errors for a required result.
 */
import { messageOf, SingleFlight, untilAborted, type ContentDigest } from '@zorlen/core';
import type {
  ActionDigest,
  ComputeCodec,
  ComputeEvaluation,
  ComputeEvaluationResult,
  ComputeRetention,
} from '../contracts/compute.ts';
import { canonicalizeComputeAction, digestAction } from './canonical-action.ts';
import { CacheCorruptionError, requiredFailure } from './errors.ts';
import {
  publishComputed,
  readCache,
  type CacheLookup,
  type StoredPublication,
  type ValueIdentity,
  type ValueStores,
} from './stored-values.ts';

export interface ComputeReuseOptions extends ValueStores {
  /** Stores best-effort results later. Without it, answers wait until they are stored. */
  schedulePublication?(task: PublicationTask): void;
  /** Pins a stored result. Without it, nothing that requires a retention succeeds. */
  promote?(request: PromoteRequest): Promise<PromoteOutcome>;
}

export interface PublicationTask {
  readonly actionDigest: ActionDigest;
  /** The signal of the caller who computed the value. */
  readonly signal: AbortSignal | undefined;
  /** May run again after an abort; the value is encoded once. */
  run(input: { readonly signal: AbortSignal }): Promise<StoredPublication>;
}

export interface PromoteRequest {
  readonly actionDigest: ActionDigest;
  readonly contentDigest: ContentDigest;
  readonly retention: ComputeRetention;
  readonly signal: AbortSignal;
}

export interface PromoteOutcome {
  readonly status: 'promoted' | 'no-durable-storage';
}

export interface ComputeReuseService {
  evaluate<Value>(evaluation: ComputeEvaluation<Value>): Promise<ComputeEvaluationResult<Value>>;
}

/**
 * Stands in where a caller gives no signal. Its controller isn't kept, so nothing can abort it.
 */
const neverAborted = new AbortController().signal;

/** Finds what was computed before, and computes and stores what wasn't. */
export function createComputeReuseService(options: ComputeReuseOptions): ComputeReuseService {
  // Flights hold results of different value types, hence unknown here and the cast after joining.
  const flights = new SingleFlight<ComputeEvaluationResult<unknown>>();
  return {
    async evaluate<Value>(evaluation: ComputeEvaluation<Value>) {
      const { action, codec, policy, signal = neverAborted } = evaluation;
      signal.throwIfAborted();
      // The shared key contains the action's codec identity but not the codec itself. This check
      // makes sure that callers who share a result agree on the codec's id and version.
      if (action.codec.id !== codec.id || action.codec.version !== codec.version) {
        throw new TypeError('Compute action codec identity must match the supplied codec.');
      }
      // The policy keeps the two kinds apart: a best-effort run may answer with a deferred or
      // skipped publication, which a required caller can't accept.
      const key = `${canonicalizeComputeAction(action)}:${policy}`;
      const result = (await flights.join(key, signal, (shared) =>
        runEvaluation(options, evaluation, shared).catch(throwError),
      )) as ComputeEvaluationResult<Value>;
      if (policy === 'best-effort') return result;
      return untilAborted(pinResult(options, result, evaluation.retention, signal), signal);
    },
  };
}

/**
 * Keeps an Error as it is, so that callers can compare it, and wraps anything else: a thrown 'too
 * thin' becomes an Error with that message and the string as its cause.
 */
function throwError(thrown: unknown): never {
  throw Error.isError(thrown) ? thrown : new Error(messageOf(thrown), { cause: thrown });
}

/** Pins a shared result under the caller's own retention. */
async function pinResult<Value>(
  options: ComputeReuseOptions,
  result: ComputeEvaluationResult<Value>,
  asked: ComputeRetention,
  signal: AbortSignal,
): Promise<ComputeEvaluationResult<Value>> {
  const { actionDigest } = result;
  const contentDigest = storedContentOf(result);
  const request = { actionDigest, contentDigest, retention: asked, signal };
  const retention = await promoteRequired(options, request);
  if (result.source === 'cache') return { ...result, retention };
  return { ...result, publication: { status: 'stored', contentDigest, retention } };
}

/**
 * Gives the digest to pin, or throws when nothing was stored. The cause is then the reason of a
 * skipped publication, or else the bare status.
 */
function storedContentOf(result: ComputeEvaluationResult<unknown>): ContentDigest {
  if (result.source === 'cache') return result.contentDigest;
  const { publication } = result;
  if (publication.status === 'stored') return publication.contentDigest;
  const cause = publication.status === 'skipped' ? publication.reason : publication.status;
  throw requiredFailure('Required publication did not store its content.', cause);
}

async function promoteRequired(
  { promote }: ComputeReuseOptions,
  request: PromoteRequest,
): Promise<ComputeRetention> {
  // This comes after the shared run, so the result has been computed and stored even though the
  // caller gets an error.
  if (!promote) throw notDurable('this compute store cannot acknowledge a durable barrier.');
  const { status } = await promote(request);
  // An abort during the promotion takes precedence over its outcome, even over a refusal.
  request.signal.throwIfAborted();
  if (status !== 'promoted') throw notDurable('the backend refused a durable barrier.');
  return request.retention;
}

function notDurable(reason: string): Error {
  const message = `Required durability is unavailable: ${reason}`;
  return requiredFailure(message, new Error('no-durable-storage'));
}

/** What all who ask for the result share. */
async function runEvaluation<Value>(
  options: ComputeReuseOptions,
  evaluation: ComputeEvaluation<Value>,
  signal: AbortSignal,
): Promise<ComputeEvaluationResult<Value>> {
  const { action, codec, policy } = evaluation;
  const actionDigest = digestAction({ action });
  const identity = { action, actionDigest, codec };
  const found = await lookupWithPolicy(options, identity, policy, signal);
  if (found.status === 'hit') {
    const { value, contentDigest } = found;
    return { source: 'cache', value, actionDigest, contentDigest };
  }

  signal.throwIfAborted();
  const value = await evaluation.compute({ signal });
  // A computation may ignore the signal and still return. Without this check a value that nobody
  // waits for any more would be published.
  signal.throwIfAborted();
  const computed = { source: 'computed', value, actionDigest } as const;
  const { schedulePublication } = options;
  if (policy === 'best-effort' && schedulePublication) {
    const codecOnce = encodingOnce(codec);
    // The task outlives the shared run, so it works with the signal passed to run instead of the
    // shared one. The signal handed along belongs to the caller whose evaluation started the run.
    schedulePublication({
      actionDigest,
      signal: evaluation.signal,
      run: (task) =>
        publishComputed(options, { ...identity, codec: codecOnce }, value, task.signal),
    });
    return { ...computed, publication: { status: 'deferred' } };
  }
  try {
    const publication = await publishComputed(options, identity, value, signal);
    return { ...computed, publication };
  } catch (error) {
    // The value exists by now, so a best effort still returns it when storing fails. An abort is
    // passed on under either policy.
    if (policy === 'required' || signal.aborted) throw error;
    return { ...computed, publication: { status: 'skipped', reason: messageOf(error) } };
  }
}

async function lookupWithPolicy<Value>(
  stores: ValueStores,
  identity: ValueIdentity<Value>,
  policy: ComputeEvaluation<Value>['policy'],
  signal: AbortSignal,
): Promise<CacheLookup<Value>> {
  try {
    return await readCache(stores, identity, signal);
  } catch (error) {
    // An abort also surfaces as a failed read. It must be told apart first, or a best effort would
    // take it for a miss and go on.
    signal.throwIfAborted();
    if (policy === 'best-effort') return { status: 'miss' };
    if (error instanceof CacheCorruptionError) throw error;
    throw requiredFailure('Required cache lookup failed.', error);
  }
}

/**
 * Fits a single value only, since later calls get the first encoding whatever value they pass.
 */
function encodingOnce<Value>(codec: ComputeCodec<Value>): ComputeCodec<Value> {
  let encoding: ReturnType<ComputeCodec<Value>['encode']> | undefined;
  return {
    ...codec,
    // What encode returns is kept at once, unawaited, so overlapping runs share it too. It gets a
    // signal that never aborts, because an interrupted run would otherwise spoil the encoding for
    // the next one.
    encode: ({ value }) => (encoding ??= codec.encode({ value, signal: neverAborted })),
  };
}
