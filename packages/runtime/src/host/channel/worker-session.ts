import { CodedError } from '@zorlen/core';
import { wrapMessagePort } from '@zorlen/rpc';
import { createComputeCapabilityHost } from '../../compute/capability-host.ts';
import type { ComputeBinding } from '../../compute/store-contract.ts';
import type {
  InitializeRequest,
  InitializeResult,
} from '../../contracts/document-protocol/calls.ts';
import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';
import type { RuntimeMemoryHandle } from '../../contracts/memory-handle.ts';
import { RuntimeAlreadyInitializedError } from '../../contracts/operation-errors.ts';
import type { WorkerFileSystem } from '../../contracts/worker-file-system.ts';
import type { RuntimeDefinition } from '../../plugins/runtime-definition.ts';
import { type KernelWorker, startKernelWorker } from '../kernel-worker.ts';
import type { ComputeHost, StartCompute } from '../parts.ts';
import { createWorkerFileSystemProxy } from './file-system-proxy.ts';
import type { WorkerEvents } from './worker-events.ts';

export interface WorkerSources {
  /** What the host runs. */
  readonly runtime: RuntimeDefinition;
  /** Opens the project's files, unless the client lends a port to them. */
  openFileSystem?(): WorkerFileSystem | Promise<WorkerFileSystem>;
  /**
   * Starts the reuse of results, given what the client lends. Without it, they are reused as the client asks for, but
   * at most while the host lives.
   */
  startCompute?(worker: Parameters<StartCompute>[0], lent: RuntimeMemoryHandle): ComputeHost;
  /** Holds the document abort word, unless the client lends one. */
  readonly signalBuffer?: SharedArrayBuffer | undefined;
  /** Called after a kernel has started, before it gets to see a model. */
  onKernelStarted?(): void;
}

/** The worker of a host's one client, once that has initialised it. */
export interface WorkerSession {
  /** Throws before the worker is there. */
  readonly worker: KernelWorker;
  initialize(request: InitializeRequest): Promise<InitializeResult>;
  /** Takes what is printed in the host. */
  print(entry: WorkerLogEntry): void;
  /** An answer has left: results may be stored until the next operation. */
  permitComputePublication(): void;
  /** Whether the error ends an initialisation that runs. Then another one may follow. */
  takeError(error: unknown): boolean;
  dispose(): Promise<void>;
}

export function createWorkerSession(sources: WorkerSources, events: WorkerEvents): WorkerSession {
  let worker: KernelWorker | undefined;
  let escaped: PromiseWithResolvers<never> | undefined;
  let isDisposed = false;

  return {
    get worker() {
      if (worker) return worker;
      throw new CodedError('RUNTIME_NOT_INITIALIZED', 'The runtime host is not initialized.');
    },

    async initialize(request) {
      if (worker || escaped) throw new RuntimeAlreadyInitializedError();
      escaped = Promise.withResolvers();
      const starting = startWorker(sources, events, request);
      try {
        worker = await Promise.race([starting, escaped.promise]);
      } catch (error) {
        // After an error that escaped, the worker may still come.
        starting.then(
          (late) => late.cleanup(),
          () => undefined,
        );
        throw error;
      } finally {
        escaped = undefined;
      }
      if (isDisposed) await worker.cleanup();
      const { capabilitiesManifest: capabilities } = worker;
      return { capabilities, observation: ['off', 'facts'] };
    },

    print(entry) {
      if (worker) worker.print(entry);
      else events.onLog(entry);
    },

    permitComputePublication() {
      worker?.permitComputePublication();
    },

    takeError(error) {
      escaped?.reject(error);
      return escaped !== undefined;
    },

    async dispose() {
      isDisposed = true;
      await worker?.cleanup();
    },
  };
}

async function startWorker(
  {
    runtime,
    openFileSystem,
    startCompute = computeInMemory,
    signalBuffer,
    onKernelStarted,
  }: WorkerSources,
  events: WorkerEvents,
  { config, memoryHandle = {}, observation = 'off' }: InitializeRequest,
): Promise<KernelWorker> {
  const { fileSystemPort } = memoryHandle;
  const filesystem = fileSystemPort
    ? await createWorkerFileSystemProxy({ port: wrapMessagePort(fileSystemPort) })
    : await openFileSystem?.();
  if (!filesystem) {
    throw new CodedError('FILE_SYSTEM_MISSING', 'The runtime host has no way to project files.');
  }
  return startKernelWorker({
    ...(signalBuffer && { signalBuffer }),
    ...memoryHandle,
    runtime,
    config,
    filesystem,
    startCompute: (worker) => startCompute(worker, memoryHandle),
    onKernelStarted,
    observation,
    events,
  });
}

function computeInMemory(
  worker: Parameters<StartCompute>[0],
  { computeBindingMode = 'off', computeMemoryConstrained }: RuntimeMemoryHandle,
): ComputeHost {
  const binding: ComputeBinding =
    computeBindingMode === 'off'
      ? { mode: 'off' }
      : { mode: 'memory', ...(computeMemoryConstrained === true && { memoryConstrained: true }) };
  return createComputeCapabilityHost({ binding, workspace: 'worker', ...worker });
}
