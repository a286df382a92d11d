import { createSerialQueue, messageOf, untilAborted, type JsonObject } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import {
  beginMain,
  executeModel,
  type KernelLibraryTracer,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import { ManifoldBuildError } from './build-error.ts';
import type { ManifoldLibrary } from './library.ts';
import type { MeasuredGlb } from './measure.ts';
import { UNKNOWN_RADIUS } from './open-circles.ts';
import { createGlbFromManifoldOutput } from './scene-glb.ts';
import { withProjectFiles } from './project-files.ts';
import type { SceneModule } from './scene-module.ts';
import type { CircleDetail } from './tessellation.ts';

export interface ManifoldContext {
  readonly library: ManifoldLibrary;
  readonly libraryTrace: KernelLibraryTracer<SceneModule>;
  /** How large each model was when it was last built, by its entry file. */
  readonly diagonals: Map<string, number>;
}

/** What makes a model again at another detail. */
export interface ManifoldProgram {
  readonly code: string;
  /** Present when it imports files of its project. */
  readonly entryPath?: string;
  readonly parameters: JsonObject;
  /** What it was evaluated with. */
  readonly detail: CircleDetail;
  /** The radii of the circles that follow the detail; absent when only another run can tell what does. */
  readonly openRadii?: readonly number[];
}

const inTurn = createSerialQueue();

/**
 * Runs model code with the library as it was at first, and frees what it made. The library has one detail, one scene
 * and one list of objects for the whole process, so models take turns.
 */
export function runAlone<Result>(
  library: ManifoldLibrary,
  run: () => Promise<Result>,
): Promise<Result> {
  return inTurn(async () => {
    cleanupManifoldRuntime(library);
    try {
      return await run();
    } finally {
      cleanupManifoldRuntime(library);
    }
  });
}

function cleanupManifoldRuntime(library: ManifoldLibrary): void {
  library.collector.cleanup();
  library.objects.deleteAll();
  library.sceneBuilder.cleanup();
  library.nodes.cleanup();
  library.detail.resetToCircularDefaults();
  library.openRadii.clear();
  library.debugView.isOn = false;
}

export type RunServices = Pick<KernelRuntime, 'execute' | 'readModelFiles' | 'signal'>;

/** Runs the program again at another detail. */
export function meshProgram(
  { code, entryPath, parameters }: ManifoldProgram,
  detail: CircleDetail,
  runtime: RunServices,
  context: ManifoldContext,
): Promise<MeasuredGlb> {
  const mesh = async (services: RunServices) => {
    try {
      setDetail(context.library, detail);
      const run = await executeModel(code, services);
      if (!run.success) throw new ManifoldBuildError(run.issues);
      const output = await runMain(run.value, parameters, runtime.signal, context);
      return await createGlbFromManifoldOutput(output, context.library);
    } catch (error) {
      if (error instanceof ManifoldBuildError) throw error;
      const issue = { code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
      throw new ManifoldBuildError([{ message: messageOf(error), ...issue }], { cause: error });
    }
  };
  return runAlone(context.library, () =>
    entryPath === undefined
      ? mesh(runtime)
      : withProjectFiles(entryPath, runtime, context.library, mesh),
  );
}

/** The library takes the detail of a circle when it makes one, so it has to know before the model runs. */
export function setDetail({ detail }: ManifoldLibrary, requested: CircleDetail): void {
  detail.setMinCircularEdgeLength(requested.linearTolerance);
  detail.setMinCircularAngle(requested.angularTolerance);
  detail.setCircularSegments(requested.segments ?? 0);
}

/** What the model has left to the detail so far, as its program keeps it. */
export function openRadiiOf({ openRadii }: ManifoldLibrary): Pick<ManifoldProgram, 'openRadii'> {
  return openRadii.has(UNKNOWN_RADIUS) ? {} : { openRadii: [...openRadii] };
}

/**
 * Gives what the model's default export, or its function "main", is or returns. A function with two parameters gets
 * the scene module first. An abort ends it when it waits for what never comes.
 */
export function runMain(
  exports: ModelExports,
  parameters: JsonObject,
  signal: AbortSignal,
  { libraryTrace }: ManifoldContext,
): Promise<unknown> {
  return libraryTrace.inScope('main', async () => {
    const entry = exports['default'] ?? exports['main'];
    if (typeof entry !== 'function') return libraryTrace.unwrap(entry);
    const values = beginMain(parameters);
    const args = entry.length >= 2 ? [libraryTrace.tracedLibrary, values] : [values];
    const output: unknown = await untilAborted(
      Promise.try(() => Reflect.apply(entry, undefined, args)),
      signal,
    );
    return libraryTrace.unwrap(output);
  });
}
