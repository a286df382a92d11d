import type { JsonValue } from '@zorlen/core';
import type { ParameterResolution } from '@zorlen/types';
import type { PreparedChange } from '../changes/commit.ts';
import type { ParameterBase, ParameterRequest } from '../changes/request.ts';
import type { ParameterSnapshot, ParameterTarget, SnapshotIdentity } from '../changes/snapshot.ts';

/** How a request ended. */
export type ParameterOutcome =
  /** The record holds the requested state. */
  | {
      readonly status: 'committed';
      readonly requestId: string;
      readonly revision: SnapshotIdentity;
      readonly write: WriteKind;
    }
  | FailedOutcome;

/**
 * "applied": this request's write replaced the record. "authority-no-op": the write found its bytes there.
 * "durable-no-op": there was nothing to write. "reconciled": whether it was written was unclear, and it was.
 */
export type WriteKind = 'applied' | 'authority-no-op' | 'durable-no-op' | 'reconciled';

export interface FailedOutcome {
  /**
   * "rejected": refused before anything was written. "known-not-applied-failure": the write failed, and the
   * record is as before. "indeterminate": nobody can tell whether it was written.
   */
  readonly status: 'rejected' | 'known-not-applied-failure' | 'indeterminate';
  readonly requestId: string;
  readonly code: string;
  readonly message: string;
}

/** What the actor tells whoever listens. Each request that it took gets one "settled" or one "cancelled". */
export type ParameterSetReport =
  | { readonly type: 'loaded'; readonly current: ParameterSnapshot }
  | { readonly type: 'settled'; readonly outcome: ParameterOutcome }
  /** The request was withdrawn, replaced by a later edit of its field, or left over at the end. */
  | { readonly type: 'cancelled'; readonly requestId: string }
  /** A request, a cancellation or a confirmation was turned away on arrival. */
  | { readonly type: 'command-rejected'; readonly outcome: FailedOutcome }
  /** The requester has to confirm this plan before it is written. */
  | {
      readonly type: 'confirmation-required';
      readonly requestId: string;
      readonly planFingerprint: string;
      readonly proposed: ParameterSnapshot;
    };

export interface ParameterSetContext {
  readonly target: ParameterTarget;
  readonly resolution: ParameterResolution | undefined;
  /** The files whose changes the actor hears of. */
  readonly watched: readonly string[];
  readonly current: ParameterSnapshot | undefined;
  /** Oldest first. */
  readonly pending: readonly QueuedRequest[];
  readonly active: QueuedRequest | undefined;
  /** Checked writes of the active request that met a conflict. */
  readonly attempts: number;
  readonly change: PreparedChange | undefined;
  /** The outcome of the latest request. */
  readonly outcome: ParameterOutcome | undefined;
  /** What has to be read anew before anything is planned; "manifest" includes the record. */
  readonly refresh: 'manifest' | 'record' | undefined;
  readonly diagnostic: WatchTrouble | undefined;
  readonly closing: boolean;
  /** The values that editors committed themselves, by field. */
  readonly lineage: ReadonlyMap<string, OwnValue>;
}

export interface QueuedRequest {
  readonly request: ParameterRequest;
  /** What the editor saw before its first edit in a row of edits that replaced each other. */
  readonly base: ParameterBase | undefined;
}

export interface WatchTrouble {
  /** "WATCH_OUTGROWN": the model is made from files that the watch doesn't cover. */
  readonly code: 'WATCH_RESET' | 'WATCH_OUTGROWN' | 'WATCH_CLOSED' | 'WATCH_FAILED';
  readonly message: string;
}

export interface OwnValue {
  readonly editor: string;
  readonly value: JsonValue;
}

/** What a decision changes in the context, and what it tells. */
export interface Step {
  readonly context?: Partial<ParameterSetContext>;
  readonly reports?: readonly ParameterSetReport[];
}
