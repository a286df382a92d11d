import { z } from 'zod';
import { bytes } from '../contracts/document-protocol/values.ts';
import { instant, record } from './values.ts';

/** One picture of a machine's camera. After `expiresAt` it isn't shown as current any more. */
export const machineStillSchema = record({
  bytes,
  mediaType: z.literal('image/jpeg'),
  capturedAt: instant,
  expiresAt: instant,
});
export type MachineStill = z.infer<typeof machineStillSchema>;
