import {
  createDocumentWorkerDispatcher,
  createWorkerFileSystemProxy,
  installWorkerCrashTrap,
} from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { wrapMessagePortMain, type MainMessagePort } from '@zorlen/rpc';
import {
  nativeKernelsFrameType,
  type KernelHostBootFrame,
  type KernelHostControlFrame,
  type NativeKernelsFrame,
} from '@zorlen/types';
import { createDesktopRuntimeImplementation } from './desktop-runtime.ts';

/** A utility's port to the main process, whose messages bring further ports. */
export interface UtilityParentPort {
  on(
    event: 'message',
    handler: (message: {
      readonly data: unknown;
      readonly ports: readonly MainMessagePort[];
    }) => void,
  ): unknown;
  start(): void;
}

/** Makes this process the kernel host of the client that the main process connects to it. */
export function serveUtilityRuntime(parentPort: UtilityParentPort): void {
  const nativeKernels = Promise.withResolvers<NativeKernelsFrame>();
  parentPort.on('message', ({ data, ports }) => {
    const frame = data as KernelHostBootFrame | KernelHostControlFrame;
    if (frame.type === 'boot') serveClient(portsOf(frame, ports), nativeKernels.promise);
    if (frame.type === nativeKernelsFrameType) nativeKernels.resolve(frame);
  });
  parentPort.start();
}

type BootPorts = Partial<Record<KernelHostBootFrame['ports'][number], MainMessagePort>>;

function portsOf(frame: KernelHostBootFrame, ports: readonly MainMessagePort[]): BootPorts {
  return Object.fromEntries(frame.ports.map((name, index) => [name, ports[index]]));
}

function serveClient(
  { runtime, fileSystem }: BootPorts,
  nativeKernels: Promise<NativeKernelsFrame>,
): void {
  const host = createDocumentWorkerDispatcher({
    port: wrapMessagePortMain(runtime!, { label: 'runtime-host' }),
    runtime: createDesktopRuntimeImplementation({
      nativeKernels: () => nativeKernels,
      acquisition: process.env['QIV_ACQUISITION'],
    }),
    openFileSystem: () =>
      fileSystem
        ? createWorkerFileSystemProxy({ port: wrapMessagePortMain(fileSystem) })
        : adaptInlineFileSystem(new MemoryFileSystem()),
  });
  installWorkerCrashTrap(host);
  host.onClose(({ code }) => {
    // A page that reloads lets go of its port, but releases no host.
    if (code === 'PORT_CLOSED') process.exit();
  });
}
