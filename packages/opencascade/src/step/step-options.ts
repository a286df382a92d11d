import { z } from 'zod';

/** Other CAD programs have z upwards and work in millimetres, as models do. */
export const stepExportOptionsSchema = z.strictObject({
  coordinateSystem: z.enum(['y-up', 'z-up']).default('z-up'),
  unit: z
    .strictObject({ length: z.enum(['meter', 'millimeter']).default('millimeter') })
    .default({ length: 'millimeter' }),
});

export type StepExportOptions = z.output<typeof stepExportOptionsSchema>;
