// What reusing computed results is made of. Producers name a computation by its canonical action,
// codecs turn its value into bytes, and stores keep entries by workspace.

import type { ContentDigest, JsonValue } from '@zorlen/core';

interface Abortable {
  readonly signal?: AbortSignal;
}

// Actions

/** Names an action by the digest of its canonical text. The prefix tells it from a content digest. */
export type ActionDigest = `action-sha256:${string}`;
/** Names a scene that a producer identified without writing it out. */
export type SceneDigest = `scene-sha256:${string}`;

/** Everything that decides a computation's result. Equal actions have equal canonical texts. */
export interface CanonicalAction {
  readonly schemaVersion: 1;
  readonly namespace: string;
  readonly producer: ComputeProducer;
  readonly operation: string;
  readonly inputs: readonly ActionInput[];
  readonly arguments: JsonValue;
  readonly environment: JsonValue;
  readonly codec: CodecIdentity;
}

export interface ComputeProducer {
  readonly id: string;
  readonly version: string;
  /** The files that the producer runs: another build of it is another producer. */
  readonly implementationAssets: readonly ContentDigest[];
}

export type ActionInput =
  | { readonly kind: 'content'; readonly role: string; readonly digest: ContentDigest }
  | { readonly kind: 'action'; readonly role: string; readonly digest: ActionDigest }
  | { readonly kind: 'scene'; readonly role: string; readonly digest: SceneDigest };

export interface CodecIdentity {
  readonly id: string;
  readonly version: string;
}

// Codecs

/** How one kind of value is stored. Its identity is part of every action that it serves. */
export interface ComputeCodec<Value> extends CodecIdentity {
  readonly mediaType: string;
  /** How exactly computing again reproduces the bytes; "byte-exact" when absent. */
  readonly determinism?: string;
  encode(input: {
    readonly value: Value;
    readonly signal: AbortSignal;
  }): ComputeEncoding | Promise<ComputeEncoding>;
  decode(input: ComputeDecodeInput): Value | Promise<Value>;
}

/** The root's bytes alone, or a root with leaves: large parts that several values may share. */
export type ComputeEncoding =
  | Uint8Array
  | {
      readonly bytes: Uint8Array;
      readonly content: readonly Uint8Array[];
      /** One for each leaf, in order: the codec vouches for them, and no leaf is copied or hashed again. */
      readonly digests?: readonly ContentDigest[];
    };

export interface ComputeDecodeInput {
  readonly bytes: Uint8Array;
  readonly content: ReadonlyMap<ContentDigest, Uint8Array>;
  readonly signal: AbortSignal;
}

// Evaluations

/**
 * "best-effort" takes the store for a cache that may fail and be filled later. "required" fails unless
 * the result is stored and pinned under its retention.
 */
export type ComputeEvaluation<Value> = {
  readonly action: CanonicalAction;
  readonly codec: ComputeCodec<Value>;
  /** The value may be encoded later: nobody changes it after it was returned. */
  compute(input: { readonly signal: AbortSignal }): Value | Promise<Value>;
} & Abortable &
  (
    | { readonly policy: 'best-effort' }
    | { readonly policy: 'required'; readonly retention: ComputeRetention }
  );

/** What holds pinned results, until it is released by its name. */
export interface ComputeRetention {
  readonly name: string;
}

/** `retention` is present when the evaluation required one. */
export type ComputeEvaluationResult<Value> =
  | {
      readonly source: 'cache';
      readonly value: Value;
      readonly actionDigest: ActionDigest;
      readonly contentDigest: ContentDigest;
      readonly retention?: ComputeRetention;
    }
  | {
      readonly source: 'computed';
      readonly value: Value;
      readonly actionDigest: ActionDigest;
      readonly publication: ComputePublication;
    };

export type ComputePublication =
  | { readonly status: 'deferred' }
  | {
      readonly status: 'stored';
      readonly contentDigest: ContentDigest;
      readonly retention?: ComputeRetention;
    }
  | { readonly status: 'skipped'; readonly reason: string };

