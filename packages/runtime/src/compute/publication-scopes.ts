/*
 * Results that a kernel keeps in its own store are carried to the shared store, and found ones are
 * given back to the kernel. Opening a scope captures the store's generation and starts warming the
 * kernel; digests then gather until the scope ends. A delivered scope waits for permit, which
 * exports its entries and puts them under the captured generation. Each scope is reported at most
 * once, and leaving the set of scopes is what decides that.
 */
import { messageOf } from '@zorlen/core';
import type {
  ActionDigest,
  ComputeScope,
  ComputeScopeRequest,
  ComputeStoreEntry,
  ResidentComputeEntry,
  ResidentComputeStore,
} from '../contracts/compute.ts';
import { digestAction } from './canonical-action.ts';
import type { ComputeOperation } from './deferred-publications.ts';
import { digestContent } from './digests.ts';
import type { LiveSession } from './live-session.ts';
import { MAX_CLOSURE_BYTES, MAX_CLOSURE_ENTRIES } from './owned-encoding.ts';

/** What became of the entries that one operation left in a kernel's own store. */
export interface ScopeSettlement {
  /**
   * A scope without digests also ends as published, and so does a put that had conflicts. A stale
   * generation counts as abandoned, not as failed.
   */
  readonly status: 'published' | 'abandoned' | 'failed';
  readonly published: readonly ActionDigest[];
  /**
   * These are what the kernel didn't export, or all digests of the scope when the store refused
   * the put.
   */
  readonly omitted: readonly ActionDigest[];
  readonly conflicts: readonly ActionDigest[];
  readonly reason?: string;
}

export interface SettledScope {
  readonly operationId: string;
  /** The store's generation when the scope was opened, once it is known. */
  readonly generation: number | undefined;
  readonly settlement: ScopeSettlement;
}

export interface PublicationScopesOptions {
  openSession(): Promise<LiveSession>;
  onSettled(settled: SettledScope): void;
}

interface OpenScope extends ComputeScopeRequest {
  readonly operation: ComputeOperation;
  readonly signal: AbortSignal;
  /**
   * Publishing copies this set only once the session and the generation are there, so digests
   * added until then are still included.
   */
  readonly pending: Set<ActionDigest>;
  /** The store's generation when the scope was opened, which isn't known at once. */
  readonly capture: Promise<number>;
  generation: number | undefined;
  state: 'open' | 'delivered' | 'publishing';
}

/** What was last seen in a kernel's own store, which needn't be given to it. */
interface Resident {
  readonly generation: number;
  readonly digests: Set<ActionDigest>;
}

/** Stores what kernels keep themselves, once the operation that it belongs to has been answered. */
export class PublicationScopes {
  readonly #options: PublicationScopesOptions;
  readonly #scopes = new Set<OpenScope>();
  readonly #inFlight = new Set<Promise<void>>();
  /**
   * The keys are held weakly, so a kernel's store that is gone needs no clean-up here.
   */
  readonly #residents = new WeakMap<ResidentComputeStore, Resident>();

  constructor(options: PublicationScopesOptions) {
    this.#options = options;
  }

  open(
    request: ComputeScopeRequest,
    operation: ComputeOperation,
    signal: AbortSignal,
  ): ComputeScope {
    const pending = new Set<ActionDigest>();
    const scope: OpenScope = {
      ...request,
      operation,
      signal,
      pending,
      capture: this.#captureGeneration(request.resident),
      generation: undefined,
      state: 'open',
    };
    this.#scopes.add(scope);
    // A failed capture is swallowed here, but publishing awaits the same promise and then settles
    // the scope as failed.
    this.#warm(scope).catch(() => undefined); // the kernel computes what it lacks
    return {
      add: (digest) => void pending.add(digest),
      end: (outcome) => {
        if (scope.state !== 'open') return;
        if (outcome === 'delivered') scope.state = outcome;
        else this.#settle(scope, 'abandoned', { reason: outcome });
      },
    };
  }

