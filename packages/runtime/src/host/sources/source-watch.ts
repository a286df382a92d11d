/*
 * Watches the files whose hashes are cached and turns watch events into lists of paths that may
 * have changed. Each such path loses its mark in `confirmedPaths` before it is emitted on
 * `changes`, so a listener that compares again finds it unconfirmed. A wider watch is opened
 * beside the old one and takes its place only once it is ready. Both path sets live in the shared
 * caches, where revalidation reads them too.
 */
import { messageOf, parentPathOf, Topic } from '@zorlen/core';
import type { WatchEvent, WatchHandle } from '@zorlen/types';
import type { DocumentRecord } from '../documents/records.ts';
import type { RuntimeServices } from '../parts.ts';
import type { SourceCaches } from './source-caches.ts';

/** Hears of changes of the files that the worker has read, whoever makes them. */
export interface SourceWatch {
  readonly changes: Topic<SourceChange>;
  /** Watches whatever is known by now. What changed until the watch is open is told then. */
  reconcileWatchSet(): void;
  end(): void;
}

export interface SourceChange {
  readonly paths: readonly string[];
  /** Absent when the paths may still be as they were. */
  readonly written?: {
    /** The document whose own request brought the files along. */
    readonly by: DocumentRecord | undefined;
  };
}

export function createSourceWatch(
  sources: SourceCaches,
  { filesystem, logger }: Pick<RuntimeServices, 'filesystem' | 'logger'>,
): SourceWatch {
  const changes = new Topic<SourceChange>({ name: 'SourceWatch.changes' });
  let current: WatchHandle | undefined;
  let isOpening = false;
  let isRefused = false;
  let hasEnded = false;

  const hear = (paths: readonly string[]): void => {
    for (const path of paths) sources.confirmedPaths.delete(path);
    if (paths.length > 0) changes.emit({ paths });
  };

  const replaceWatch = (next: WatchHandle | undefined, paths: ReadonlySet<string>): void => {
    const added = paths.difference(sources.watchedPaths);
    const dropped = sources.watchedPaths.difference(paths);
    current?.unsubscribe();
    current = next;
    sources.watchedPaths = paths;
    for (const path of dropped) sources.confirmedPaths.delete(path);
    hear([...added]); // nobody told what happened to them before
  };

  const openWatch = async (paths: ReadonlySet<string>): Promise<void> => {
    // Until the swap, events are filtered by the old set; what that misses is made up for when
    // `replaceWatch` tells of all added paths.
    const next = filesystem.watchReady!({ paths: [...paths] }, (event) =>
      hear(exactWatchEventPaths(event, sources.watchedPaths)),
    );
    // A handle that was replaced is no longer `current`, so its closing changes nothing. Losing
    // the current one empties the watched set, which lets the next reconcile open a watch again.
    const onClosed = () => {
      if (current === next) replaceWatch(undefined, new Set());
    };
    next.closed.then(onClosed, onClosed);
    try {
      await next.ready;
    } catch (error) {
      next.unsubscribe();
      throw error;
    }
    if (hasEnded) next.unsubscribe();
    else replaceWatch(next, paths);
  };

  const watchAll = async (): Promise<void> => {
    isOpening = true;
    try {
      let paths = sources.watchedPaths;
      // Files may be read while a watch opens. With a and b cached and only a watched, it opens
      // for a and b; if c is read meanwhile, another round opens for all three.
      while (sources.fileHashCache.keys().some((path) => !paths.has(path))) {
        paths = new Set(sources.fileHashCache.keys());
        await openWatch(paths);
      }
      isRefused = false;
    } catch (error) {
      // Warns once per run of failures; a later success rearms it.
      if (!isRefused && !hasEnded) {
        const message = 'Files can not be watched: edits show when a model is evaluated again';
        logger.warn(message, { data: { error: messageOf(error) } });
      }
      isRefused = true;
    } finally {
      isOpening = false;
    }
  };

  return {
    changes,
    reconcileWatchSet() {
      const { fileHashCache, watchedPaths, confirmedPaths } = sources;
      const isUnsure = (path: string) => watchedPaths.has(path) && !confirmedPaths.has(path);
      hear([...fileHashCache.keys()].filter(isUnsure));
      if (filesystem.watchReady && !isOpening && !hasEnded) void watchAll();
    },
    end() {
      hasEnded = true;
      changes.dispose();
      current?.unsubscribe();
    },
  };
}

/** Also tells what comes into a watched folder: a model may have listed it. */
function exactWatchEventPaths(event: WatchEvent, watched: ReadonlySet<string>): readonly string[] {
  // With the folder "parts" watched, a new "parts/b.txt" counts although it was never read itself.
  const isWatched = (path: string) => watched.has(path) || watched.has(parentPathOf(path));
  switch (event.type) {
    case 'reset':
      return [...watched];
    case 'rename':
      return [event.oldPath, event.newPath].filter(isWatched);
    default:
      return isWatched(event.path) ? [event.path] : [];
  }
}
