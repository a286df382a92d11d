import { messageOf } from '@zorlen/core';
import type { Dependency } from '../../contracts/dependencies.ts';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { MiddlewareChain } from '../../middleware/chain.ts';
import { noteMiddleware } from '../../observation/observed-middleware.ts';
import { computeDependencyHash } from '../builds/build-identity.ts';
import type { NativeAborts } from '../builds/native-aborts.ts';
import type { NativeHandles } from '../builds/native-handles.ts';
import type {
  DependencyDiscovery,
  DocumentOffers,
  KernelRegistry,
  ParameterExtraction,
  PluginLoading,
  ResolvedMiddleware,
  RuntimeServices,
  Transcoding,
} from '../parts.ts';
import { canonicalGeometryFile, entryPathOf } from '../sources/geometry-file.ts';
import type { SourceRevisions } from '../sources/source-revisions.ts';
import type { SourceWatch } from '../sources/source-watch.ts';
import { writeFilesAndInvalidate } from '../sources/staged-writes.ts';
import type {
  DocumentRecord,
  OperationLane,
  OperationOwner,
  OperationRoot,
  WorkerEvents,
  WorkerState,
} from '../state.ts';
import type { ProjectionKeeper } from './projections.ts';

/** What describing, evaluating, rendering and exporting work with. */
export interface DocumentWork {
  readonly state: WorkerState;
  readonly lane: OperationLane;
  readonly events: WorkerEvents;
  readonly services: RuntimeServices;
  readonly registry: KernelRegistry;
  readonly plugins: PluginLoading;
  readonly offers: DocumentOffers;
  readonly transcoding: Transcoding;
  readonly parameters: ParameterExtraction;
  readonly revisions: SourceRevisions;
  readonly watch: SourceWatch;
  readonly dependencies: DependencyDiscovery;
  readonly handles: NativeHandles;
  readonly projections: ProjectionKeeper;
  readonly aborts: NativeAborts;
}

/** Takes the files that a request brought along, which may be one of a document. */
export async function writeStage(
  { state, services, watch }: Pick<DocumentWork, 'state' | 'services' | 'watch'>,
  stage: Readonly<Record<string, Uint8Array>>,
  by?: DocumentRecord,
): Promise<void> {
  const { filesystem } = services;
  await writeFilesAndInvalidate(stage, {
    filesystem,
    sources: state.sources,
    onWritten: (paths) => watch.changes.emit({ paths, written: { by } }),
  });
}

export function createOperationOwner(
  { registry }: Pick<DocumentWork, 'registry'>,
  geometryFile: GeometryFile,
  kind: OperationOwner['kind'],
): OperationOwner {
  const file = canonicalGeometryFile(geometryFile);
  return { kind, file, binding: registry.resolveKernelBinding(entryPathOf(file)) };
}

/** Middleware for one operation, whose result is made from the dependencies. */
export function createChain(
  {
    services,
    lane,
  }: Pick<DocumentWork, 'services'> & { readonly lane: Pick<OperationLane, 'running'> },
  middleware: readonly ResolvedMiddleware[],
  runtime: KernelRuntime,
  dependencies: readonly Dependency[],
): MiddlewareChain {
  const { getMiddlewareLogger } = services;
  const notes = lane.running?.root?.notes;
  return {
    middleware: notes ? middleware.map((entry) => noteMiddleware(entry, notes)) : middleware,
    runtime,
    dependencies,
    dependencyHash: computeDependencyHash(dependencies),
    getMiddlewareLogger,
  };
}

/**
 * Lets an abort reach the operation by any of its names, and the end of whatever it belongs to. The answer
 * takes it out again.
 */
export function enterOperation(
  { documentOperations }: Pick<WorkerState, 'documentOperations'>,
  controller: AbortController,
  {
    names,
    owners,
  }: {
    readonly names: readonly string[];
    readonly owners: readonly { readonly operations: Set<AbortController> }[];
  },
): () => void {
  for (const name of names) documentOperations.set(name, controller);
  for (const { operations } of owners) operations.add(controller);
  return () => {
    for (const name of names) {
      if (documentOperations.get(name) === controller) documentOperations.delete(name);
    }
    for (const { operations } of owners) operations.delete(controller);
  };
}

export interface AnnouncedOperation {
  readonly root: OperationRoot;
  readonly controller: AbortController;
  run(): Promise<unknown>;
  onError(error: unknown): void;
  onFinally(): void;
}

/** Runs an operation whose end the client hears of by notifications alone. */
export function runAnnounced(
  { lane, services }: Pick<DocumentWork, 'lane' | 'services'>,
  { root, controller, run, onError, onFinally }: AnnouncedOperation,
): void {
  const report = (error: unknown) => {
    try {
      onError(error);
    } catch (failure) {
      const data = { error: messageOf(failure) };
      services.logger.warn('Failed to report a document operation error', { data });
    }
  };
  const running = lane.enqueueOperation(
    async () => {
      try {
        return await run();
      } catch (error) {
        report(error);
        throw error; // the lane tells how the operation ended
      } finally {
        onFinally();
      }
    },
    controller.signal,
    root,
  );
  running.catch(() => undefined); // reported, or refused since the worker closes with its documents
}
