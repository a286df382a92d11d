// How kernels and middleware have computed results reused: they name a computation by its canonical action,
// and codecs turn its value into bytes.

import type { ContentDigest, JsonValue } from '@zorlen/core';

export interface Abortable {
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
      /** The digest of each leaf, in order: the codec vouches for them, and no leaf is copied or hashed again. */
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

/** What entries are found by when their digests aren't known: a producer's own canonical description. */
export type ComputeDiscovery = JsonValue;
