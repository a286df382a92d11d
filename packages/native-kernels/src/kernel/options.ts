import { z } from 'zod';
import type { DotnetWorkerOptions } from '../dotnet/adopter.ts';
import type { PythonWorkerOptions } from '../python/worker-options.ts';

function kernelOptionsSchema<WorkerOptions>() {
  return z.object({
    /** Milliseconds for each request to the worker; 0 for as long as it takes. */
    requestTimeout: z.int().min(0).optional(),
    maxArtifactBytes: z.int().positive().optional(),
    /** A runtime of the caller's own, in place of the prepared one. */
    closure: z.custom<WorkerOptions>((value) => typeof value === 'object').optional(),
  });
}

export const pythonKernelOptionsSchema = kernelOptionsSchema<PythonWorkerOptions>();
export type PythonKernelOptions = z.output<typeof pythonKernelOptionsSchema>;

export const dotnetKernelOptionsSchema = kernelOptionsSchema<DotnetWorkerOptions>();
export type DotnetKernelOptions = z.output<typeof dotnetKernelOptionsSchema>;
