import { messageOf, untilAborted, type JsonObject } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { executeModel, type ModelExports } from '@zorlen/runtime/kernel-services';
import { JscadBuildError } from './build-error.ts';
import { LIBRARY_SEGMENTS, type SegmentedModeling } from './default-segments.ts';
import { normalizeJscadParts, type JscadHandle, type JscadPart } from './parts.ts';

type Main = (parameters: JsonObject) => unknown;

/** Calls the model's function "main", or its default export. An abort ends it when it waits for what never comes. */
export async function runMain(
  exports: ModelExports,
  parameters: JsonObject,
  signal: AbortSignal,
): Promise<unknown> {
  const main = exports['main'] ?? exports['default'];
  if (typeof main !== 'function') {
    throw new TypeError(
      'The model exports no function. Export the one that returns its shapes by default, or as "main".',
    );
  }
  // A model that changes its parameters must find the same ones when it runs again.
  return untilAborted(Promise.try(main as Main, structuredClone(parameters)), signal);
}

/** The parts with as many segments to a circle, wherever the model leaves that open. */
export async function partsAt(
  { parts, program }: JscadHandle,
  segments: number,
  runtime: Pick<KernelRuntime, 'execute' | 'signal'>,
  { modeling, withSegments }: SegmentedModeling,
): Promise<readonly JscadPart[]> {
  if (!program || segments === LIBRARY_SEGMENTS) return parts;
  const run = await executeModel(program.code, runtime);
  if (!run.success) throw new JscadBuildError(run.issues);
  try {
    const returned = await withSegments(segments, () =>
      runMain(run.value, program.parameters, runtime.signal),
    );
    return normalizeJscadParts(returned ?? [], modeling);
  } catch (error) {
    const issue = { code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
    throw new JscadBuildError([{ message: messageOf(error), ...issue }], { cause: error });
  }
}
