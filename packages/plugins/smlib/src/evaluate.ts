/*
 * Runs a model module and turns what it exports into shapes, drawings, resources and a mechanism.
 * Both entry points work within runAlone and withProjectFiles, and load the module with the
 * runtime that the latter hands them. Describing reads only the default parameters, while
 * evaluating also calls the model's main function, sorts its output and then reads the mechanism.
 * Failures in evaluating leave as SmlibBuildError.
 */
import { untilAborted, type JsonObject } from '@zorlen/core';
import { validateGlbResources } from '@zorlen/gltf';
import { readMechanismExport, type GivenNames } from '@zorlen/kinematics';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelRuntime,
  KernelSourceRequest,
} from '@zorlen/runtime';
import {
  beginMain,
  checkAbort,
  createNothingReturnedIssue,
  declareDefaultParameters,
  describeModelModule,
  extractDefaultParameters,
  loadModelModule,
  retireModule,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import { SmlibBuildError } from './build-error.ts';
import type { SmlibKernelContext } from './context.ts';
import type { ModelResources, SmlibHandle } from './handle.ts';
import { kernelId } from './identity.ts';
import { formatSmlibError } from './issues.ts';
import { offersFor } from './offers.ts';
import { withProjectFiles, type FilesOfRun } from './project-files.ts';
import { runAlone, type Warnings } from './run-alone.ts';
import { sortShapes } from './sort-shapes.ts';

const parametersIdentity = { id: 'urn:zorlen:smlib:parameters', name: 'SmlibParameters' };

export function describe(
  { entryPath }: KernelSourceRequest,
  runtime: KernelRuntime,
  context: SmlibKernelContext,
) {
  // Code at the module's top level may already make shapes or write files, so the module is
  // retired in that case before its parameters are returned.
  return runAlone(context, (_warnings, made) =>
    withProjectFiles(entryPath, runtime, context, (files, running) =>
      describeModelModule(
        { kernelId, entryPath },
        running,
        (exports) => {
          // Its shapes are freed when this ends, and what it wrote is forgotten.
          if (made.holdsAny || files.written.length > 0) retireModule(exports);
          return declareDefaultParameters(extractDefaultParameters(exports), parametersIdentity);
        },
        formatSmlibError,
      ),
    ),
  );
}

export function evaluate(
  { entryPath, parameters }: KernelEvaluateRequest,
  runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<KernelEvaluateResult<SmlibHandle>> {
  const build = async (warnings: Warnings, files: FilesOfRun, running: KernelRuntime) => {
    const model = await loadModelModule({ kernelId, entryPath }, running);
    // Thrown ahead of the try block, so the loader's issues are passed on as they are and not
    // formatted a second time.
    if (!model.success) throw new SmlibBuildError(model.issues);
    const { exports, ...run } = model.data;
    const formatError = (thrown: unknown) => formatSmlibError(thrown, run);
    try {
      const output = await runMain(exports, parameters, runtime.signal, context);
      // One map goes to sortShapes and then to readMechanismExport, so their order matters.
      // Without output, the second gets it empty.
      const givenNames: GivenNames = new Map();
      // Only null and undefined count as nothing: they give empty lists and an issue, not a
      // failure. Other values, such as false, go to sortShapes.
      const nothing = output === undefined || output === null;
      const { defaultName } = exports;
      const shapes = nothing
        ? { shapes: [], drawings: [] }
        : sortShapes(context, output, {
            defaultName: typeof defaultName === 'string' ? defaultName : undefined,
            givenNames,
          });
      // The mechanism gets its own copy of the parameters, so changes to it don't reach the
      // request's object.
      const reading = readMechanismExport({
        module: exports,
        parameters: structuredClone(parameters),
        kernelId,
        givenNames,
        formatError,
      });
      // The issues are split off here so that the rest can be spread into the handle without them.
      const { issues, ...mechanism } = await untilAborted(reading, runtime.signal);
      return {
        handle: { ...shapes, ...readResources(exports), ...mechanism },
        ...offersFor(shapes, context.library),
        writtenFiles: files.written,
        issues: [
          ...(nothing ? [createNothingReturnedIssue(kernelId)] : []),
          ...warnings.toIssues(formatError),
          ...issues,
        ],
      };
    } catch (error) {
      // Errors from main, sorting, resources and the mechanism all end here as one formatted
      // issue, with the thrown value kept as the cause.
      throw new SmlibBuildError([formatError(error)], { cause: error });
    } finally {
      context.libraryTrace.emitSummary();
    }
  };
  // The last argument picks the shapes out of the result. describe passes none, as its shapes
  // needn't outlast the call.
  return runAlone(
    context,
    (warnings) =>
      withProjectFiles(entryPath, runtime, context, (files, running) =>
        build(warnings, files, running),
      ),
    ({ handle }) => handle.shapes,
  );
}

/** The pictures that the model's materials refer to. It exports them by the names that glTF has for them. */
function readResources({ images, textures, samplers }: ModelExports): ModelResources {
  // Exports that are missing or no arrays are dropped before validation: a model with only an
  // images list gives an object with that one key.
  const lists = Object.entries({ images, textures, samplers });
  const resources = Object.fromEntries(lists.filter(([, list]) => Array.isArray(list)));
  validateGlbResources(resources);
  return resources;
}

/** Calls the model's "main", and ends also when that waits for what never comes. */
function runMain(
  exports: ModelExports,
  parameters: JsonObject,
  signal: AbortSignal,
  { libraryTrace }: SmlibKernelContext,
): Promise<unknown> {
  // The default export is taken only if main is null or undefined. A main of another type isn't
  // passed over but leads to the error below.
  const main = exports['main'] ?? exports['default'];
  if (typeof main !== 'function') {
    throw new TypeError(
      'The model exports no function "main". Write "export function main(parameters)" and return the shapes from it.',
    );
  }
  return libraryTrace.inScope('main', async () => {
    // Promise.try lets main be synchronous or asynchronous: what it throws at once becomes a
    // rejection, like a later failure.
    const running = Promise.try(main as (values: JsonObject) => unknown, beginMain(parameters));
    const output = await untilAborted(running, signal);
    checkAbort(); // a model may have taken the error that should stop it for an answer
    return libraryTrace.unwrap(output);
  });
}
