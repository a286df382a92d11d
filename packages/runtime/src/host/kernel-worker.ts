/*
 * Puts a kernel host together and takes it down again in a fixed order. First comes a core that
 * needs no plug-ins, then kernels and plug-ins are loaded into it, and then the parts that work on
 * documents are built on top. The parts of the core need each other in circles, which callbacks
 * resolve by reading constants that are declared further down. Work meets in the lane, and its
 * turns between busy and idle also steer compute publication, heap sampling and the sending of
 * spans.
 */
import { messageOf, randomUuid } from '@zorlen/core';
import type { CapabilitiesManifest } from '../contracts/capabilities.ts';
import type { ObservationMode } from '../contracts/document-protocol/calls.ts';
import type { WorkerLogEntry } from '../contracts/kernel-runtime.ts';
import type { RuntimeMemoryHandle } from '../contracts/memory-handle.ts';
import type { WorkerFileSystem } from '../contracts/worker-file-system.ts';
import { releaseKernelModuleScope } from '../kernel-services/module-registry.ts';
import { observeHeap } from '../observation/observe-heap.ts';
import { ResidentSampler } from '../observation/resident-sampler.ts';
import { resolveRuntimeDefinition, type RuntimeDefinition } from '../plugins/runtime-definition.ts';
import { settleBuildPublication } from './builds/build-publications.ts';
import { createNativeAborts } from './builds/native-aborts.ts';
import { createNativeHandles } from './builds/native-handles.ts';
import { createOwnedHandles } from './builds/owned-handles.ts';
import type { WorkerEvents } from './channel/worker-events.ts';
import { traceSettledScope } from './compute-runtime.ts';
import { createDescribe, type Describe } from './documents/describe.ts';
import type { DocumentWork } from './documents/document-work.ts';
import { createDocuments, type Documents } from './documents/documents.ts';
import { createEvaluations } from './documents/evaluate.ts';
import { createExports, type ExportDocument } from './documents/export.ts';
import { followFiles } from './documents/follow-files.ts';
import { createProjectionKeeper } from './documents/projections.ts';
import { createSnapshotSource, type SnapshotSource } from './documents/snapshot-source.ts';
import { createViews, type Views } from './documents/views.ts';
import { createOperationLane } from './lane/lane.ts';
import { createDocumentOffers } from './options/offers.ts';
import { createParameterCompletion } from './parameters/parameter-completion.ts';
import { createParameterExtraction } from './parameters/parameters.ts';
import type { StartCompute, Transcoding } from './parts.ts';
import { createKernelRegistry } from './plugins/kernel-registry.ts';
import { createPluginLoading } from './plugins/plugins.ts';
import { createPrinting } from './printing.ts';
import { createRuntimeServices } from './services.ts';
import { createDependencyDiscovery } from './sources/dependencies.ts';
import { createSourceRevisions } from './sources/source-revisions.ts';
import { createSourceWatch } from './sources/source-watch.ts';
import { createWorkerState } from './state.ts';
import { createTracer } from './tracing.ts';
import { createTranscoding } from './transcode.ts';

/** The core of a kernel host: it knows the open documents and runs the kernels for them. */
export interface KernelWorker
  extends
    Omit<Documents, 'closeAll'>,
    Omit<Views, 'scheduleDocumentView'>,
    Pick<Transcoding, 'transcode'> {
  readonly capabilitiesManifest: CapabilitiesManifest;
  readonly describe: Describe;
  readonly exportDocument: ExportDocument;
  readonly snapshotSource: SnapshotSource;
  /** Takes what a model prints. */
  print(entry: WorkerLogEntry): void;
  /**
   * Counts for operations that are admitted afterwards. One that already waits keeps the mode it
   * was admitted with.
   */
  setObservation(mode: ObservationMode): void;
  permitComputePublication(): void;
  /** Ends all work and lets go of everything. Every call answers the same. */
  cleanup(): Promise<void>;
}

export interface KernelWorkerOptions extends Pick<
  RuntimeMemoryHandle,
  'compiledWasmModules' | 'signalBuffer' | 'devtoolsTelemetry'
