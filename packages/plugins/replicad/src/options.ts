import { z } from 'zod';

export const replicadOptionsSchema = z.strictObject({
  /** The build of OpenCascade, or the addresses of one's own and of the module whose default export loads it. */
  wasm: z
    .union([
      z.enum(['auto', 'single', 'multi']),
      z.strictObject({ wasmUrl: z.string(), wasmBindingsUrl: z.string() }),
    ])
    .optional(),
  /** Shows stack frames inside the library in the library's own sources. */
  withSourceMapping: z.boolean().optional(),
});

export type ReplicadOptions = z.infer<typeof replicadOptionsSchema>;
