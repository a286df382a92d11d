import { codeOf } from '@zorlen/core';
import type {
  ChangeSetWatchRequest,
  WatchChangeSet,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import { watchEventsOfChangeSet } from '../../watching/change-sets.ts';

/** A file system whose watches are used before they are registered. */
export interface WatchHandleSource {
  watchReady?(request: WatchRequest, handler: (event: WatchEvent) => void): WatchHandle;
  watchChangeSets?(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): WatchHandle;
}

/** Watches by the best form that the source serves; nothing when it can't be watched. */
export function watchByScopedForms(
  source: WatchHandleSource,
  request: WatchRequest,
  handler: (event: WatchEvent) => void,
): WatchHandle | undefined {
  const perPath = source.watchReady && (() => source.watchReady!(request, handler));
  if (!source.watchChangeSets) return perPath?.();
  const changeSets = source.watchChangeSets(request, (set) => {
    for (const event of watchEventsOfChangeSet(set)) handler(event);
  });
  return steppingDown(changeSets, perPath);
}

/** The far side doesn't offer the form of a watch, or the system allows no watch of so many folders. */
const needsAnotherForm = ['ENOTSUP', 'ENOSPC'];

/** Uses the first watch, or the fallback where the first can't be had. */
export function steppingDown(initial: WatchHandle, fallback?: () => WatchHandle): WatchHandle {
  let inUse = initial;
  let isUnsubscribed = false;
  const ready = initial.ready.catch((error: unknown) => {
    const mayStepDown = needsAnotherForm.includes(codeOf(error) ?? '') && !isUnsubscribed;
    if (!mayStepDown || !fallback) throw error;
    initial.unsubscribe();
    inUse = fallback();
    return inUse.ready;
  });
  const closed = ready.catch(() => undefined).then(() => inUse.closed);
  for (const outcome of [ready, closed]) outcome.catch(() => undefined); // not everybody waits for them
  return {
    ready,
    closed,
    unsubscribe() {
      isUnsubscribed = true;
      inUse.unsubscribe();
    },
  };
}