> {
  readonly runtime: RuntimeDefinition;
  /** Checked by the runtime's own schema. */
  readonly config: unknown;
  /** Belongs to the worker from now on. */
  readonly filesystem: WorkerFileSystem;
  readonly startCompute: StartCompute;
  readonly onKernelStarted?: (() => void) | undefined;
  readonly observation: ObservationMode;
  readonly events: WorkerEvents;
}

/** Libraries call themselves more than ten deep, and a failure has to name the model's own line that called them. */
const MAX_STACK_FRAMES = 50;

export async function startKernelWorker(options: KernelWorkerOptions): Promise<KernelWorker> {
  // Set before anything is loaded, so that failures of plug-ins while they start have the longer
  // stack too.
  Error.stackTraceLimit = MAX_STACK_FRAMES;
  let { observation } = options;
  // Passed as a function, because `setObservation` changes the variable later. A plain value would
  // freeze the mode that the host started with.
  const core = createCore(options, () => observation === 'facts');
  try {
    const { kernels, ...others } = await resolveRuntimeDefinition(options.runtime, options.config);
    core.registry.load(kernels);
    await core.plugins.configureRuntimePlugins(others);

    const work = createDocumentWork(core, options);
    // Made before the evaluations, which get the views to have their results rendered.
    const views = createViews(work);
    const evaluations = createEvaluations(work, views);
    followFiles(work, evaluations);
    const documents = createDocuments(work.state, work.lane, evaluations);
    let end: Promise<void> | undefined;
    return {
      ...views,
      ...documents,
      capabilitiesManifest: work.offers.capabilitiesManifest,
      describe: createDescribe(work),
      exportDocument: createExports(work, evaluations),
      snapshotSource: createSnapshotSource(work),
      transcode: work.transcoding.transcode,
      print: core.printing.print,
      setObservation(mode) {
        observation = mode;
      },
      permitComputePublication: core.compute.permitPublication,
      cleanup() {
        // Documents are closed while the lane still takes operations. The core's cleanup closes it
        // at once, and from then on `enqueueOperation` throws.
        documents.closeAll();
        // The first call starts the cleanup and keeps its promise. A second call gets that same
        // promise, so nothing is disposed of twice.
        end ??= core.cleanup();
        return end;
      },
    };
  } catch (error) {
    // The caller gets no worker that it could clean up, so whatever the core has started by now is
    // ended here before the failure is passed on.
    await core.cleanup();
    throw error;
  }
}

