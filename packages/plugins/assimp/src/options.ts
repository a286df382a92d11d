import { meshExportOptionsSchema } from '@zorlen/runtime';
import { z } from 'zod';

/** The meshes of files are as fine as they are. */
export const modelExportOptionsSchema = meshExportOptionsSchema.omit({ tessellation: true });

export type ModelExportOptions = z.output<typeof modelExportOptionsSchema>;
