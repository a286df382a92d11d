import { z } from 'zod';

/** Other programs take these in millimetres and with z upwards, as models are. */
export const solidExportOptionsSchema = z.strictObject({
  coordinateSystem: z.enum(['y-up', 'z-up']).default('z-up'),
});

export type SolidExportOptions = z.output<typeof solidExportOptionsSchema>;
