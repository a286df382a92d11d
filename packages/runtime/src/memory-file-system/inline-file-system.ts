/*
 * Turns a file system that lives in the same process into the contract that a kernel worker
 * expects. Calls go straight to the source, while disposing of the adapter does nothing, so the
 * source stays usable. Watching is offered just when the source has it.
 */
import type { WatchHandle } from '@zorlen/types';
import type { WorkerFileSystem } from '../contracts/worker-file-system.ts';

/** Files that a kernel worker finds in its own process. Whoever made them disposes of them. */
export type InlineFileSystem = Omit<WorkerFileSystem, 'dispose'>;

type Watch = NonNullable<InlineFileSystem['watch']>;
type WatchReady = NonNullable<InlineFileSystem['watchReady']>;

/**
 * Binding keeps each method's receiver on the source, without which a class with private fields
 * would throw.
 */
export function adaptInlineFileSystem(source: InlineFileSystem): WorkerFileSystem {
  const watch = source.watch?.bind(source);
  return {
    id: source.id,
    capabilities: source.capabilities,
    readFile: source.readFile.bind(source),
    readMany: source.readMany.bind(source),
    writeFile: source.writeFile.bind(source),
    mkdir: source.mkdir.bind(source),
    readdir: source.readdir.bind(source),
    statTree: source.statTree.bind(source),
    unlink: source.unlink.bind(source),
    rmdir: source.rmdir.bind(source),
    rename: source.rename.bind(source),
    stat: source.stat.bind(source),
    lstat: source.lstat.bind(source),
    exists: source.exists.bind(source),
    ...(source.lendFile && { lendFile: source.lendFile.bind(source) }),
    ...(source.hashFiles && { hashFiles: source.hashFiles.bind(source) }),
    ...(watch && {
      watch,
      watchReady: source.watchReady?.bind(source) ?? watchReadyBy(watch),
    }),
    dispose() {},
  };
}

/** A watch in the same process is open at once. */
function watchReadyBy(watch: Watch): WatchReady {
  return (request, handler): WatchHandle => {
    const closed = Promise.withResolvers<void>();
    // Subscribes before the handle is returned, so ready can be resolved from the start.
    const endWatch = watch(request, handler);
    return {
      ready: Promise.resolve(),
      closed: closed.promise,
      unsubscribe() {
        // Ends the watch first, so whoever awaits closed finds it over.
        endWatch();
        closed.resolve();
      },
    };
  };
}
