import type { BambuStudioSlicer } from '@zorlen/bambu-studio-plugin/remote';
import {
  definePlugin,
  defineTranscoder,
  meshExportOptionsSchema,
  slicerOptionsSchema,
} from '@zorlen/runtime';
import { z } from 'zod';

/** The slicer places the model itself, and counts on what GLB files always have. */
const pinnedSourceOptions = meshExportOptionsSchema
  .pick({ coordinateSystem: true, unit: true })
  .parse({});

const slicerTranscoder = defineTranscoder({
  id: 'slicer',
  edges: ['gcode.3mf', 'gcode'].map((to) => ({
    from: 'glb',
    to,
    optionsSchema: slicerOptionsSchema,
    pinnedSourceOptions,
  })),
  optionsSchema: z.strictObject({
    /** Without it, only the built-in slicer works. */
    sliceWithBambuStudio: z.custom<BambuStudioSlicer>().optional(),
  }),
  initialize: ({ sliceWithBambuStudio }) => ({ sliceWithBambuStudio }),
  async transcode(request, services, context) {
    const { transcodeToProgram } = await import('./transcode.ts');
    return transcodeToProgram(request, services, context);
  },
});

/** Turns models into print programs. */
export const slicer = definePlugin({
  meta: { name: '@zorlen/slicer-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: slicerTranscoder },
});
