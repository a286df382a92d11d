import { isEqual } from '@zorlen/core';
import type { Dependency } from '../../contracts/dependencies.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelEvaluateRequest } from '../../contracts/kernel.ts';
import type { EvaluateMiddlewareRuntime, GeometryResult } from '../../contracts/middleware.ts';
import { createKernelSuccess, type KernelResult } from '../../contracts/results.ts';
import { wrapWithMiddleware } from '../../middleware/chain.ts';
import {
  computeDependencyHash,
  filesOf,
  nativeHandleKeyOf,
  parameterFilesOf,
  sourceRevisionOf,
} from '../builds/build-identity.ts';
import { trackBuildPublication } from '../builds/build-publications.ts';
import { bindNativeHandleSlots, createEvaluationSlot } from '../builds/native-handles.ts';
import { createChain } from '../middleware-chain.ts';
import { resolveCreateOptions } from '../options/option-admission.ts';
import { executableParameters } from '../parameters/executable-parameters.ts';
import { withModelFaults } from '../runtime-issues.ts';
import { noProbes } from '../sources/bundler-filesystem.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { mixedSources } from '../sources/mixed-sources.ts';
import type {
  DocumentInputs,
  DocumentRecord,
  EvaluationArtifact,
  EvaluationSlot,
  OperationOwner,
  PendingEvaluation,
} from '../state.ts';
import { assertWanted, type Claim } from './currency.ts';
import { createOperationOwner, type DocumentWork } from './document-work.ts';

export interface BuildRequest extends Claim {
  readonly inputs: DocumentInputs;
  /** Files that nothing was heard of aren't read again. */
  readonly trustsWatch: boolean;
  /** The request's own files are written before anything is read. */
  readonly staged: Promise<void> | undefined;
  readonly pending: PendingEvaluation;
}

type Describe = EvaluateMiddlewareRuntime['describe'];

/** Other operations want their turn, however often files change. */
const mostTries = 3;

