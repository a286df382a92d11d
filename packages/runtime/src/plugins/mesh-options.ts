import { z } from 'zod';

const millimetres = z.number().positive().describe('In millimetres.').optional();
const degrees = z.number().positive().describe('In degrees.').optional();

/** Every kernel has values of its own for the presets. */
const tessellation = z
  .union([
    z.enum(['low', 'medium', 'high']),
    z.strictObject({
      linearTolerance: millimetres,
      angularTolerance: degrees,
      segments: z.int().min(3).optional(),
      minimumSize: millimetres,
      minimumAngle: degrees,
    }),
  ])
  .meta({ title: 'Fineness' });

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