/** What one operation of a kernel or a middleware is given. */
export type ComputeCapability =
  | { readonly status: 'off' }
  | {
      readonly status: 'on';
      readonly mode: 'memory' | 'durable';
      evaluate<Value>(
        evaluation: ComputeEvaluation<Value>,
      ): Promise<ComputeEvaluationResult<Value>>;
      openScope(request: ComputeScopeRequest): ComputeScope;
    };

/** For a kernel that keeps computed entries itself: what an operation added is stored in one batch. */
export interface ComputeScopeRequest {
  readonly resident: ResidentComputeStore;
  readonly discovery?: ComputeDiscovery;
}

export interface ComputeScope {
  /** Names an entry that this operation left in the resident store. */
  add(digest: ActionDigest): void;
  /** Only what was "delivered" is stored; any other text says why the operation ended. */
  end(outcome: string): void;
}

export interface ResidentComputeStore {
  importEntries(input: {
    readonly entries: readonly ComputeStoreEntry[];
    readonly signal: AbortSignal;
  }): Promise<{
    readonly imported: readonly ActionDigest[];
    readonly omitted: readonly ActionDigest[];
  }>;
  exportEntries(input: {
    readonly digests: readonly ActionDigest[];
    readonly signal: AbortSignal;
  }): Promise<{
    readonly entries: readonly ResidentComputeEntry[];
    /** What the store no longer holds. */
    readonly omitted: readonly ActionDigest[];
  }>;
  clear(input: { readonly generation: number }): void | Promise<void>;
}

export type ResidentComputeEntry = Pick<
  ComputeStoreEntry,
  'action' | 'bytes' | 'mediaType' | 'determinism'
>;

// Content and action stores: how the reuse service sees any store

/** What an action store keeps for an action. */
export interface CachedActionRecord {
  readonly schemaVersion: 1;
  readonly actionDigest: ActionDigest;
  readonly codec: CodecIdentity;
  readonly output: {
    readonly digest: ContentDigest;
    readonly size: number;
    readonly mediaType: string;
  };
  /** The actions among the action's inputs, in their order. */
  readonly dependencies: readonly ActionDigest[];
  /** The leaves that the output needs, each once, in ascending order; absent when there are none. */
  readonly requiredContent?: readonly ContentDigest[];
}

export interface ContentStore {
  read(
    input: { readonly digest: ContentDigest } & Abortable,
  ): Promise<{ readonly status: 'hit'; readonly bytes: Uint8Array } | { readonly status: 'miss' }>;
  write(
    input: { readonly digest: ContentDigest; readonly bytes: Uint8Array } & Abortable,
  ): Promise<{ readonly status: 'stored' | 'existing' } | StoreRejection>;
  readonly maintenance: StoreMaintenance;
}

export interface ActionStore {
  read(
    input: { readonly digest: ActionDigest } & Abortable,
  ): Promise<
    { readonly status: 'hit'; readonly record: CachedActionRecord } | { readonly status: 'miss' }
  >;
  publish(
    input: { readonly record: CachedActionRecord } & Abortable,
  ): Promise<{ readonly status: 'published' } | StoreRejection>;
  readonly maintenance: StoreMaintenance;
}

export interface StoreRejection {
  readonly status: 'rejected';
  readonly reason: 'unavailable' | 'entry-too-large' | 'quota' | 'stale-generation' | 'conflict';
}

export type StoreMaintenance =
  | { readonly status: 'unsupported' }
  | {
      readonly status: 'supported';
      inspect(options?: Abortable): Promise<{
        readonly status: 'supported';
        readonly statistics: StoreStatistics;
      }>;
      clear(options?: Abortable): Promise<{ readonly status: 'cleared' }>;
    };

export interface StoreStatistics {
  readonly entries: number;
  readonly bytes: number;
  readonly hits: number;
  readonly misses: number;
  readonly evictions: number;
}

// Compute stores: one for each workspace, in memory or on disk

/** One stored computation, or a leaf of one under the action that only names its content. */
export interface ComputeStoreEntry {
  readonly action: CanonicalAction;
  readonly actionDigest: ActionDigest;
  readonly contentDigest: ContentDigest;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
  readonly determinism: string;
  readonly requiredContent?: readonly ContentDigest[];
}

