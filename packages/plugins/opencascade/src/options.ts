import { z } from 'zod';

export const opencascadeOptionsSchema = z.strictObject({
  /**
   * The build: "auto", the single-threaded "full", "multi", or the addresses of one's own and of the module whose
   * default export loads it.
   */
  wasm: z
    .union([z.string(), z.strictObject({ wasmUrl: z.string(), wasmBindingsUrl: z.string() })])
    .default('auto'),
  /** "summary" counts what models call of OpenCascade, "per-call" also records each call. */
  ocTracing: z.string().optional(),
});

export type OpencascadeOptions = z.input<typeof opencascadeOptionsSchema>;
