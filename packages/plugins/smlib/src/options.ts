import { z } from 'zod';

export const smlibOptionsSchema = z.strictObject({
  /** Records which calls models make into the library, and how long they take. */
  libraryTracing: z.enum(['off', 'summary', 'per-call']).optional(),
});

export type SmlibOptions = z.infer<typeof smlibOptionsSchema>;
