import { untilAborted, type JsonObject } from '@zorlen/core';
import { readMechanismExport } from '@zorlen/kinematics';
import {
  createModelWarning,
  describeOcctModel,
  errorContextOf,
  formatOcRuntimeError,
} from '@zorlen/opencascade';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import {
  beginMain,
  checkAbort,
  loadModelModule,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { ReplicadBuildError } from './build-error.ts';
import type { ReplicadContext } from './context.ts';
import { explainForgottenAwait } from './forgotten-await.ts';
import type { ReplicadHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import type { MeasuredSolids } from './interfaces/face-queries.ts';
import { resolveEntryInterfaces } from './interfaces/resolve.ts';
import { forgetFonts, hasLoadedFonts } from './library/fonts.ts';
import { waitForImports } from './library/imports.ts';
import type { ReplicadLibrary } from './library/replicad-library.ts';
import { forgetWarnings, listWarnings } from './library/warnings.ts';
import { explainMissingPlane } from './missing-plane.ts';
import { offersFor } from './offers.ts';
import { reuseBuilds, type ModelBuild } from './reuse/reuse-builds.ts';
import { createBasicShapeConfig } from './shapes.ts';
import { explainMissingSizes, explainUncalledModel } from './uncalled-model.ts';
import { warnOfUnusedResults } from './unused-results.ts';

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { epochs, openCascade, librarySources }: ReplicadContext,
) {
  forgetFonts();
  return describeOcctModel({ kernelId, entryPath }, runtime, {
    oc: openCascade,
    scope: epochs,
    parameters: { id: 'urn:zorlen:replicad:parameters', name: 'ReplicadParameters' },
    isSpent: hasLoadedFonts,
    ...librarySources,
  });
}

export function evaluate(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: ReplicadContext,
): Promise<KernelEvaluateResult<ReplicadHandle>> {
  return context.epochs.run(async () => {
    const build = () => buildModel(request, runtime, context);
    if (runtime.compute.status === 'on') return reuseBuilds(request, runtime, context, build);
    return (await build()).result;
  });
}

async function buildModel(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: ReplicadContext,
): Promise<ModelBuild> {
  const { openCascade, librarySources } = context;
  forgetFonts();
  forgetWarnings();
  const model = await loadModelModule({ kernelId, entryPath }, runtime);
  if (!model.success) throw new ReplicadBuildError(model.issues);
  const { exports, code } = model.data;
  const run = { ...errorContextOf(model.data), ...librarySources };
  const formatError = (thrown: unknown) => {
    const issue = formatOcRuntimeError(thrown, openCascade, run);
    const { fileName = entryPath } = issue.location ?? {};
    const own = fileName === entryPath ? issue.message : explainMissingSizes(issue.message);
    const awaited = explainForgottenAwait(own, code);
    const called = explainUncalledModel(awaited, code, context.replicadLibrary);
    return { ...issue, message: explainMissingPlane(called) };
  };
  const { signal } = runtime;
  const unusedResults = warnOfUnusedResults(model.data);
  try {
    const result = await createGeometry(exports, { parameters, signal, formatError }, context);
    return { code, result: { ...result, issues: [...(result.issues ?? []), ...unusedResults] } };
  } catch (error) {
    // What the model was warned of before may be the cause: a flat disc has no upper edge to round.
    const issues = [formatError(error), ...createWarnings(formatError), ...unusedResults];
    throw new ReplicadBuildError(issues, { cause: error });
  } finally {
    await waitForImports();
  }
}

interface GeometryRequest {
  readonly parameters: JsonObject;
  /** Also ends a model that waits for what never comes. */
  readonly signal: AbortSignal;
  readonly formatError: (thrown: unknown) => KernelIssue;
}

async function createGeometry(
  exports: ModelExports,
  { parameters, signal, formatError }: GeometryRequest,
  context: ReplicadContext,
): Promise<KernelEvaluateResult<ReplicadHandle>> {
  const running = Promise.try(runModel, exports, beginMain(parameters), context.modelLibrary);
  const returned = await untilAborted(running, signal);
  checkAbort(); // the library takes some errors for an answer, also that the model shall stop
  const { shapes, givenNames, issues } = createBasicShapeConfig(returned, context.replicadLibrary);
  const reading = readMechanismExport({
    module: exports,
    parameters: structuredClone(parameters),
    kernelId,
    givenNames,
    formatError,
  });
  const { issues: mechanismIssues, ...mechanism } = await untilAborted(reading, signal);
  const solids: MeasuredSolids = new Map();
  const warnings = createWarnings(formatError);
  // Only geometric tests need these names, so the model is shown without one.
  const onMissing = (message: string) => void warnings.push(createModelWarning(kernelId, message));
  const handle = context.epochs.adopt({
    shapes: shapes.map((config) => resolveEntryInterfaces(config, context, solids, onMissing)),
    ...mechanism,
  });
  return { handle, ...offersFor(handle), issues: [...issues, ...warnings, ...mechanismIssues] };
}

function createWarnings(formatError: GeometryRequest['formatError']): KernelIssue[] {
  const warnings = new Map<string, KernelIssue>();
  for (const warning of listWarnings()) {
    const { message, location } = formatError(warning);
    // A loop may have hundreds at one place, and the first one tells enough.
    warnings.getOrInsert(JSON.stringify(location ?? message), {
      ...createModelWarning(kernelId, message),
      ...(location && { location }),
    });
  }
  return [...warnings.values()];
}

type ModelFunction = (...args: readonly object[]) => unknown;

/** As in the library's own workbench, a default export gets the parameters, and "main" gets the library before them. */
function runModel(
  { default: byDefault, main }: ModelExports,
  parameters: JsonObject,
  library: Readonly<ReplicadLibrary>,
): unknown {
  const run = byDefault ?? main;
  if (typeof run !== 'function') {
    throw new TypeError(
      'The model exports no function. Write "export default" before the one that returns its shapes.',
    );
  }
  return run === main
    ? (run as ModelFunction)(withLibrary(parameters, library), parameters)
    : (run as ModelFunction)(...(takesSizes(run, parameters) ? [] : [parameters]));
}

/** A function such as `bolt(length = 20)`, made for other models to call, is shown with its own sizes. */
function takesSizes(run: object, parameters: JsonObject): boolean {
  return Object.keys(parameters).length === 0 && /^[^(]*\([\w$]+=[-.\d'"`]/.test(String(run));
}

/**
 * Many models read their parameters from the first argument of "main". So it has these as its own members, and inherits
 * the library's.
 */
function withLibrary(parameters: JsonObject, library: Readonly<ReplicadLibrary>): object {
  const inherited = { ...library }; // members of a frozen object couldn't be set on those that inherit them
  return Object.assign(Object.create(inherited) as object, parameters);
}
