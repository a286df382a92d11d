import { z } from 'zod';
import { defaultFinish, finishNames } from './board/finishes.ts';

export const kernelOptionsSchema = z.strictObject({
  /** "online": footprints and part models that the application doesn't bring are fetched. */
  parts: z.enum(['offline', 'online']).optional(),
});

const finish = z.enum(finishNames).default(defaultFinish);

export const schematicOptionsSchema = z.strictObject({
  theme: z.enum(['light', 'dark']).default('light'),
});

export const pcbOptionsSchema = z.strictObject({
  /** "fabrication": as the board will look; "engineering": each layer in a colour of its own. */
  palette: z.enum(['fabrication', 'engineering']).default('fabrication'),
  pinNumbers: z.boolean().default(false),
});

export const boardViewOptionsSchema = z.strictObject({ finish });

export const boardExportOptionsSchema = z.strictObject({
  finish,
  coordinateSystem: z.enum(['y-up', 'z-up']).default('y-up'),
  unit: z
    .strictObject({ length: z.enum(['meter', 'millimeter']).default('meter') })
    .default({ length: 'meter' }),
});

export type KernelOptions = z.output<typeof kernelOptionsSchema>;
export type SchematicOptions = z.output<typeof schematicOptionsSchema>;
export type PcbOptions = z.output<typeof pcbOptionsSchema>;
export type BoardViewOptions = z.output<typeof boardViewOptionsSchema>;
export type BoardExportOptions = z.output<typeof boardExportOptionsSchema>;
