/*
 * Gathers the worker's parts that document operations share, and gives those operations helpers
 * for the steps they have in common. One helper takes a request's files to disk and announces the
 * paths, another pairs a model file with a kernel, and the last reads a script as text. The
 * pairing hands the reader to the registry as a callback, so the registry decides which paths are
 * read.
 */
import { codeOf, isNotFoundError } from '@zorlen/core';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import type { NativeAborts } from '../builds/native-aborts.ts';
import type { NativeHandles } from '../builds/native-handles.ts';
import type { WorkerEvents } from '../channel/worker-events.ts';
import type { OperationLane } from '../lane/lane.ts';
import type { ParameterCompletion } from '../parameters/parameter-completion.ts';
import type {
  DependencyDiscovery,
  DocumentOffers,
  KernelRegistry,
  ParameterExtraction,
  PluginLoading,
  RuntimeServices,
  Transcoding,
} from '../parts.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { canonicalGeometryFile, entryPathOf } from '../sources/geometry-file.ts';
import type { Printing } from '../printing.ts';
import type { SourceRevisions } from '../sources/source-revisions.ts';
import type { SourceWatch } from '../sources/source-watch.ts';
import { writeFilesAndInvalidate } from '../sources/staged-writes.ts';
import type { WorkerState } from '../state.ts';
import type { ProjectionKeeper } from './projections.ts';
import type { DocumentRecord } from './records.ts';

/** What describing, evaluating, rendering and exporting work with. */
export interface DocumentWork {
  readonly state: WorkerState;
  readonly lane: OperationLane;
  readonly events: WorkerEvents;
  readonly services: RuntimeServices;
  readonly printing: Printing;
  readonly registry: KernelRegistry;
  readonly plugins: PluginLoading;
  readonly offers: DocumentOffers;
  readonly transcoding: Transcoding;
  readonly parameters: ParameterExtraction;
  readonly completion: ParameterCompletion;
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
    // The document that brought the files goes along as `by`. It is undefined when there is none,
    // as for a description, so listeners must handle both.
    onWritten: (paths) => watch.changes.emit({ paths, written: { by } }),
  });
}

export async function createOperationOwner(
  { registry, services }: Pick<DocumentWork, 'registry' | 'services'>,
  geometryFile: GeometryFile,
  kind: OperationOwner['kind'],
): Promise<OperationOwner> {
  // The owner keeps the same canonical file that the entry path is taken from, so the two can't
  // disagree.
  const file = canonicalGeometryFile(geometryFile);
  const entryPath = entryPathOf(file);
  const read = (path: string) => readScript(services, path);
  // The binding may be missing when no kernel is found, so callers have to check it, as
  // `describeModel` does.
  return { kind, file, binding: await registry.resolveKernelBinding(entryPath, read) };
}

export async function readScript(
  { bundlerFilesystem }: Pick<RuntimeServices, 'bundlerFilesystem'>,
  path: string,
): Promise<string | undefined> {
  try {
    // Decodes as UTF-8. Malformed bytes become replacement characters instead of an error.
    return new TextDecoder().decode(await bundlerFilesystem.readFile(path));
  } catch (error) {
    // The kernel tells what is missing.
    if (isNotFoundError(error) || codeOf(error) === 'EISDIR') return undefined;
    // Other failures, such as a denied permission, must reach the caller: undefined would pass
    // them off as a missing script.
    throw error;
  }
}
