import { randomUuid } from '@zorlen/core';
import type { CapabilitiesManifest } from '../contracts/capabilities.ts';
import type { ObservationMode } from '../contracts/document-protocol/calls.ts';
import type { RuntimeMemoryHandle } from '../contracts/memory-handle.ts';
import type { WorkerFileSystem } from '../contracts/worker-file-system.ts';
import { releaseKernelModuleScope } from '../kernel-services/module-registry.ts';
import { resolveRuntimeDefinition, type RuntimeDefinition } from '../plugins/runtime-definition.ts';
import { createDependencyDiscovery } from './dependencies.ts';
import { createDescribe, type Describe } from './describe.ts';
import type { DocumentWork } from './document-work.ts';
import { createDocuments, type Documents } from './documents.ts';
import { createEvaluations } from './evaluate.ts';
import { createExports, type ExportDocument } from './export.ts';
import { createKernelRegistry } from './kernel-registry.ts';
import { createOperationLane } from './lane.ts';
import { createNativeAborts } from './native-aborts.ts';
import { createNativeHandles } from './native-handles.ts';
import { createDocumentOffers } from './offers.ts';
import { createOwnedHandles } from './owned-handles.ts';
import { createParameterExtraction } from './parameters.ts';
import type { ComputeHost, Transcoding } from './parts.ts';
import { createPluginLoading } from './plugins.ts';
import { createRuntimeServices } from './services.ts';
import { createSnapshotSource, type SnapshotSource } from './snapshot-source.ts';
import { createSourceRevisions } from './source-revisions.ts';
import { createWorkerState, type WorkerEvents } from './state.ts';
import { createTracer } from './tracing.ts';
import { createTranscoding } from './transcode.ts';
import { createViews, type Views } from './views.ts';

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
  readonly compute: ComputeHost;
  readonly observation: ObservationMode;
  readonly events: WorkerEvents;
}

export async function startKernelWorker(options: KernelWorkerOptions): Promise<KernelWorker> {
  const { filesystem, compute, events, signalBuffer } = options;
  let { observation } = options;
  const state = createWorkerState();
  const tracer = createTracer({ isOn: options.devtoolsTelemetry === true });
  const registryScope = randomUuid();
  const lane = createOperationLane({
    tracer,
    isObserving: () => observation === 'facts',
    onAdmitted: compute.interruptPublication,
    onSettled: events.onOperationSettled,
    afterEach: () => owned.disposeUnreachableNativeHandles(),
    onIdle() {
      compute.notifyIdle();
      events.onTelemetry(tracer.takeSpans());
    },
  });
  const services = createRuntimeServices({
    state,
    lane,
    tracer,
    filesystem,
    compute,
    compiledWasmModules: options.compiledWasmModules ?? new Map(),
    registryScope,
    onLog: events.onLog,
    plugins: () => plugins,
  });
  const plugins = createPluginLoading(state, services);
  const registry = createKernelRegistry(services, () => {
    if (lane.running?.root) lane.running.root.startedKernel = true;
  });
  const owned = createOwnedHandles(state, { registry, services });

  const cleanup = async () => {
    await lane.close();
    state.retainedEvaluation = undefined;
    state.pendingBuildPublications.clear();
    await owned.disposeUnreachableNativeHandles();
    releaseKernelModuleScope(registryScope);
    await compute.dispose();
    await plugins.dispose();
    await registry.onCleanup();
    await filesystem.dispose();
  };
  try {
    const { kernels, ...others } = await resolveRuntimeDefinition(options.runtime, options.config);
    registry.load(kernels);
    await plugins.configureRuntimePlugins(others);
  } catch (error) {
    await cleanup();
    throw error;
  }

  const revisions = createSourceRevisions(state, filesystem);
  const work: DocumentWork = {
    state,
    lane,
    events,
    services,
    registry,
    plugins,
    offers: createDocumentOffers(registry, plugins),
    transcoding: createTranscoding({ lane, plugins, services }),
    revisions,
    dependencies: createDependencyDiscovery({ registry, plugins, services, revisions }),
    handles: createNativeHandles({ registry, services, handles: owned, revisions }),
    aborts: createNativeAborts(signalBuffer),
  };
  const views = createViews(work);
  const evaluations = createEvaluations(work, views);
  const documents = createDocuments(state, lane, evaluations);
  const parameters = createParameterExtraction(work);
  let end: Promise<void> | undefined;

  return {
    ...views,
    ...documents,
    capabilitiesManifest: work.offers.capabilitiesManifest,
    describe: createDescribe(work, parameters),
    exportDocument: createExports(work, evaluations),
    snapshotSource: createSnapshotSource(work, parameters),
    transcode: work.transcoding.transcode,
    setObservation(mode) {
      observation = mode;
    },
    permitComputePublication: compute.permitPublication,
    cleanup() {
      documents.closeAll();
      end ??= cleanup();
      return end;
    },
  };
}
