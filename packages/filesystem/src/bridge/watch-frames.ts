import type { ChangeSetWatchRequest, WatchChangeSet } from '@zorlen/types';

/** A watch as it crosses the bridge. Without a form it hears per-path events. */
export interface BridgeWatchRequest extends ChangeSetWatchRequest {
  readonly form?: 'events' | 'change-sets';
}

/** What the connection's event channel carries: every change of the root, and what computations report. */
export type BridgeEventFrame =
  | { readonly kind: 'changeSet'; readonly set: WatchChangeSet }
  | ComputeEvent
  /** This frame is made where the channel is heard, when the connection is gone. */
  | { readonly kind: 'authority-lost' };

export interface ComputeEvent {
  readonly kind: 'compute';
  readonly event: unknown;
}
