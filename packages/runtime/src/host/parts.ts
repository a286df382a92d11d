// The parts of the kernel worker as they see each other. Each is made by a factory of its own file, which is
// given the shared state (state.ts) and those of these interfaces that it calls; kernel-worker.ts joins them.

import type { ParameterManifest, ParameterResolution } from '@zorlen/types';
import type {
  ComputeCapabilityHost,
  ComputeCapabilityHostOptions,
} from '../compute/capability-host.ts';
import type { BundlerImplementation } from '../contracts/bundler.ts';
import type { CapabilitiesManifest } from '../contracts/capabilities.ts';
import type { Dependency } from '../contracts/dependencies.ts';
import type { ExportOffer, ViewOffer } from '../contracts/document-protocol/notifications.ts';
import type { KernelLogger, KernelRuntime, SpanTracer } from '../contracts/kernel-runtime.ts';
import type { EvaluationOffers, StartedKernel } from '../contracts/kernel.ts';
import type { ResolvedMiddleware } from '../contracts/middleware.ts';
import type { KernelRegistration } from '../contracts/registrations.ts';
import type { KernelFailure, KernelResult, TranscodeResult } from '../contracts/results.ts';
import type {
  ImplementationAsset,
  TranscoderEdge,
  TranscodeRequest,
  TranscoderImplementation,
} from '../contracts/transcoder.ts';
import type { WorkerFileSystem } from '../contracts/worker-file-system.ts';
import type { RuntimeCapabilities } from '../plugins/runtime-definition.ts';
import type { KernelBinding, OperationOwner } from './plugins/kernel-binding.ts';
import type { ReadScript } from './plugins/kernel-of-script.ts';

// What every part may use

/** What the worker offers to its parts, and to kernels by `createRuntime`. */
export interface RuntimeServices {
  readonly logger: KernelLogger;
  readonly tracer: SpanTracer;
  /** The project's files, not cached. */
  readonly filesystem: WorkerFileSystem;
  /** The project's files for bundlers: each is probed once in an operation and read once until it changes. */
  readonly bundlerFilesystem: WorkerFileSystem;
  /** Made once for each middleware, with the name that it had then. */
  getMiddlewareLogger(id: string, name: string): KernelLogger;
  /** What one kernel operation is given. Without a signal, that of the operation that runs now. */
  createRuntime(signal?: AbortSignal): KernelRuntime;
}

// Kernels

/** The kernels of the runtime. Each starts when a model needs it. */
export interface KernelRegistry {
  /** Takes the place of all earlier kernels. Refuses duplicate ids. */
  load(kernels: readonly KernelRegistration[]): void;
  readonly kernels: readonly KernelRegistration[];
  /**
   * Starts nothing: whatever fails is told by `startedKernel`. The model's text, and what it imports, is read only
   * where its name leaves the kernel open.
   */
  resolveKernelBinding(
    entryPath: string,
    readScript: ReadScript,
  ): Promise<KernelBinding | undefined>;
  /** The kernel that the model was bound to last. */
  boundKernel(entryPath: string): KernelRegistration | undefined;
  /**
   * The owner's kernel, which starts at its first use. Throws a `KernelBuildError` when the owner has none:
   * its issue says why.
   */
  startedKernel(owner: OperationOwner, runtime: KernelRuntime): Promise<StartedKernel>;
  /** The kernel that was called last, for samples of its heap. */
  readonly latestKernel: StartedKernel | undefined;
  /** Disposes of every kernel that was started. A failure is logged. */
  onCleanup(): Promise<void>;
}

