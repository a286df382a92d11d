import type { PythonWorkerOptions } from '@zorlen/native-kernels';
import { z } from 'zod';

export const build123dOptionsSchema = z.object({
  /** Milliseconds for each request to the Python program; 0 for as long as it takes. */
  requestTimeout: z.int().min(0).optional(),
  maxArtifactBytes: z.int().positive().optional(),
  /** A Python of the caller's own, in place of the prepared one. */
  closure: z.custom<PythonWorkerOptions>((value) => typeof value === 'object').optional(),
});

export type Build123dOptions = z.output<typeof build123dOptionsSchema>;
