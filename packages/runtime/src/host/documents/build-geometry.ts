/*
 * Takes a document whose sources are known to a finished evaluation. It completes the parameters,
 * derives a key from sources, parameters and options, and looks for an artifact with that key
 * before it lets the kernel build into a new slot. All of this must run inside a lane operation,
 * because the running operation holds the changed paths, the phase callback and the note on reuse.
 * When files change on the way, the result is `mixedSources`, and `retryWhileFilesChange` decides
 * whether to build again.
 */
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
  isParameterFile,
  nativeHandleKeyOf,
  sourceRevisionOf,
} from '../builds/build-identity.ts';
import { trackBuildPublication } from '../builds/build-publications.ts';
import type { EvaluationSlot } from '../builds/evaluation-slot.ts';
import { bindNativeHandleSlots, createEvaluationSlot } from '../builds/native-handles.ts';
import { createChain } from '../middleware-chain.ts';
import { resolveCreateOptions } from '../options/option-admission.ts';
import { executableParameters } from '../parameters/executable-parameters.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { mixedSources } from '../sources/mixed-sources.ts';
import { forgetModelReads, noteModelReads } from '../sources/model-reads.ts';
import { assertWanted, type Claim } from './currency.ts';
import type { DocumentWork } from './document-work.ts';
import type {
  DocumentInputs,
  DocumentRecord,
  EvaluationArtifact,
  PendingEvaluation,
} from './records.ts';

export interface GeometryRequest extends Claim {
  readonly inputs: DocumentInputs;
  /**
   * Shared with the caller and filled on the way: `findSourcesAndBuild` clears its sources at each
   * try, and they are set again once the bundle is known not to have failed.
   */
  readonly pending: PendingEvaluation;
}

type Describe = EvaluateMiddlewareRuntime['describe'];

interface FoundSources {
  readonly owner: OperationOwner;
  readonly runtime: KernelRuntime;
  readonly sources: readonly Dependency[];
}

/** Runs the kernel, unless it has built the same geometry already. */
export async function completeParametersAndBuild(
  work: DocumentWork,
  request: GeometryRequest,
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
  // Parameters are described at most once per build, and only if someone asks. Completion,
  // middleware and the kernel step share the one promise, including its rejection.
  const describe = () => (described ??= work.parameters.getParametersInLane(owner));
  const completed = await work.completion.completeParameters({
    entryPath,
    inputs: request.inputs,
    files: new Set(filesOf(sources.filter(isParameterFile)).map(({ path }) => path)),
    describe,
    followsEdits: document.watch,
  });
  // Completing parameters may take a while, and the request may have been overtaken meanwhile.
  assertWanted(request);
  // Stops before the kernel runs in vain. The retry loop looks at the same two fields of the
  // operation, so it sees why.
  if (hasStaleSources(work)) return mixedSources;
  const warnings = [
    ...completed.issues,
    ...(bundle?.success ? bundle.issues : []), // such as a package that isn't locked
  ];
  if (!completed.success) return { ...completed, issues: warnings };

  const inputs = { parameters: completed.data, evaluateOptions };
  const nativeHandleKey = nativeHandleKeyOf(sources, inputs.parameters, created.input.options);
  const built =
    reuseBuild(work, document, { nativeHandleKey, sources }) ??
    (await buildIntoNewSlot(work, request, {
      ...found,
      nativeHandleKey,
      buildInput: { entryPath, parameters: inputs.parameters, ...created.input },
      describe,
    }));
  // A reused artifact runs no kernel now, so what it printed has to come from the artifact.
  if (built.success) work.printing.printAgain(built.data.printed);
  // The warnings join the result but not the artifact's own `issues`. A later reuse therefore
  // brings back only what the build itself told.
  const issues = [...built.issues, ...warnings];
  return built.success
    ? createKernelSuccess({ ...built.data, inputs }, issues)
    : { ...built, issues };
}

