import { createRemoteBundler } from '@zorlen/module-vm/remote';
import type { ChannelPort } from '@zorlen/rpc';
import type { WorkerFileSystem } from '@zorlen/runtime';
import { createWorkerFileSystemProxy } from '@zorlen/runtime/host';

export interface ProjectPorts {
  readonly files: ChannelPort;
  readonly bundler?: ChannelPort | undefined;
}

/**
 * Opens the project's files for a host that has one way to them, and may need them again: its client can try to
 * initialise it more than once. The way is closed when the host ends.
 */
export function openerOfProjectFiles({
  files: port,
  bundler,
}: ProjectPorts): () => Promise<WorkerFileSystem> {
  const bundleSources = bundler && createRemoteBundler(bundler);
  let opened: Promise<WorkerFileSystem> | undefined;
  return async () => {
    opened ??= createWorkerFileSystemProxy({ port });
    const files = await opened;
    return { ...files, ...(bundleSources && { bundleSources }), dispose: () => undefined };
  };
}