/** What is there before any plug-in is, and lets go of everything at the end. */
function createCore(options: KernelWorkerOptions, isObserving: () => boolean) {
  const { filesystem, events } = options;
  const state = createWorkerState();
  const projections = createProjectionKeeper();
  const compute = options.startCompute({
    // `lane`, `services` and `tracer` are declared further down. Compute may call these functions
    // only after `createCore` has got past those lines; calling one while it starts would throw a
    // ReferenceError.
    isIdle: () => lane.isIdle,
    onDiagnostic: (message) => services.logger.warn(message),
    onPublicationSettled({ actionDigest, operationId, status, reason, duration }) {
      const ending = { actionDigest, status, duration, ...(reason !== undefined && { reason }) };
      tracer.startSpan('kernel.compute.publication', { operationId }).end(ending);
      // A duplicate counts as stored, although its status says otherwise. Projections and pending
      // builds both get this one answer.
      const isStored = status === 'stored' || reason === 'duplicate';
      projections.settleProjectionRelease(actionDigest, isStored);
      settleBuildPublication(state, actionDigest, isStored);
      // Settling may have left native handles that nothing needs any more, and without this they
      // would stay until the next operation ends. A tidy isn't counted as admitted, so the lane
      // can still be idle on the next line and the spans go out.
      void lane.tidy();
      sendSpansWhenIdle();
    },
    onScopeSettled(scope) {
      traceSettledScope(tracer, scope);
      sendSpansWhenIdle();
    },
  });
  // Results are stored while nothing else runs, so no operation may follow that would send their spans.
  const sendSpansWhenIdle = () => {
    // While operations run or wait the spans stay with the tracer. `onIdle` calls this again after
    // the last one, so they aren't lost.
    if (lane.isIdle) events.onTelemetry(tracer.takeSpans());
  };
  const tracer = createTracer({ isOn: options.devtoolsTelemetry === true });
  const sampler = new ResidentSampler();
  // Random for each core, so that the release at the end names the modules of this one.
  const registryScope = randomUuid();
  const lane = createOperationLane({
    tracer,
    isObserving,
    onAdmitted() {
      // Publication gives way as soon as an operation is admitted, even if that one still has to
      // wait. `notifyIdle` below is the counterpart.
      compute.interruptPublication();
      if (isObserving()) sampler.start();
    },
    // There are facts only for operations that were admitted while observing. For the others
    // `undefined` is passed on and the heap isn't looked at.
    onSettled: (settlement, facts) =>
      events.onOperationSettled(
        settlement,
        facts && observeHeap(facts, registry.latestKernel, sampler),
      ),
    // Wrapped in a function because `ownedHandles` is made later, out of the registry and the
    // services.
    afterEach: () => ownedHandles.disposeUnreachableNativeHandles(),
    onIdle() {
      compute.notifyIdle();
      sampler.idle();
      sendSpansWhenIdle();
    },
  });
  const printing = createPrinting(lane, events.onLog);
  const services = createRuntimeServices({
    state,
    lane,
    tracer,
    filesystem,
    compute,
    compiledWasmModules: options.compiledWasmModules ?? new Map(),
    registryScope,
    onLog: events.onLog,
    printing,
    // The plug-ins are made from these services, so the services can only get them through a
    // function that is called later.
    plugins: () => plugins,
    requiredFilesOf: (path) => registry.boundKernel(path)?.requiredFiles,
  });
  const plugins = createPluginLoading(state, services);
  const registry = createKernelRegistry(services, {
    onStart() {
      // The lane reads this mark when the operation settles and reports it as a cold start. A
      // kernel that starts outside a rooted operation marks nothing.
      if (lane.running?.root) lane.running.root.startedKernel = true;
    },
    onStarted: options.onKernelStarted,
  });
  const ownedHandles = createOwnedHandles(state, { registry, services });
  const watch = createSourceWatch(state.sources, services);
  // A failure is logged and not thrown, so that the steps of the cleanup that follow still run.
  const endCompute = async () => {
    try {
      await compute.dispose();
    } catch (error) {
      services.logger.warn('Compute disposal failed', { data: { error: messageOf(error) } });
    }
  };

  return {
    state,
    lane,
    services,
    printing,
    plugins,
    registry,
    ownedHandles,
    projections,
    compute,
    watch,
    async cleanup(): Promise<void> {
      // Ended before the lane closes, as an operation that a file change asked for afterwards
      // would be refused.
      watch.end();
      // Waits for the operations that were already admitted, so the steps below don't take
      // anything away from one that still runs.
      await lane.close();
      sampler.stop();
      await endCompute(); // builds are stored by their handles, which have to be there
      state.pendingBuildPublications.clear();
      // With compute ended, no build waits for publication any more. Dropping the pending ones and
      // the retained evaluation lets go of their handles, so that the tidy below can dispose of
      // them. A tidy still runs on a closed lane, since it doesn't go through `enqueueOperation`.
      state.retainedEvaluation = undefined;
      await lane.tidy();
      releaseKernelModuleScope(registryScope);
      await plugins.dispose();
      await registry.onCleanup();
      // Comes last, after the plug-ins and the registry have ended, so that the files are there
      // for them until then.
      await filesystem.dispose();
    },
  };
}

/** Takes a core whose plug-ins are loaded. */
function createDocumentWork(
  { ownedHandles: handles, ...core }: ReturnType<typeof createCore>,
  { events, filesystem, signalBuffer }: KernelWorkerOptions,
): DocumentWork {
  // `ownedHandles` was taken out of `core` above, so the spread below doesn't hand it on.
  // Documents reach it through `handles`, which joins it with the revisions.
  const { state, plugins, registry } = core;
  // Dependency discovery, native handles and the documents share this one instance, so they all go
  // by the same revisions.
  const revisions = createSourceRevisions(state, filesystem);
  const dependencies = createDependencyDiscovery({ ...core, revisions });
  return {
    ...core,
    events,
    offers: createDocumentOffers(registry, plugins),
    transcoding: createTranscoding(core),
    parameters: createParameterExtraction({ ...core, dependencies }),
    completion: createParameterCompletion(core),
    revisions,
    dependencies,
    handles: createNativeHandles({ ...core, handles, revisions }),
    aborts: createNativeAborts(signalBuffer),
  };
}
