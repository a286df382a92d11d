import { readMechanismExport } from '@zorlen/kinematics';
import { formatOcRuntimeError } from '@zorlen/opencascade';
import type {
  ExecuteResult,
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import {
  checkAbort,
  declareDefaultParameters,
  describeModelModule,
  executeModel,
  extractDefaultParameters,
  loadModelModule,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { JsonObject } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { ReplicadBuildError } from './build-error.ts';
import type { ReplicadContext } from './context.ts';
import type { ReplicadHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import { resolveEntryInterfaces } from './interfaces/resolve.ts';
import { offersFor } from './offers.ts';
import { reuseBuilds, type ModelBuild } from './reuse/reuse-builds.ts';
import { createBasicShapeConfig } from './shapes.ts';

/** Modules whose own shapes were freed after they had been described. To build, they have to run again. */
const emptiedModules = new WeakSet<ModelExports>();

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  { epochs }: ReplicadContext,
) {
  return epochs.inModuleEpoch(() =>
    describeModelModule({ kernelId, entryPath }, runtime, (exports) => {
      if (epochs.hasObjects) emptiedModules.add(exports);
      return declareDefaultParameters(extractDefaultParameters(exports), {
        id: 'urn:zorlen:replicad:parameters',
        name: 'ReplicadParameters',
      });
    }),
  );
}

export function evaluate(
  request: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: ReplicadContext,
): Promise<KernelEvaluateResult<ReplicadHandle>> {
  return context.epochs.inModuleEpoch(async () => {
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
  const model = await loadModelModule({ kernelId, entryPath }, runtime, (code) =>
    executeToBuild(code, runtime),
  );
  if (!model.success) throw new ReplicadBuildError(model.issues);
  const { exports, code, sourceMap: bundleSourceMap, entryUrl } = model.data;
  const run = { bundleSourceMap, entryUrl, ...librarySources };
  const formatError = (thrown: unknown) => formatOcRuntimeError(thrown, openCascade, run);
  try {
    return { code, result: await createGeometry(exports, parameters, context, formatError) };
  } catch (error) {
    throw new ReplicadBuildError([formatError(error)], { cause: error });
  }
}

async function executeToBuild(code: string, runtime: KernelRuntime): Promise<ExecuteResult> {
  const run = await executeModel(code, runtime);
  const isEmptied = run.success && emptiedModules.has(run.value);
  return isEmptied ? executeModel(code, runtime) : run; // which gives no module twice
}

async function createGeometry(
  exports: ModelExports,
  parameters: JsonObject,
  context: ReplicadContext,
  formatError: (thrown: unknown) => KernelIssue,
): Promise<KernelEvaluateResult<ReplicadHandle>> {
  const main = exports['default'] ?? exports['main'];
  if (typeof main !== 'function') {
    throw new TypeError('The model exports no function "main" that returns its shapes.');
  }
  const returned: unknown = await main(structuredClone(parameters));
  checkAbort(); // the library takes some errors for an answer, also that the model shall stop
  const { shapes, issues } = createBasicShapeConfig(returned, context.replicadLibrary);
  const { issues: mechanismIssues, ...mechanism } = await readMechanismExport({
    module: exports,
    parameters,
    kernelId,
    formatError,
  });
  const handle = context.epochs.adopt({
    shapes: shapes.map((config) => resolveEntryInterfaces(config, context)),
    ...mechanism,
  });
  return { handle, ...offersFor(handle), issues: [...issues, ...mechanismIssues] };
}
