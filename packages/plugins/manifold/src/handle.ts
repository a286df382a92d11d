/*
 * Turns an evaluated model into a snapshot of plain data and back, so that another worker can go
 * on with it. On the way out the model's code becomes a portable string and a diagonal that is no
 * finite number becomes null. On the way in the snapshot is checked first, then the code is bound
 * to the bundler of the runtime that restores it and null becomes NaN again. Both directions let a
 * handle without a program through with its bytes alone.
 */
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import { bindKernelModuleCode, portableKernelModuleCode } from '@zorlen/runtime/kernel-services';
import { z } from 'zod';
import type { Measurements } from './measure.ts';
import type { ManifoldProgram } from './run.ts';

/** What an evaluation leaves for renders and exports: nothing of the library's own. */
export interface ManifoldHandle {
  /** The model as it was evaluated; no bytes when it has no geometry. */
  readonly glb: Uint8Array;
  /** Makes the model again at another detail. */
  readonly program?: ManifoldProgram & Measurements;
}

export function serializeHandle(
  { handle: { glb, program } }: { readonly handle: ManifoldHandle },
  { bundler }: KernelRuntime,
): NativeHandleSnapshot {
  if (!program) return { glb };
  const { code, detail, diagonal, ...others } = program;
  return {
    glb,
    program: {
      ...others,
      detail: { ...detail },
      code: portableKernelModuleCode(code, bundler),
      diagonal: Number.isFinite(diagonal) ? diagonal : null,
    },
  };
}

export function deserializeHandle(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  { bundler }: KernelRuntime,
): ManifoldHandle {
  const { glb, program } = snapshotSchema.parse(serialized);
  if (!program) return { glb };
  const code = bindKernelModuleCode(program.code, bundler);
  return { glb, program: { ...program, code, diagonal: program.diagonal ?? NaN } };
}

/**
 * The objects are strict, so a field that is added to the program must be added here too, or its
 * own snapshots are refused.
 */
const snapshotSchema = z.strictObject({
  glb: z.instanceof(Uint8Array),
  program: z
    .strictObject({
      code: z.string(),
      entryPath: z.string().exactOptional(),
      parameters: z.record(z.string(), z.json()),
      detail: z.strictObject({ linearTolerance: z.number(), angularTolerance: z.number() }),
      openRadii: z.array(z.number()).exactOptional(),
      diagonal: z.number().nullable(),
      triangles: z.number(),
      vertices: z.number(),
    })
    .optional(),
});
