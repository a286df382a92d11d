// What the reuse of computed results expects of stores, which keep entries by workspace.

import type { ContentDigest } from '@zorlen/core';
import type {
  Abortable,
  ActionDigest,
  CodecIdentity,
  ComputeDiscovery,
  ComputeRetention,
  ComputeStoreEntry,
} from '../contracts/compute.ts';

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
  /** The store's own generation. */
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
