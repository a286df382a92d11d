import {
  definePlugin,
  defineTranscoder,
  meshExportOptionsSchema,
  slicerOptionsSchema,
} from '@zorlen/runtime';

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
  async transcode(request, services) {
    const { transcodeToProgram } = await import('./transcode.ts');
    return transcodeToProgram(request, services);
  },
});

/** Turns models into print programs. */
export const slicer = definePlugin({
  meta: { name: '@zorlen/slicer-plugin' },
  presets: { default: ['transcoders.default'] },
  transcoders: { default: slicerTranscoder },
});
