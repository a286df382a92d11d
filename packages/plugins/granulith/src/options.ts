import { z } from 'zod';

/** Slicers take an STL as it is: in millimetres, with Z up. */
export const stlExportOptionsSchema = z.strictObject({
  unit: z
    .strictObject({ length: z.enum(['meter', 'millimeter']).default('millimeter') })
    .default({ length: 'millimeter' }),
  scale: z.number().positive().default(1),
  /** Added after scaling, in millimetres. */
  offset: z.tuple([z.number(), z.number(), z.number()]).default([0, 0, 0]),
});

export type StlExportOptions = z.output<typeof stlExportOptionsSchema>;
