// Bundles the models of one project for one kernel host. Whatever a model makes of that, it holds up nobody else.
import { flushCompileCache } from 'node:module';
import { parentPort } from 'node:worker_threads';
import type { FileSystemBridge } from '@zorlen/filesystem/client';
import { readAtOnce } from '@zorlen/filesystem/read-at-once';
import { serveBundler } from '@zorlen/module-vm/remote';
import { wrapMessagePort } from '@zorlen/rpc';

/** What the thread waits for. */
export interface BundlingTask {
  readonly workspaceRoot: string;
  readonly kernelHost: MessagePort;
  /** The way to write: only one thread of this process does so. */
  readonly files: MessagePort;
}

let bridge: FileSystemBridge | undefined;

parentPort!.once('message', ({ workspaceRoot, kernelHost, files }: BundlingTask) => {
  serveBundler(wrapMessagePort(kernelHost), {
    ...readAtOnce(workspaceRoot, { consumer: 'executor' }),
    async writeFile(path, data) {
      // Few models need packages that have to be downloaded.
      const { createFileSystemBridgeProxy } = await import('@zorlen/filesystem/client');
      bridge ??= createFileSystemBridgeProxy({ port: wrapMessagePort(files) });
      await bridge.writeFile(path, data);
    },
  });
});

flushCompileCache(); // it is ended at any moment, and then writes nothing
