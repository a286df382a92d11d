/*
 * Gives a set of file handlers one `watch` operation that chooses by the request's `form`: change
 * sets of the whole root wrapped in frames, change sets of the requested paths, or plain events.
 * The two change-set forms go to the handlers' `watchChangeSets`, and a request without a form
 * goes to their own `watch`. A form whose handler is absent is refused when it is asked for, which
 * lets the caller fall back to another form.
 */
import type { Topic } from '@zorlen/core';
import type { EndWatch, FileSystemProvider, WatchChangeSet, WatchEvent } from '@zorlen/types';
import { FileSystemError } from '../../errors.ts';
import type { BridgeEventFrame, BridgeWatchRequest, ComputeEvent } from '../watch-frames.ts';
import { withOperations } from './operations.ts';

/** Takes the frames of the form that was asked for. */
export type BridgeWatchHandler = (frame: BridgeEventFrame | WatchChangeSet | WatchEvent) => void;

export interface BridgeWatchOperations {
  watch(request: BridgeWatchRequest, handler: BridgeWatchHandler): Promise<EndWatch>;
}

type WatchOperations = Pick<FileSystemProvider, 'watch' | 'watchChangeSets'>;

/** Lets one `watch` serve all forms in which a watch crosses the bridge. */
export function withChangeSetWatch<Handlers extends WatchOperations>(
  handlers: Handlers,
  { computeEvents }: { readonly computeEvents?: Topic<ComputeEvent> } = {},
): Omit<Handlers, 'watch'> & Partial<BridgeWatchOperations> {
  // With neither handler there is nothing to serve, so `watch` stays absent, which the `Partial`
  // in the return type allows for.
  if (!handlers.watch && !handlers.watchChangeSets) {
    return handlers as Omit<Handlers, 'watch'>;
  }
  return withOperations(handlers, {
    async watch({ form, coalesce, ...request }, handler) {
      // An absent `coalesce` is left out as a key, not passed on as `undefined`.
      const coalescing = coalesce === undefined ? {} : { coalesce };
      switch (form) {
        case 'events': {
          if (!handlers.watchChangeSets) throw notServed('event channel');
          // The request's own paths play no part in this form; the empty path stands for the root.
          const root = { paths: [''], recursive: true, ...coalescing };
          const endWatch = await handlers.watchChangeSets(root, (set) =>
            handler({ kind: 'changeSet', set }),
          );
          // Subscribed after the root watch has opened, so a failed opening leaves no subscription
          // behind.
          const endComputeEvents = computeEvents?.subscribe(handler);
          return () => {
            endComputeEvents?.();
            return endWatch();
          };
        }
        case 'change-sets':
          if (!handlers.watchChangeSets) throw notServed('change-set watch');
          return handlers.watchChangeSets({ ...request, ...coalescing }, handler);
        default:
          if (!handlers.watch) throw new Error('Bridge handlers do not implement watch()');
          // `form` and `coalesce` were taken out above, so the plain watch sees neither.
          return handlers.watch(request, handler);
      }
    },
  } satisfies BridgeWatchOperations);
}

function notServed(what: string): FileSystemError {
  return new FileSystemError('ENOTSUP', `This connection serves no ${what}.`);
}