/** Files may be saved while the model is built of them. Then it is built again rather than of a mixture. */
export async function buildFromOneState(
  work: DocumentWork,
  request: BuildRequest,
): Promise<KernelResult<EvaluationArtifact>> {
  const operation = work.lane.running!;
  const { changedPaths } = operation;
  for (let tries = 1; ; tries += 1) {
    const building = buildAndFollow(work, request);
    await building.catch(() => undefined); // what is thrown may come of the mixture as well
    if (changedPaths.size === 0) return building;
    if (tries === mostTries) {
      followAnew(work, request.document, [...changedPaths]);
      return building;
    }
    changedPaths.clear();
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
async function buildAndFollow(
  work: DocumentWork,
  request: BuildRequest,
): Promise<KernelResult<EvaluationArtifact>> {
  const { document, controller } = request;
  let isBuilt = false;
  try {
    const built = await buildModel(work, request);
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

async function buildModel(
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
  const owner = createOperationOwner(work, document.file, 'document');
  const runtime = services.createRuntime();
  const sources = wanted(await dependencies.sourceDependencies(owner, runtime, 'wrapEvaluate'));
  await followPaths(
    work,
    document,
    filesOf(sources).map(({ path }) => path),
  );
  if (work.lane.running!.changedPaths.size > 0) return mixedSources;
  return buildFromSources(work, request, { owner, runtime, sources });
}

interface FoundSources {
  readonly owner: OperationOwner;
  readonly runtime: KernelRuntime;
  readonly sources: readonly Dependency[];
}

/** Runs the kernel, unless it has built the same geometry already. */
async function buildFromSources(
  work: DocumentWork,
  request: BuildRequest,
  found: FoundSources,
): Promise<KernelResult<EvaluationArtifact>> {
  const { document, pending } = request;
  const { owner, sources } = found;
  const entryPath = entryPathOf(document.file);
  const bundle = work.state.sources.bundles.get(entryPath)?.result;
  // A bundle may also fail because a package couldn't be fetched.
  if (bundle?.success !== false) pending.sources = sources;
  tellSources(work, request);

  const { evaluateOptions } = request.inputs;
  const created = resolveCreateOptions(evaluateOptions, undefined, owner);
  if (!created.success) return created;
  let described: ReturnType<Describe> | undefined;
  const describe = () => (described ??= work.parameters.getParametersInLane(owner));
  const completed = await work.completion.completeParameters({
    entryPath,
    inputs: request.inputs,
    files: parameterFilesOf(sources),
    describe,
  });
  assertWanted(request);
  if (work.lane.running!.changedPaths.size > 0) return mixedSources;
  const warnings = [
    ...completed.issues,
    ...(bundle?.success ? bundle.issues : []), // such as a package that isn't locked
  ];
  if (!completed.success) return { ...completed, issues: warnings };

  const inputs = { parameters: completed.data, evaluateOptions };
  const nativeHandleKey = nativeHandleKeyOf(sources, inputs.parameters, created.input.options);
  const built =
    reuseBuild(work, document, { nativeHandleKey, sources }) ??
    (await buildAnew(work, request, {
      ...found,
      nativeHandleKey,
      buildInput: { entryPath, parameters: inputs.parameters, ...created.input },
      describe,
    }));
  const issues = [...built.issues, ...warnings];
  return built.success
    ? createKernelSuccess({ ...built.data, inputs }, issues)
    : { ...built, issues };
}

/** The client learns of the files before the model runs, unless it knows them already. */
function tellSources({ lane }: DocumentWork, { document, pending }: BuildRequest): void {
  if (!pending.sources) return;
  const revision = sourceRevisionOf(entryPathOf(document.file), pending.sources);
  if (isEqual(revision, document.current?.result.sourceRevision)) return;
  lane.running!.root!.onPhase?.('computingGeometry', revision);
}

type Built = KernelResult<Omit<EvaluationArtifact, 'inputs'>>;

/** The model may have been built already, before an edit of a comment or a look at other values. */
function reuseBuild(
  { lane }: Pick<DocumentWork, 'lane'>,
  { current, committed }: DocumentRecord,
  { nativeHandleKey, sources }: Pick<EvaluationSlot, 'nativeHandleKey' | 'sources'>,
): Built | undefined {
  const same = [current, committed]
    .map((evaluation) => evaluation?.artifact)
    .find((artifact) => artifact?.slot.nativeHandleKey === nativeHandleKey);
  if (!same) return undefined;
  const { slot, issues } = same;
  const textOf = (files: readonly Dependency[]) => computeDependencyHash(files, 'source');
  // What it told may name lines, which an edit has moved.
  if (issues.length > 0 && textOf(slot.sources) !== textOf(sources)) return undefined;
  slot.sources = sources;
  lane.running!.root!.reuse ??= 'cache';
  return createKernelSuccess(same, issues);
}

interface NewBuild extends FoundSources {
  readonly nativeHandleKey: string;
  readonly buildInput: KernelEvaluateRequest;
  readonly describe: Describe;
}

async function buildAnew(
  work: DocumentWork,
  request: BuildRequest,
  { owner, runtime, describe, ...build }: NewBuild,
): Promise<Built> {
  const { state } = work;
  const slot = createEvaluationSlot(owner, build);
  const compute = trackBuildPublication(state, runtime.compute, slot);
  const built = await evaluateIntoSlot(work, slot, { ...runtime, compute }, describe);
  assertWanted(request);
  bindNativeHandleSlots(slot, built);
  if (!built.success) return built;
  // A stored result has no handle, but the kernel may still have that of the same build.
  const { retainedEvaluation: retained } = state;
  const isRetained = !slot.live && retained?.nativeHandleKey === build.nativeHandleKey;
  if (isRetained) retained.sources = build.sources;
  const { issues } = built;
  const artifact = {
    slot: isRetained ? retained : slot,
    offers: built,
    issues,
    variant: undefined,
    projections: new Map(),
  };
  return createKernelSuccess(artifact, issues);
}

/** Runs the kernel with middleware around it. Units of parameters are resolved last: middleware may add some. */
function evaluateIntoSlot(
  work: DocumentWork,
  slot: EvaluationSlot,
  runtime: KernelRuntime,
  describe: Describe,
): Promise<GeometryResult> {
  const { sources } = slot;
  const buildInput = slot.buildInput!;
  const evaluateByKernel = (input: KernelEvaluateRequest) =>
    withModelFaults(async () => {
      const parameters = await executableParameters(input.parameters, describe);
      const built = await work.handles.build(slot, { ...input, parameters }, runtime);
      return work.lane.running!.changedPaths.size > 0 ? mixedSources : built;
    });
  const chain = createChain(
    work,
    work.plugins.middleware.filter(({ enabled }) => enabled),
    runtime,
    [...sources, { type: 'parameters', value: buildInput.parameters }],
  );
  return wrapWithMiddleware('wrapEvaluate', evaluateByKernel, { ...chain, describe })(buildInput);
}
