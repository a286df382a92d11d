import { z } from 'zod';
import { instant, record } from './values.ts';

/** One picture of a machine's camera. After `expiresAt` it isn't shown as current any more. */
export const machineStillSchema = record({
  bytes: z.instanceof(Uint8Array),
  mediaType: z.literal('image/jpeg'),
  capturedAt: instant,
  expiresAt: instant,
});
export type MachineStill = z.infer<typeof machineStillSchema>;
