import { z } from 'zod';

export const manifoldOptionsSchema = z.strictObject({
  /** Where the library's WebAssembly lies; by default in its own package. */
  wasmUrl: z.string().optional(),
  /** Records which functions of the library models call. */
  libraryTracing: z.enum(['off', 'summary', 'per-call']).optional(),
});

export type ManifoldOptions = z.infer<typeof manifoldOptionsSchema>;
