import { messageOf } from '@zorlen/core';
import type { KernelRuntime } from '@zorlen/runtime';
import { executeModel, runMain } from '@zorlen/runtime/kernel-services';
import { JscadBuildError } from './build-error.ts';
import { LIBRARY_SEGMENTS, type SegmentedModeling } from './default-segments.ts';
import { normalizeJscadParts, type JscadHandle, type JscadPart } from './parts.ts';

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
