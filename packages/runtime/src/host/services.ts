/*
 * Puts together what the host and its kernels work with: logging, tracing, file access, bundling,
 * execution and compute. The loggers, the tracer and the file systems are made once and shared,
 * whereas createRuntime makes a runtime for one signal and one operation. It reads the operation
 * from the lane when called, so it should be called while the operation that it serves is running.
 * Kernels read files through the observed file system, and bundlers through one built on top of
 * it.
 */
import type { KernelLogger, KernelRuntime, WorkerLogEntry } from '../contracts/kernel-runtime.ts';
import type { RequiredFiles } from '../contracts/kernel.ts';
import type { RuntimeMemoryHandle } from '../contracts/memory-handle.ts';
import type { WorkerFileSystem } from '../contracts/worker-file-system.ts';
import { realmResources } from '../kernel-services/realm-resources.ts';
import { noteSpans } from '../observation/operation-notes.ts';
import { createComputeRuntime } from './compute-runtime.ts';
import type { OperationLane } from './lane/lane.ts';
import { createLogger } from './logging.ts';
import type { ComputeHost, PluginLoading, RuntimeServices } from './parts.ts';
import type { Printing } from './printing.ts';
import { type Bundling, createBundlerFacade, executeCode } from './sources/bundler-facade.ts';
import { createBundlerFilesystem } from './sources/bundler-filesystem.ts';
import { modelReadsOf, readModelFiles } from './sources/model-reads.ts';
import { createObservedFilesystem } from './sources/observed-filesystem.ts';
import type { WorkerState } from './state.ts';
import type { WorkerTracer } from './tracing.ts';

export interface ServiceParts {
  readonly state: Pick<WorkerState, 'sources' | 'registeredModules'>;
  readonly lane: OperationLane;
  readonly tracer: WorkerTracer;
  readonly filesystem: WorkerFileSystem;
  readonly compute: ComputeHost;
  readonly compiledWasmModules: NonNullable<RuntimeMemoryHandle['compiledWasmModules']>;
  /** Keeps this worker's modules apart from those of other workers in the process. */
  readonly registryScope: string;
  onLog(entry: WorkerLogEntry): void;
  readonly printing: Printing;
  /** What the kernel of this model reads for it. */
  requiredFilesOf(entryPath: string): RequiredFiles | undefined;
  /** The bundlers need these services themselves before they can serve. */
  plugins(): PluginLoading;
}

/**
 * Used when the lane runs nothing, so that whoever takes a signal needn't allow for its absence.
 * Its controller isn't kept, so it can't be aborted.
 */
const neverAborted = new AbortController().signal;

/** What the worker offers to its own parts, and through `createRuntime` to kernels. */
export function createRuntimeServices(parts: ServiceParts): RuntimeServices {
  const { state, lane, filesystem, compute, registryScope, requiredFilesOf } = parts;
  // The notes are looked up through a function because this tracer outlives the operations whose
  // notes it fills.
  const tracer = noteSpans(parts.tracer, () => lane.running?.root?.notes);
  const logger = createLogger(parts.onLog, 'kernel-worker');
  const middlewareLoggers = new Map<string, KernelLogger>();
  const observed = createObservedFilesystem(filesystem, state.sources, lane);
  // The many places where bundlers look for a module are of no interest, but what they find there is.
  const { readFile, bundleSources } = observed;
  // All but readFile and bundleSources come from the plain file system, so a bundler's exists and
  // stat go unobserved.
  const found = { ...filesystem, readFile, ...(bundleSources && { bundleSources }) };
  const bundlerFilesystem = createBundlerFilesystem(found, state.sources, lane);

  return {
    logger,
    tracer,
    filesystem,
    bundlerFilesystem,
    // The first name given for an id stays: a later call with another name gets the logger that is
    // there.
    getMiddlewareLogger(id, name) {
      const known = middlewareLoggers.get(id) ?? createLogger(parts.onLog, name);
      middlewareLoggers.set(id, known);
      return known;
    },
    // The default is worked out at each call, so it is the signal of the operation that runs at
    // that moment.
    createRuntime(signal = lane.running?.signal ?? neverAborted): KernelRuntime {
      // Asked for here and not while the services are being made, when there may be no plugins
      // yet.
      const plugins = parts.plugins();
      const bundling: Bundling = { state, lane, tracer, registryScope, requiredFilesOf, plugins };
      return {
        signal,
        operationId: lane.running?.number ?? lane.nextOperationNumber(),
        filesystem: observed,
        logger,
        fileContentCache: state.sources.fileContentCache,
        // Reading through the bundlers' file system lets contents that are already cached serve
        // the model's files too.
        readModelFiles: (entryPath) =>
          readModelFiles(bundlerFilesystem, modelReadsOf(state.sources, entryPath)),
        bundler: createBundlerFacade(bundling, signal),
        // Printing wraps the whole run because it goes by the result object: if a bundler returns
        // one that it gave before, the lines noted for it are printed again.
        execute: (code, options) =>
          parts.printing.execute(() => executeCode(bundling, { code, ...options }, signal)),
        tracer,
        compute: createComputeRuntime(compute, lane, signal),
        getCompiledWasmModule: (url) => findCompiledModule(parts.compiledWasmModules, url, logger),
        realm: realmResources,
        // Looked up at each call, so it follows what the model has printed by then; it is empty
        // when nothing runs.
        printed: () => lane.running?.printed.lines ?? [],
      };
    },
  };
}

function findCompiledModule(
  modules: ServiceParts['compiledWasmModules'],
  url: string,
  logger: KernelLogger,
): WebAssembly.Module | undefined {
  const module = modules.get(url);
  // A miss is worth a warning if the host supplied modules at all. With an empty map the answer is
  // a quiet undefined. The warning lists the supplied keys, since the URL must match one exactly.
  if (!module && modules.size > 0) {
    logger.warn(
      `No host-compiled WebAssembly module matches '${url}'; the kernel will compile its own.`,
      { data: { requested: url, supplied: [...modules.keys()] } },
    );
  }
  return module;
}