/** What is built now may be made from other files than its sources name. */
function hasStaleSources({ lane }: DocumentWork): boolean {
  const { changedPaths, hasFoundSources } = lane.running!;
  return changedPaths.size > 0 || hasFoundSources;
}

/** The client learns of the files before the model runs, unless it knows them already. */
function tellSources({ lane }: DocumentWork, { document, pending }: GeometryRequest): void {
  // Without sources, as after a failed bundle, there is no revision to tell.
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
  // The current evaluation is tried before the committed one. Either may be missing or lack an
  // artifact, and then it simply doesn't match.
  const same = [current, committed]
    .map((evaluation) => evaluation?.artifact)
    .find((artifact) => artifact?.slot.nativeHandleKey === nativeHandleKey);
  if (!same) return undefined;
  const { slot, issues } = same;
  const textOf = (files: readonly Dependency[]) => computeDependencyHash(files, 'source');
  // What it told may name lines, which an edit has moved.
  if (issues.length > 0 && textOf(slot.sources) !== textOf(sources)) return undefined;
  slot.sources = sources;
  // Keeps a source that was noted earlier in the operation.
  lane.running!.root!.reuse ??= 'cache';
  return createKernelSuccess(same, issues);
}

interface NewBuild extends FoundSources {
  readonly nativeHandleKey: string;
  readonly buildInput: KernelEvaluateRequest;
  readonly describe: Describe;
}

/**
 * Builds under a fresh slot and records what the outcome means for later builds: a failure notes
 * the model's reads, a success forgets them.
 */
async function buildIntoNewSlot(
  work: DocumentWork,
  request: GeometryRequest,
  { owner, runtime, describe, ...build }: NewBuild,
): Promise<Built> {
  const { state } = work;
  const slot = createEvaluationSlot(owner, build);
  const compute = trackBuildPublication(state, runtime.compute, slot);
  const built = await evaluateIntoSlot(work, slot, { ...runtime, compute }, describe);
  // Comes before handles are bound or reads noted, so that a build no longer wanted throws without
  // touching either.
  assertWanted(request);
  bindNativeHandleSlots(slot, built);
  if (!built.success) {
    noteModelReads(state.sources, work.lane, build.buildInput.entryPath, built);
    return built;
  }
  // A stored result has no handle, but the kernel may still have that of the same build.
  const { retainedEvaluation: retained } = state;
  // Then the artifact points to the retained slot instead of the new one, and that slot takes over
  // the present sources.
  const isRetained = !slot.live && retained?.nativeHandleKey === build.nativeHandleKey;
  if (isRetained) retained.sources = build.sources;
  const { issues, writtenFiles = [], printed = [] } = built;
  forgetModelReads(state.sources, build.buildInput.entryPath, writtenFiles);
  const artifact = {
    slot: isRetained ? retained : slot,
    offers: built,
    issues,
    writtenFiles,
    printed,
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
  // Set by `buildIntoNewSlot`, which passes it when it creates the slot.
  const buildInput = slot.buildInput!;
  const evaluateByKernel = (input: KernelEvaluateRequest) =>
    withModelFaults(async () => {
      const parameters = await executableParameters(input.parameters, describe);
      const built = await work.handles.build(slot, { ...input, parameters }, runtime);
      // Files may change or turn up while the kernel runs. Checking inside the chain means that
      // middleware, too, gets `mixedSources` instead of the kernel's result.
      return hasStaleSources(work) ? mixedSources : built;
    });
  // The chain's dependencies hold the parameters as they were before middleware and the resolving
  // of units, next to the sources.
  const chain = createChain(
    work,
    work.plugins.middleware.filter(({ enabled }) => enabled),
    runtime,
    [...sources, { type: 'parameters', value: buildInput.parameters }],
  );
  return wrapWithMiddleware('wrapEvaluate', evaluateByKernel, { ...chain, describe })(buildInput);
}
