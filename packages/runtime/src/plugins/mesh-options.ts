import { z } from 'zod';

/** Every kernel has values of its own for the presets. Tolerances and sizes are millimetres and degrees. */
const tessellation = z.union([
  z.enum(['low', 'medium', 'high']),
  z.strictObject({
    linearTolerance: z.number().positive().optional(),
    angularTolerance: z.number().positive().optional(),
    segments: z.int().min(3).optional(),
    minimumSize: z.number().positive().optional(),
    minimumAngle: z.number().positive().optional(),
  }),
]);

/** The options of a view that shows a mesh. */
export const meshViewOptionsSchema = z.strictObject({
  tessellation: tessellation.default('medium'),
});

/** The options of a mesh export. It is finer than a view: things are made from it. */
export const meshExportOptionsSchema = z.strictObject({
  tessellation: tessellation.default('high'),
  coordinateSystem: z.enum(['y-up', 'z-up']).default('y-up'),
  unit: z
    .strictObject({ length: z.enum(['meter', 'millimeter']).default('meter') })
    .default({ length: 'meter' }),
});

export type MeshViewOptions = z.output<typeof meshViewOptionsSchema>;
export type MeshExportOptions = z.output<typeof meshExportOptionsSchema>;