export interface ComputeEngine {
  open(input: { readonly workspace: string } & Abortable): Promise<ComputeStoreSession>;
}

/**
 * A store's generation grows when it is cleared, and a request of an older one is refused. So results
 * from before a clear never mix with those after it.
 */
export interface ComputeStoreSession {
  readonly generation: number;
  /** Whether entries survive the process, and pins are acknowledged. */
  readonly durable: boolean;
  get(request: ComputeGetRequest): Promise<ComputeGetAnswer>;
  put(request: ComputePutRequest): Promise<ComputePutAnswer>;
  /** Answers once the entries are safe on disk. */
  pin(request: ComputePinRequest): Promise<ComputePinAnswer>;
  release(
    request: { readonly retention: ComputeRetention } & Abortable,
  ): Promise<{ readonly status: 'released' }>;
  /** Safe to call twice. */
  close(): void | Promise<void>;
}

/** What entries are found by when their digests aren't known: a producer's own canonical description. */
export type ComputeDiscovery = JsonValue;

export interface ComputeGetRequest extends Abortable {
  readonly digests: readonly ActionDigest[];
  /** What the caller already holds and doesn't want again. */
  readonly resident?: readonly ActionDigest[];
  readonly discovery?: ComputeDiscovery;
  readonly maxEntries: number;
  readonly maxBytes: number;
  readonly generation: number;
}

export type ComputeGetAnswer =
  | {
      readonly status: 'ok';
      readonly entries: readonly ComputeStoreEntry[];
      readonly omitted: readonly ComputeOmission[];
    }
  | StaleGeneration;

export interface ComputeOmission {
  readonly digest: ActionDigest;
  /** "poisoned": two results that should be equal were not, so neither is served. */
  readonly reason: 'poisoned' | 'missing' | 'budget';
}

export interface StaleGeneration {
  readonly status: 'stale-generation';
  /** The store's own. */
  readonly generation: number;
}

export interface ComputePutRequest extends Abortable {
  /** Leaves stand before the roots that need them. */
  readonly entries: readonly ComputeStoreEntry[];
  readonly discovery?: ComputeDiscovery;
  readonly generation: number;
  /** The store may drop the entries at any time. */
  readonly durability: 'disposable';
}

export type ComputePutAnswer =
  | {
      readonly status: 'committed';
      readonly published: readonly ActionDigest[];
      /** Actions that the store holds another result for. */
      readonly conflicts: readonly ActionDigest[];
    }
  | StaleGeneration
  | { readonly status: 'quota' };

export interface ComputePinRequest extends Abortable {
  readonly digests: readonly ActionDigest[];
  readonly retention: ComputeRetention;
  readonly generation: number;
}

export type ComputePinAnswer =
  | { readonly status: 'pinned'; readonly pinned: readonly ActionDigest[] }
  | { readonly status: 'missing'; readonly digests: readonly ActionDigest[] }
  | StaleGeneration
  | { readonly status: 'no-durable-storage' };

/** Looks after one workspace of a store. */
export interface ComputeStoreControl {
  inspect(options?: Abortable): Promise<ComputeStoreInspection>;
  clear(options?: Abortable): Promise<{
    readonly status: 'cleared';
    readonly generation: number;
    /** Entries that retentions still hold. */
    readonly retained: number;
  }>;
  collect(options?: Abortable): Promise<{
    readonly status: 'complete';
    readonly reclaimed: number;
  }>;
}

export interface ComputeStoreInspection {
  readonly entries: number;
  readonly logicalBytes: number;
  readonly pinnedBytes: number;
  readonly pendingBytes: number;
  readonly generation: number;
  readonly physicalBytes:
    | { readonly status: 'measured'; readonly bytes: number }
    | { readonly status: 'unsupported' };
}

/** Where a kernel host keeps its computed results. */
export type ComputeBinding =
  | { readonly mode: 'off' }
  | { readonly mode: 'memory'; readonly memoryConstrained?: true }
  | {
      readonly mode: 'durable';
      readonly store: ComputeEngine;
      readonly memoryConstrained?: true;
    };
