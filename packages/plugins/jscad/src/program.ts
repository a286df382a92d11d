import { messageOf } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import {
  createLastRuns,
  executeModel,
  runMain,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import { JscadBuildError } from './build-error.ts';
import { LIBRARY_SEGMENTS, type SegmentedModeling } from './default-segments.ts';
import {
  normalizeJscadParts,
  type JscadHandle,
  type JscadPart,
  type JscadProgram,
} from './parts.ts';
import { prepareReading } from './required-files.ts';

type RunServices = Pick<KernelRuntime, 'execute' | 'signal'>;

/** Modules that left the segments of some circle open when they were loaded to be described. */
export const describedWithCircles = new WeakSet<ModelExports>();

const runUnlessLast = createLastRuns<readonly JscadPart[]>();

/** The parts with as many segments to a circle, wherever the model leaves that open. */
export async function partsAt(
  { parts, program }: JscadHandle,
  segments: number,
  runtime: RunServices,
  context: SegmentedModeling,
): Promise<readonly JscadPart[]> {
  if (!program?.followsDetail || segments === LIBRARY_SEGMENTS) return parts;
  return runUnlessLast(program, `${segments}`, () =>
    runProgram(program, segments, runtime, context),
  );
}

async function runProgram(
  { code, parameters }: JscadProgram,
  segments: number,
  runtime: RunServices,
  { modeling, withSegments }: SegmentedModeling,
): Promise<readonly JscadPart[]> {
  await prepareReading();
  try {
    const { result } = await withSegments(segments, async () => {
      let run = await executeModel(code, runtime);
      // Its solids have the library's segments. A second run loads it anew.
      if (run.success && describedWithCircles.has(run.value)) {
        run = await executeModel(code, runtime);
      }
      if (!run.success) throw new JscadBuildError(run.issues);
      return runMain(run.value, parameters, runtime.signal);
    });
    return normalizeJscadParts(result ?? [], modeling);
  } catch (error) {
    if (error instanceof JscadBuildError) throw error;
    const issue = { code: 'RUNTIME', type: 'runtime', severity: 'error' } as const;
    throw new JscadBuildError([{ message: messageOf(error), ...issue }], { cause: error });
  }
}
