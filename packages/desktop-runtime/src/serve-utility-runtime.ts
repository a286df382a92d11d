import { createRemoteSlicer } from '@zorlen/bambu-studio-plugin/remote';
import { connectNativeWorkers, installNativeKernels } from '@zorlen/native-kernels/kernel-host';
import { createComputeStoreChannelClient } from '@zorlen/compute-store';
import { waitAtMost, type ContentDigest } from '@zorlen/core';
import { createComputeCapabilityHost } from '@zorlen/runtime/compute';
import {
  createDocumentWorkerDispatcher,
  installWorkerCrashTrap,
  type DispatcherOptions,
} from '@zorlen/runtime/host';
import { lendNetwork } from '@zorlen/runtime/kernel-services';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { wrapMessagePortMain, type MainMessagePort, type ParentPortMessage } from '@zorlen/rpc';
import {
  nativeKernelsFrameType,
  programFrameType,
  zooProxyCredentialFrameType,
  type ComputeMode,
  type KernelHostBootFrame,
  type KernelHostControlFrame,
  type NativeKernelsFrame,
} from '@zorlen/types';
import { installEngineCredential } from '@zorlen/zoo-plugin';
import { chooseComputeBinding } from './compute-binding.ts';
import {
  createDesktopRuntimeImplementation,
  type DesktopRuntimeOptions,
} from './desktop-runtime.ts';
import { createRemoteNetwork } from './network/remote-network.ts';
import { openerOfProjectFiles } from './project-files.ts';
import { tellPrinted } from './tell-printed.ts';

/** A utility's port to the main process, whose messages bring further ports. */
export interface UtilityParentPort {
  on(event: 'message', handler: (message: ParentPortMessage) => void): unknown;
  on(event: 'close', handler: () => void): unknown;
  start(): void;
}

/** What the process itself sees to. */
export type HostDuties = Pick<DispatcherOptions, 'onKernelStarted' | 'signalBuffer'>;

/** Makes this process the kernel host of the client that the main process connects to it. */
export function serveUtilityRuntime(parentPort: UtilityParentPort, duties: HostDuties = {}): void {
  const nativeKernels = Promise.withResolvers<NativeKernelsFrame>();
  let program = Promise.withResolvers<ContentDigest>();
  let end: (() => void) | undefined;
  parentPort.on('message', ({ data, ports }) => {
    const frame = data as KernelHostBootFrame | KernelHostControlFrame;
    if (frame.type === 'boot') {
      end = serveClient(portsOf(frame, ports), {
        ...duties,
        computeMode: frame.computeMode,
        nativeKernels: () => nativeKernels.promise,
        program: () => program.promise,
      });
    }
    if (frame.type === nativeKernelsFrameType) {
      installNativeKernels(frame); // also when one has been prepared while this host runs
      nativeKernels.resolve(frame);
    }
    if (frame.type === programFrameType) {
      program.resolve(frame.digest);
      program = Promise.withResolvers(); // its files may change while this host runs
      program.resolve(frame.digest);
    }
    if (frame.type === zooProxyCredentialFrameType) installEngineCredential(frame);
  });
  parentPort.on('close', () => {
    if (end) end();
    else process.exit(); // no client ever came
  });
  parentPort.start();
}

/** Results are stored after their answers, so that the last ones are still on their way when a client goes. */
const MAX_CLEANUP_MILLISECONDS = 1500;

interface ServeOptions extends HostDuties, Pick<DesktopRuntimeOptions, 'nativeKernels'> {
  readonly computeMode: ComputeMode;
  readonly program: () => Promise<ContentDigest>;
}

/** Gives the way to end the process in order. */
function serveClient(
  { runtime, network, fileSystem, bundler, bambuStudio, nativeWorkers, computeStore }: BootPorts,
  { computeMode: mode, nativeKernels, program, ...duties }: ServeOptions,
): () => void {
  if (network) lendNetwork(createRemoteNetwork(wrapMessagePortMain(network)));
  if (nativeWorkers) connectNativeWorkers(wrapMessagePortMain(nativeWorkers));
  const projectFiles = fileSystem && wrapMessagePortMain(fileSystem);
  const openProjectFiles =
    projectFiles &&
    openerOfProjectFiles({
      files: projectFiles,
      bundler: bundler && wrapMessagePortMain(bundler),
    });
  const store =
    computeStore && createComputeStoreChannelClient(wrapMessagePortMain(computeStore)).store;
  const host = createDocumentWorkerDispatcher({
    ...duties,
    port: wrapMessagePortMain(runtime!, { label: 'runtime-host' }),
    runtime: createDesktopRuntimeImplementation({
      nativeKernels,
      sliceWithBambuStudio: bambuStudio && createRemoteSlicer(wrapMessagePortMain(bambuStudio)),
      acquisition: process.env['QIV_ACQUISITION'],
      circuitParts: process.env['QIV_CIRCUIT_PARTS'],
      withSourceMapping: process.env['QIV_RUNTIME_DEBUG'] === '1',
    }),
    async openFileSystem() {
      if (!openProjectFiles) return adaptInlineFileSystem(new MemoryFileSystem());
      try {
        return await openProjectFiles();
      } catch (error) {
        setImmediate(loseProjectFiles); // by then the client has been answered
        throw error;
      }
    },
    startCompute: (worker, lent) =>
      createComputeCapabilityHost({
        binding: chooseComputeBinding({ mode, store }, lent),
        workspace: 'worker',
        get program() {
          return program();
        },
        ...worker,
      }),
  });
  installWorkerCrashTrap(host);
  tellPrinted(host.print);
  const end = () =>
    void waitAtMost(MAX_CLEANUP_MILLISECONDS, host.cleanup()).finally(() => process.exit());
  const loseProjectFiles = () => {
    host.dispose("The way to the project's files is lost."); // the client's next host has another one
    end();
  };
  host.onClose(({ code }) => {
    if (code === 'PORT_CLOSED') end(); // a page that reloads lets go of its port, but releases no host
  });
  projectFiles?.onClose(loseProjectFiles);
  return end;
}

type BootPorts = Partial<Record<KernelHostBootFrame['ports'][number], MainMessagePort>>;

function portsOf(frame: KernelHostBootFrame, ports: readonly MainMessagePort[]): BootPorts {
  return Object.fromEntries(frame.ports.map((name, index) => [name, ports[index]]));
}
