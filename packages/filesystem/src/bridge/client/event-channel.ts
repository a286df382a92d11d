import { Topic } from '@zorlen/core';
import type { WatchEvent, WatchHandle, WatchRequest } from '@zorlen/types';
import { scopeChangeSet, watchEventsOfChangeSetFor } from '../../watching/change-sets.ts';
import { WatchScope } from '../../watching/watch-scope.ts';
import type { BridgeEventFrame, BridgeWatchRequest } from '../watch-frames.ts';

export interface EventChannelConnection {
  watchReady(request: BridgeWatchRequest, handler: (frame: BridgeEventFrame) => void): WatchHandle;
  /** Settles when the connection closes. */
  readonly closed: Promise<unknown>;
  isDisposed(): boolean;
  /** Hears of each loss once. */
  onLost(): void;
}

/** The client's end of a connection's event channel. All subscribers share one watch of the root. */
export interface EventChannel {
  subscribe(handler: (frame: BridgeEventFrame) => void): WatchHandle;
  announceLost(): void;
  /** The far side answers again. */
  answered(): void;
}

export function eventChannel(connection: EventChannelConnection): EventChannel {
  const frames = new Topic<BridgeEventFrame>({ name: 'FileSystemBridge.events' });
  let wire: WatchHandle | undefined;
  let isLost = false;

  const openWire = (): WatchHandle => {
    const request = { paths: [''], recursive: true, form: 'events' } as const;
    const opened = connection.watchReady(request, (frame) => frames.emit(frame));
    const forget = () => {
      if (wire === opened) wire = undefined;
    };
    opened.closed.then(forget, forget);
    return opened;
  };

  const announceLost = () => {
    if (isLost || connection.isDisposed()) return;
    isLost = true;
    connection.onLost();
    frames.emit({ kind: 'authority-lost' });
  };
  connection.closed.then(announceLost, announceLost);

  return {
    announceLost,
    answered() {
      isLost = false;
    },
    subscribe(handler) {
      const removeHandler = frames.subscribe(handler);
      const late = new Topic<BridgeEventFrame>({ name: frames.name });
      if (isLost) {
        late.subscribe(handler);
        queueMicrotask(() => late.emit({ kind: 'authority-lost' }));
      }
      const shared = (wire ??= openWire());
      return {
        ready: shared.ready,
        closed: shared.closed,
        unsubscribe() {
          removeHandler();
          late.dispose();
          if (frames.size > 0 || wire !== shared) return;
          wire = undefined;
          shared.unsubscribe();
        },
      };
    },
  };
}

/** A watch that hears its part of the event channel, so that the far side doesn't have to know of it. */
export function watchByChangeSets(
  channel: EventChannel,
  request: WatchRequest,
  handler: (event: WatchEvent) => void,
): WatchHandle {
  // Prepared once: a change of branch brings thousands of sets, and a model may have read as many files.
  const scope = new WatchScope(request);
  return channel.subscribe((frame) => {
    if (frame.kind === 'authority-lost') handler({ type: 'reset' });
    if (frame.kind !== 'changeSet') return;
    const scoped = scopeChangeSet(frame.set, scope);
    if (!scoped) return;
    for (const event of watchEventsOfChangeSetFor(scoped, everything)) handler(event);
  });
}

const everything = { paths: [''], recursive: true };
