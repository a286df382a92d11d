// Bundles the models of one project at a time, for one kernel host. Whatever a model makes of that, it holds up nobody else.
import { flushCompileCache } from 'node:module';
import { parentPort } from 'node:worker_threads';
import { after } from '@zorlen/core';
import type { FileSystemBridge } from '@zorlen/filesystem/client';
import { readAtOnce } from '@zorlen/filesystem/read-at-once';
import {
  discardBundlerEngine,
  initializeBundlerEngine,
  serveBundler,
} from '@zorlen/module-vm/served';
import { wrapMessagePort } from '@zorlen/rpc';

/** The thread answers a task with "done" when the kernel host has gone. Until then it may ask questions. */
export interface BundlingTask {
  readonly workspaceRoot: string;
  readonly kernelHost: MessagePort;
  /** The way to write: only one thread of this process does so. */
  readonly files: MessagePort;
}

/** Whether the project's models may load code from an origin. The answer goes to the port. */
export interface OriginQuestion {
  readonly origin: string;
  readonly answer: MessagePort;
}

parentPort!.on('message', (request: BundlingTask | 'end') => {
  // The system keeps an entry for the engine's process until this loop has heard of its end.
  if (request === 'end') after(1000, () => process.exit());
  else bundleFor(request);
});

function bundleFor({ workspaceRoot, kernelHost, files }: BundlingTask): void {
  let bridge: FileSystemBridge | undefined;
  initializeBundlerEngine().catch(() => undefined); // ready for the first bundle, which tries again
  const projectFiles = {
    ...readAtOnce(workspaceRoot, { consumer: 'executor' }),
    async writeFile(path: string, data: string | Uint8Array) {
      // Few models need packages that have to be downloaded.
      const { createFileSystemBridgeProxy } = await import('@zorlen/filesystem/client');
      bridge ??= createFileSystemBridgeProxy({ port: wrapMessagePort(files) });
      await bridge.writeFile(path, data);
    },
  };
  const server = serveBundler(wrapMessagePort(kernelHost), projectFiles, admitsOrigin);
  server.onClose(async () => {
    bridge?.dispose();
    files.close();
    await discardBundlerEngine(); // it takes memory, and starts quickly
    parentPort!.postMessage('done', []);
  });
}

function admitsOrigin(origin: string): Promise<boolean> {
  const { port1, port2: answer } = new MessageChannel();
  parentPort!.postMessage({ origin, answer } satisfies OriginQuestion, [answer as never]);
  return new Promise((resolve) => {
    port1.addEventListener('message', ({ data }) => {
      port1.close();
      resolve(data === true);
    });
    port1.start();
  });
}

flushCompileCache(); // it may be ended at any moment, and then writes nothing
