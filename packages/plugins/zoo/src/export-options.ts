import { meshExportOptionsSchema } from '@zorlen/runtime';
import { z } from 'zod';

// How finely a model is meshed is the engine's own decision.

export const gltfExportOptionsSchema = meshExportOptionsSchema.omit({ tessellation: true });

/** Other programs take these in millimetres and with z upwards, as models are. */
export const solidExportOptionsSchema = z.strictObject({
  coordinateSystem: z.enum(['y-up', 'z-up']).default('z-up'),
});

export type GltfExportOptions = z.output<typeof gltfExportOptionsSchema>;
export type SolidExportOptions = z.output<typeof solidExportOptionsSchema>;