/** What the owner's kernel offers after an evaluation. */
export interface DocumentOffers {
  /** Built when the plug-ins are loaded. */
  readonly capabilitiesManifest: CapabilitiesManifest;
  getDocumentViewOffers(owner: OperationOwner, offers?: EvaluationOffers): readonly ViewOffer[];
  getDocumentExportOffers(owner: OperationOwner, offers?: EvaluationOffers): readonly ExportOffer[];
  /** `target` is an export's id or a format. */
  resolveDocumentExportTarget(
    owner: OperationOwner,
    offers: EvaluationOffers | undefined,
    target: string,
  ): { readonly success: true; readonly format: string; readonly exportId: string } | KernelFailure;
  selectDocumentView(
    owner: OperationOwner,
    offers: EvaluationOffers | undefined,
    requested: { readonly view?: string | undefined; readonly instance?: string | undefined },
  ): { readonly success: true; readonly selection: ViewSelection } | KernelFailure;
}

export interface ViewSelection {
  readonly view: string;
  readonly mimeType: string;
  readonly instance?: string;
}

// Plug-ins

/** What a runtime has besides its kernels. */
export interface PluginLoading {
  /** Refuses duplicate ids and edges; then loads middleware and transcoders, and notes the bundlers. */
  configureRuntimePlugins(capabilities: Omit<RuntimeCapabilities, 'kernels'>): Promise<void>;
  /** The middleware in the order of the runtime definition. */
  readonly middleware: readonly ResolvedMiddleware[];
  /** The transcoders by id, in the order in which they were loaded. */
  readonly transcoders: ReadonlyMap<string, LoadedTranscoder>;
  /** The bundlers in the order in which they started, each once. */
  readonly startedBundlers: readonly StartedBundler[];
  /** Starts the bundler at its first use, and gives it all of `WorkerState.registeredModules`. */
  ensureBundlerForExtension(extension: string): Promise<StartedBundler>;
  /** Gives the first bundler that has started, or else starts one. */
  ensureAnyBundler(): Promise<StartedBundler>;
  initializeTranscoder(transcoder: LoadedTranscoder): Promise<unknown>;
  /** Disposes of what was started and forgets assets. Failures are logged. */
  dispose(): Promise<void>;
}

export interface StartedBundler {
  readonly id: string;
  readonly implementation: BundlerImplementation;
  readonly context: unknown;
}

export interface LoadedTranscoder {
  readonly id: string;
  readonly implementation: TranscoderImplementation;
  /** The conversions that no earlier transcoder offers. */
  readonly edges: readonly TranscoderEdge[];
  readonly options: unknown;
  readonly implementationAssets: readonly ImplementationAsset[];
}

/** Conversions between file formats. */
export interface Transcoding {
  transcode(
    request: TranscodeRequest & { readonly operationId?: string | undefined },
    signal?: AbortSignal,
  ): Promise<TranscodeResult>;
  /** Converts within an operation that already runs. */
  transcodeInLane(request: TranscodeRequest): Promise<TranscodeResult>;
}

// Parameters

/** The parameters of models, as their kernels declare them. */
export interface ParameterExtraction {
  /** Runs in the lane. */
  getParametersInLane(
    owner: OperationOwner,
    resolution?: ParameterResolution,
  ): Promise<KernelResult<ParameterManifest>>;
  /** What was described last, of whichever model. */
  readonly latestManifest: ParameterManifest | undefined;
  /** What middleware reads besides the model's own files, in ascending order. */
  discoverSnapshotMiddlewarePaths(owner: OperationOwner): Promise<readonly string[]>;
}

// Sources

/** What results are made from. */
export interface DependencyDiscovery {
  /**
   * The kernel and the files that the model is made from, and with a hook what middleware adds to them there.
   * Evaluations depend on parameters and options besides. Throws a `KernelBuildError` when no kernel handles
   * the file.
   */
  sourceDependencies(
    owner: OperationOwner,
    runtime: KernelRuntime,
    hook?: 'wrapDescribe' | 'wrapEvaluate',
  ): Promise<readonly Dependency[]>;
}

// Computed results

/** Finds results that were computed before, and stores new ones while the worker is idle. */
export type ComputeHost = Omit<ComputeCapabilityHost, 'drain'>;

export type StartCompute = (
  worker: Required<Omit<ComputeCapabilityHostOptions, 'binding' | 'workspace' | 'program'>>,
) => ComputeHost;
