import { isEqual, type JsonObject } from '@zorlen/core';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { EvaluateMiddlewareRuntime } from '../../contracts/middleware.ts';
import {
  createKernelError,
  createKernelSuccess,
  type KernelResult,
} from '../../contracts/results.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { noteMiddleware } from '../../observation/observed-middleware.ts';
import type { DocumentInputs } from '../documents/records.ts';
import type { OperationLane } from '../lane/lane.ts';
import type { PluginLoading, RuntimeServices } from '../parts.ts';
import { completingMiddleware } from '../sources/dependencies.ts';
import { readRequestedParameters, type RequestedParameters } from './requested-parameters.ts';

type Describe = EvaluateMiddlewareRuntime['describe'];

export interface ModelToBuild {
  readonly entryPath: string;
  readonly inputs: DocumentInputs;
  /** The files that middleware reads for the parameters. */
  readonly files: ReadonlySet<string>;
  readonly describe: Describe;
  /** Whether it is built again when its files change, with values that were chosen before. */
  readonly followsEdits: boolean;
}

/** The parameters that models are built with: middleware lays what is saved in the project under the caller's. */
export interface ParameterCompletion {
  /** Runs in the lane. */
  completeParameters(model: ModelToBuild): Promise<KernelResult<JsonObject>>;
  /**
   * Whether the inputs were completed and would still be completed in the same way, although these files have
   * changed. Runs beside whatever is being built, and calls no kernel.
   */
  isUnaffected(inputs: DocumentInputs, changed: readonly string[]): Promise<boolean>;
}

interface Completed extends ModelToBuild {
  readonly result: KernelResult<JsonObject>;
}

export function createParameterCompletion({
  services,
  plugins,
  lane,
}: {
  readonly services: RuntimeServices;
  readonly plugins: Pick<PluginLoading, 'middleware'>;
  readonly lane: Pick<OperationLane, 'running'>;
}): ParameterCompletion {
  const completions = new WeakMap<DocumentInputs, Completed>();

  const complete = async (
    model: ModelToBuild,
    { signal, filesystem }: Pick<KernelRuntime, 'signal' | 'filesystem'>,
    middleware = completingMiddleware(plugins.middleware),
  ): Promise<KernelResult<JsonObject>> => {
    const { entryPath, describe } = model;
    const requested = await readRequest(model);
    if (!requested.success) return requested;
    let result = createKernelSuccess(requested.data.fields, requested.data.issues);
    for (const { id, middleware: implementation, options } of middleware) {
      const logger = services.getMiddlewareLogger(id, implementation.name);
      const completed = await implementation.completeParameters!(
        { entryPath, parameters: result.data },
        { signal, logger, filesystem, options, describe },
      );
      const issues = [...result.issues, ...completed.issues];
      if (!completed.success) return { ...completed, issues };
      result = { ...completed, issues };
    }
    return orIssues(async () =>
      createKernelSuccess(await requested.data.complete(result.data), result.issues),
    );
  };

  return {
    async completeParameters(model) {
      completions.delete(model.inputs); // while the files are being read, nobody knows what they give
      let described: ReturnType<Describe> | undefined;
      const describe = () => (described ??= model.describe());
      const notes = lane.running?.root?.notes;
      const middleware = completingMiddleware(plugins.middleware);
      const completed = await complete(
        { ...model, describe },
        services.createRuntime(),
        notes ? middleware.map((entry) => noteMiddleware(entry, notes)) : middleware,
      );
      // Otherwise it comes of mixed sources, and nothing is built with it.
      if (completed.success && lane.running!.changedPaths.size === 0) {
        const describeAgain = () => described ?? Promise.reject(new Error('It was not described.'));
        completions.set(model.inputs, { ...model, describe: describeAgain, result: completed });
      }
      return completed;
    },

    async isUnaffected(inputs, changed) {
      const known = completions.get(inputs);
      if (!known || !changed.every((path) => known.files.has(path))) return false;
      try {
        const { filesystem } = services; // what is read through it isn't taken for what is being built
        const { signal } = new AbortController();
        return isEqual(await complete(known, { signal, filesystem }), known.result);
      } catch {
        return false;
      }
    },
  };
}

async function readRequest({
  inputs: { parameters },
  describe,
  followsEdits,
}: ModelToBuild): Promise<KernelResult<RequestedParameters>> {
  const described = Object.keys(parameters).length > 0 ? await describe() : undefined;
  if (!described?.success) {
    // A model that can't be described can mostly not be built either, and that tells why.
    return createKernelSuccess({ fields: parameters, issues: [], complete: async (all) => all });
  }
  const { data: manifest } = described;
  return orIssues(async () =>
    createKernelSuccess(await readRequestedParameters(manifest, parameters, { followsEdits })),
  );
}

async function orIssues<Data>(
  work: () => Promise<KernelResult<Data>>,
): Promise<KernelResult<Data>> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof KernelBuildError) return createKernelError(error.issues);
    throw error;
  }
}
