import { createComputeStoreChannelClient } from '@zorlen/compute-store';
import { waitAtMost } from '@zorlen/core';
import { createComputeCapabilityHost, type ComputeBinding } from '@zorlen/runtime/compute';
import {
  createDocumentWorkerDispatcher,
  createWorkerFileSystemProxy,
  installWorkerCrashTrap,
} from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { wrapMessagePortMain, type MainMessagePort, type ParentPortMessage } from '@zorlen/rpc';
import {
  nativeKernelsFrameType,
  type ComputeMode,
  type KernelHostBootFrame,
  type KernelHostControlFrame,
  type NativeKernelsFrame,
} from '@zorlen/types';
import { createDesktopRuntimeImplementation } from './desktop-runtime.ts';

/** A utility's port to the main process, whose messages bring further ports. */
export interface UtilityParentPort {
  on(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  on(event: 'close', handler: () => void): unknown;
  start(): void;
}

/** Makes this process the kernel host of the client that the main process connects to it. */
export function serveUtilityRuntime(parentPort: UtilityParentPort): void {
  const nativeKernels = Promise.withResolvers<NativeKernelsFrame>();
  let end: (() => void) | undefined;
  parentPort.on('message', ({ data, ports }) => {
    const frame = data as KernelHostBootFrame | KernelHostControlFrame;
    if (frame.type === 'boot') end = serveClient(frame, ports, nativeKernels.promise);
    if (frame.type === nativeKernelsFrameType) nativeKernels.resolve(frame);
  });
  parentPort.on('close', () => {
    if (end) end();
    else process.exit(); // no client ever came
  });
  parentPort.start();
}

/** Results are stored after their answers, so that the last ones are still on their way when a client goes. */
const MAX_CLEANUP_MILLISECONDS = 1500;

/** Gives the way to end the process in order. */
function serveClient(
  frame: KernelHostBootFrame,
  ports: readonly MainMessagePort[],
  nativeKernels: Promise<NativeKernelsFrame>,
): () => void {
  const { runtime, fileSystem, computeStore } = portsOf(frame, ports);
  const projectFiles = fileSystem && wrapMessagePortMain(fileSystem);
  const binding = bindingOf(frame.computeMode, computeStore);
  const host = createDocumentWorkerDispatcher({
    port: wrapMessagePortMain(runtime!, { label: 'runtime-host' }),
    runtime: createDesktopRuntimeImplementation({
      nativeKernels: () => nativeKernels,
      acquisition: process.env['QIV_ACQUISITION'],
    }),
    openFileSystem: () =>
      projectFiles
        ? createWorkerFileSystemProxy({ port: projectFiles })
        : adaptInlineFileSystem(new MemoryFileSystem()),
    startCompute: (worker) =>
      createComputeCapabilityHost({ binding, workspace: 'worker', ...worker }),
  });
  installWorkerCrashTrap(host);
  const end = () =>
    void waitAtMost(MAX_CLEANUP_MILLISECONDS, host.cleanup()).finally(() => process.exit());
  host.onClose(({ code }) => {
    if (code === 'PORT_CLOSED') end(); // a page that reloads lets go of its port, but releases no host
  });
  projectFiles?.onClose(() => {
    host.dispose("The way to the project's files is lost."); // the client's next host has another one
    end();
  });
  return end;
}

type BootPorts = Partial<Record<KernelHostBootFrame['ports'][number], MainMessagePort>>;

function portsOf(frame: KernelHostBootFrame, ports: readonly MainMessagePort[]): BootPorts {
  return Object.fromEntries(frame.ports.map((name, index) => [name, ports[index]]));
}

function bindingOf(mode: ComputeMode, store: MainMessagePort | undefined): ComputeBinding {
  if (store) {
    const client = createComputeStoreChannelClient(wrapMessagePortMain(store));
    return { mode: 'durable', store: client.store };
  }
  return { mode: mode === 'off' ? 'off' : 'memory' };
}
