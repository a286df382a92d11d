import { untilAborted, type JsonObject } from '@zorlen/core';
import { readMechanismExport } from '@zorlen/kinematics';
import { describeOcctModel, errorContextOf, formatOcRuntimeError } from '@zorlen/opencascade';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import { checkAbort, loadModelModule, type ModelExports } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { ReplicadBuildError } from './build-error.ts';
import type { ReplicadContext } from './context.ts';
import type { ReplicadHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import type { MeasuredSolids } from './interfaces/face-queries.ts';
import { resolveEntryInterfaces } from './interfaces/resolve.ts';
import { offersFor } from './offers.ts';
import { reuseBuilds, type ModelBuild } from './reuse/reuse-builds.ts';
import { createBasicShapeConfig } from './shapes.ts';

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { epochs, openCascade, librarySources }: ReplicadContext,
) {
  return describeOcctModel({ kernelId, entryPath }, runtime, {
    oc: openCascade,
    scope: epochs,
    parameters: { id: 'urn:zorlen:replicad:parameters', name: 'ReplicadParameters' },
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
  const model = await loadModelModule({ kernelId, entryPath }, runtime);
  if (!model.success) throw new ReplicadBuildError(model.issues);
  const { exports, code } = model.data;
  const run = { ...errorContextOf(model.data), ...librarySources };
  const formatError = (thrown: unknown) => formatOcRuntimeError(thrown, openCascade, run);
  const { signal } = runtime;
  try {
    const result = await createGeometry(exports, { parameters, signal, formatError }, context);
    return { code, result };
  } catch (error) {
    throw new ReplicadBuildError([formatError(error)], { cause: error });
  }
}

type Main = (parameters: JsonObject) => unknown;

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
  const main = exports['default'] ?? exports['main'];
  if (typeof main !== 'function') {
    throw new TypeError(
      'The model exports no function. Write "export default" before the one that returns its shapes.',
    );
  }
  const running = Promise.try(main as Main, structuredClone(parameters));
  const returned = await untilAborted(running, signal);
  checkAbort(); // the library takes some errors for an answer, also that the model shall stop
  const { shapes, issues } = createBasicShapeConfig(returned, context.replicadLibrary);
  const reading = readMechanismExport({
    module: exports,
    parameters: structuredClone(parameters),
    kernelId,
    formatError,
  });
  const { issues: mechanismIssues, ...mechanism } = await untilAborted(reading, signal);
  const solids: MeasuredSolids = new Map();
  const handle = context.epochs.adopt({
    shapes: shapes.map((config) => resolveEntryInterfaces(config, context, solids)),
    ...mechanism,
  });
  return { handle, ...offersFor(handle), issues: [...issues, ...mechanismIssues] };
}
