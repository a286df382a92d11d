import type { KernelResult } from '../../contracts/results.ts';
import { filesOf } from '../builds/build-identity.ts';
import { noProbes } from '../sources/bundler-filesystem.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { mixedSources } from '../sources/mixed-sources.ts';
import { completeParametersAndBuild, type GeometryRequest } from './build-geometry.ts';
import { assertWanted } from './currency.ts';
import { createOperationOwner, type DocumentWork } from './document-work.ts';
import type { DocumentRecord, EvaluationArtifact } from './records.ts';

export interface BuildRequest extends GeometryRequest {
  /** Files that nothing was heard of aren't read again. */
  readonly trustsWatch: boolean;
  /** The request's own files are written before anything is read. */
  readonly staged: Promise<void> | undefined;
}

/** Other operations want their turn, however often files change. */
const mostTries = 3;

/**
 * Files may be saved while the model is built of them. Then it is built again rather than of a mixture, and likewise
 * when it turns out to read more files than were known.
 */
export async function retryWhileFilesChange(
  work: DocumentWork,
  request: BuildRequest,
): Promise<KernelResult<EvaluationArtifact>> {
  const operation = work.lane.running!;
  const { changedPaths } = operation;
  for (let tries = 1; ; tries += 1) {
    const building = followReadFilesOnFailure(work, request);
    await building.catch(() => undefined); // what is thrown may come of the mixture as well
    if (changedPaths.size === 0 && !operation.hasFoundSources) return building;
    if (operation.hasFoundSources) tries -= 1; // it comes nearer to its end each time
    if (tries === mostTries) {
      followAnew(work, request.document, [...changedPaths]);
      return building;
    }
    changedPaths.clear();
    operation.hasFoundSources = false;
    operation.probes = noProbes();
  }
}

/** Has the document evaluated again soon, whatever is in the files then. */
function followAnew(
  { watch }: DocumentWork,
  document: DocumentRecord,
  paths: readonly string[],
): void {
  const unknown = paths.map((path) => [path, ''] as const);
  document.watchPaths = new Map([...document.watchPaths, ...unknown]);
  watch.changes.emit({ paths });
}

/** A model that fails may work once something that it read or missed changes. */
async function followReadFilesOnFailure(
  work: DocumentWork,
  request: BuildRequest,
): Promise<KernelResult<EvaluationArtifact>> {
  const { document, controller } = request;
  let isBuilt = false;
  try {
    const built = await findSourcesAndBuild(work, request);
    isBuilt = built.success;
    return built;
  } finally {
    if (!isBuilt && !controller.signal.aborted) {
      const read = work.lane.running!.readPaths;
      const kept = work.state.sources.fileContentCache.keys(); // kernels may have found it there
      await followPaths(work, document, [...document.watchPaths.keys(), ...read, ...kept]);
    }
  }
}

/** From now on, the document is made from these files as they are known. */
async function followPaths(
  { revisions, watch }: DocumentWork,
  document: DocumentRecord,
  paths: readonly string[],
): Promise<void> {
  document.watchPaths = await revisions.hashesOf([entryPathOf(document.file), ...paths]);
  if (document.watch) watch.reconcileWatchSet();
}

async function findSourcesAndBuild(
  work: DocumentWork,
  request: BuildRequest,
): Promise<KernelResult<EvaluationArtifact>> {
  const { services, revisions, dependencies } = work;
  const { document, staged, pending, trustsWatch } = request;
  const wanted = <Value>(value: Value): Value => {
    assertWanted(request);
    return value;
  };

  wanted(await staged);
  wanted(await revisions.revalidateRetainedFiles({ trustsWatch }));
  await followPaths(work, document, [...document.watchPaths.keys()]);
  pending.hasBegun = true;
  pending.sources = undefined;
  const owner = await createOperationOwner(work, document.file, 'document');
  const runtime = services.createRuntime();
  const sources = wanted(await dependencies.sourceDependencies(owner, runtime, 'wrapEvaluate'));
  await followPaths(
    work,
    document,
    filesOf(sources).map(({ path }) => path),
  );
  if (work.lane.running!.changedPaths.size > 0) return mixedSources;
  return completeParametersAndBuild(work, request, { owner, runtime, sources });
}