  /** The answers of the operations that have ended are on their way. */
  permit(): void {
    for (const scope of this.#scopes) if (scope.state === 'delivered') this.#activate(scope);
  }

  async finish(): Promise<void> {
    // Delivered scopes are started first, so that they are waited for too. Scopes that are still
    // open are not.
    this.permit();
    await Promise.all(this.#inFlight);
  }

  /**
   * A publication under way isn't stopped, and its put may still succeed, but its own settlement
   * then finds the scope gone and reports nothing.
   */
  abandonAll(reason: string): void {
    for (const scope of this.#scopes) this.#settle(scope, 'abandoned', { reason });
  }

  #activate(scope: OpenScope): void {
    if (scope.operation.hold) {
      this.#settle(scope, 'abandoned', { reason: 'transient' });
      return;
    }
    // Leaving the delivered state keeps a second permit from publishing the scope again.
    scope.state = 'publishing';
    const publishing = this.#publish(scope)
      .catch((error: unknown) => this.#settle(scope, 'failed', { reason: messageOf(error) }))
      .finally(() => this.#inFlight.delete(publishing));
    this.#inFlight.add(publishing);
  }

  async #publish(scope: OpenScope): Promise<void> {
    const session = await this.#options.openSession();
    const generation = await scope.capture;
    // This is asked before the export and again after it, because the store may be cleared while
    // the kernel exports. The put carries the generation as well, for a clear that comes later
    // still.
    const isStale = async () => (await session.refreshGeneration()) !== generation;
    const digests = [...scope.pending];
    if (await isStale()) return this.#settle(scope, 'abandoned', { reason: 'stale-generation' });
    if (digests.length === 0) return this.#settle(scope, 'published');

    const { signal } = new AbortController(); // the operation has ended, whatever its signal says
    const exported = await scope.resident.exportEntries({ digests, signal });
    if (await isStale()) return this.#settle(scope, 'abandoned', { reason: 'stale-generation' });
    const { discovery } = scope;
    const answer = await session.put({
      entries: await Promise.all(exported.entries.map(storeEntryOf)),
      ...(discovery !== undefined && { discovery }),
      generation,
      durability: 'disposable',
    });
    if (answer.status !== 'committed') {
      const status = answer.status === 'stale-generation' ? 'abandoned' : 'failed';
      return this.#settle(scope, status, { reason: answer.status, omitted: digests });
    }
    const { published, conflicts } = answer;
    const known = this.#residents.get(scope.resident);
    // The record may have been replaced for a newer generation by now, and these digests would be
    // wrong in it.
    if (known?.generation === generation) {
      for (const digest of published) known.digests.add(digest);
      for (const digest of exported.omitted) known.digests.delete(digest);
    }
    this.#settle(scope, 'published', { published, conflicts, omitted: exported.omitted });
  }

  #settle(
    scope: OpenScope,
    status: ScopeSettlement['status'],
    details: Partial<ScopeSettlement> = {},
  ): void {
    // The first settlement removes the scope, and any later one stops here.
    if (!this.#scopes.delete(scope)) return;
    const settlement = { status, published: [], omitted: [], conflicts: [], ...details };
    const { operation, generation } = scope;
    this.#options.onSettled({ operationId: operation.operationId, generation, settlement });
  }

  async #captureGeneration(resident: ResidentComputeStore): Promise<number> {
    const session = await this.#options.openSession();
    const generation = await session.refreshGeneration();
    const known = this.#residents.get(resident);
    // If the record says 3 and the store says 4, the kernel's store is cleared and starts an empty
    // record for 4. The record is replaced before the clear is awaited, so a scope opened
    // meanwhile doesn't clear again. A kernel seen for the first time is not cleared.
    if (known?.generation !== generation) {
      this.#residents.set(resident, { generation, digests: new Set() });
      if (known) await resident.clear({ generation });
    }
    return generation;
  }

  /** Gives the kernel what its description finds in the store. */
  async #warm(scope: OpenScope): Promise<void> {
    const generation = await scope.capture;
    // This is set before the check of the discovery, so that scopes without one can report their
    // generation too.
    scope.generation = generation;
    const { resident, discovery, signal } = scope;
    if (discovery === undefined) return;
    const session = await this.#options.openSession();
    const { digests } = this.#residents.get(resident)!;
    // Nothing is asked for by digest, only through the discovery. The resident list names what the
    // kernel is known to have; a Set keeps insertion order, so the slice takes the 4096 digests
    // recorded last.
    const found = await session.get({
      digests: [],
      resident: [...digests].slice(-MAX_CLOSURE_ENTRIES),
      discovery,
      maxEntries: MAX_CLOSURE_ENTRIES,
      maxBytes: MAX_CLOSURE_BYTES,
      generation,
      signal,
    });
    if (found.status !== 'ok' || found.entries.length === 0) return;
    const { imported } = await resident.importEntries({ entries: found.entries, signal });
    // Only what the kernel says it imported is recorded, not all that was found.
    for (const digest of imported) digests.add(digest);
  }
}

/** The digests are taken anew: what others read is checked against them. */
async function storeEntryOf({
  action,
  bytes,
  mediaType,
  determinism,
}: ResidentComputeEntry): Promise<ComputeStoreEntry> {
  const contentDigest = await digestContent({ bytes });
  const actionDigest = digestAction({ action });
  return { action, actionDigest, contentDigest, mediaType, bytes, determinism };
}
