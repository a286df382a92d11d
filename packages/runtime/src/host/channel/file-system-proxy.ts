import {
  createFileSystemBridgeProxy,
  RootedFileSystemError,
  steppingDown,
  watchByChangeSets,
  type FileSystemBridge,
} from '@zorlen/filesystem/client';
import type { ChannelPort } from '@zorlen/rpc';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';

/** The project's files in another process, by a port or by a bridge that is open already. */
export async function createWorkerFileSystemProxy(
  source: { readonly port: ChannelPort } | FileSystemBridge,
): Promise<WorkerFileSystem> {
  const bridge = 'port' in source ? createFileSystemBridgeProxy(source) : source;
  try {
    await bridge.ready;
    return fileSystemOf(bridge);
  } catch (error) {
    bridge.dispose();
    throw error;
  }
}

function fileSystemOf(bridge: FileSystemBridge): WorkerFileSystem {
  const hello = bridge.hello.payload;
  if (hello.state === 'unavailable') throw new RootedFileSystemError(hello.error.code);
  if (hello.state !== 'ready') {
    throw new Error('Runtime filesystem bridge requires a rooted filesystem');
  }
  const watchReady: WorkerFileSystem['watchReady'] = (request, handler) =>
    // Some systems allow no watch of all folders of a large project, but one of those that count.
    steppingDown(watchByChangeSets(bridge.eventChannel, request, handler), () =>
      bridge.watchReady(request, handler),
    );
  return {
    id: 'runtime:filesystem-bridge',
    capabilities: hello.capabilities,
    dispose: bridge.dispose,
    readFile: bridge.readFile,
    readMany: bridge.readMany,
    writeFile: bridge.writeFile,
    readdir: bridge.readdir,
    statTree: bridge.statTree,
    stat: bridge.stat,
    lstat: bridge.lstat,
    exists: bridge.exists,
    mkdir: bridge.mkdir,
    unlink: bridge.unlink,
    rmdir: bridge.rmdir,
    rename: bridge.rename,
    ...(hello.watchable && {
      watchReady,
      watch(request, handler) {
        const watch = watchReady(request, handler);
        watch.ready.catch(() => undefined); // who wants to hear of it uses the other watch
        return watch.unsubscribe;
      },
    }),
    ...(hello.hashable && { hashFiles: bridge.hashFiles }),
  };
}
