import { meshExportOptionsSchema } from '@zorlen/runtime';
import { z } from 'zod';

/** Slicers take an STL as it is: in millimetres, and standing on the ground. */
export const stlExportOptionsSchema = z.strictObject({
  tessellation: meshExportOptionsSchema.shape.tessellation,
  coordinateSystem: z.enum(['y-up', 'z-up']).default('z-up'),
});

export type StlExportOptions = z.output<typeof stlExportOptionsSchema>;
