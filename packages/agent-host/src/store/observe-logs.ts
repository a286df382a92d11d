import { createSerialQueue, isAtOrBelow } from '@zorlen/core';
import { chatsDirectory, type EndWatch, type WatchEvent, type WatchRequest } from '@zorlen/types';

export interface LogObserver {
  /** Called when the log may have changed. */
  readonly onChange: () => void;
  /** Called when nothing is heard of the log any more. */
  readonly onError: (error: unknown) => void;
}

export type WatchFiles = (
  request: WatchRequest,
  handler: (event: WatchEvent) => void,
) => Promise<EndWatch>;

/** Tells of changes in the chats' logs. All observers share one watch, which lasts from the first to the last. */
export function createLogObservation(watch: WatchFiles) {
  const observers = new Set<LogObserver & { readonly path: string }>();
  const inOrder = createSerialQueue(); // or a watch that begins could miss that it has ended
  let endWatch: EndWatch | undefined;

  const notify = (event: WatchEvent): void => {
    const places =
      'path' in event ? [event.path] : 'oldPath' in event ? [event.oldPath, event.newPath] : [''];
    for (const { path, onChange } of observers) {
      const isConcerned = (place: string) => isAtOrBelow(path, place) || isAtOrBelow(place, path);
      if (places.some(isConcerned)) onChange();
    }
  };

  const adjust = () =>
    inOrder(async () => {
      if (observers.size > 0 && !endWatch) {
        endWatch = await watch({ paths: [chatsDirectory], recursive: true }, notify);
      } else if (observers.size === 0 && endWatch) {
        const end = endWatch;
        endWatch = undefined;
        await end();
      }
    });

  /** `path` is rooted in the project. Settles once changes are heard; the returned function ends that. */
  return async (path: string, observer: LogObserver): Promise<() => void> => {
    const observed = { ...observer, path };
    observers.add(observed);
    try {
      await adjust();
    } catch (error) {
      observers.delete(observed);
      throw error;
    }
    return () => {
      if (observers.delete(observed)) void adjust().catch(observer.onError);
    };
  };
}
