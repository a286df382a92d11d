/*
 * Declares a kernel that shows model files and offers them as GLB, and two transcoders that carry
 * on from there: one from GLB to the mesh and outline formats, one from SVG to DXF. The modules
 * that do the work are imported inside the callbacks, so loading the plugin costs little more than
 * its schemas. The default preset has the kernel alone; exports need the other one.
 */
import {
  defineKernel,
  definePlugin,
  defineTranscoder,
  meshExportOptionsSchema,
  type TranscoderEdge,
} from '@zorlen/runtime';
import { z } from 'zod';
import type { AssimpBackend } from './backend/contract.ts';
import { desktopAssimpBackend } from './backend/desktop.ts';
import { exportFormats, optionsSchemaOf, outlineFormats } from './export-formats.ts';
import { modelExtensions } from './formats.ts';
import { kernelId } from './identity.ts';
import { modelExportOptionsSchema } from './options.ts';

export { AssimpError, type AssimpBackend, type ConvertOptions } from './backend/contract.ts';
export { desktopAssimpBackend } from './backend/desktop.ts';

const assimpKernel = defineKernel({
  id: kernelId,
  extensions: modelExtensions,
  version: '6',
  views: {
    model: { title: 'Model', mimeType: 'model/gltf-binary', content: ['includeEdges'] },
  },
  exports: {
    glb: {
      title: 'GLB',
      mimeType: 'model/gltf-binary',
      extension: 'glb',
      optionsSchema: modelExportOptionsSchema,
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Writers place models by themselves, and count on what GLB files always have. */
const pinnedSourceOptions = meshExportOptionsSchema
  .pick({ coordinateSystem: true, unit: true })
  .parse({});

const targets = [...Object.keys(exportFormats), ...outlineFormats];
/**
 * Formats without settings, such as svg and dxf, get an empty strict schema, which refuses any
 * option. All edges share the same pinned options for the GLB they start from.
 */
const edges = targets.map((to): TranscoderEdge => ({
  from: 'glb',
  to,
  optionsSchema: optionsSchemaOf(to),
  pinnedSourceOptions,
}));

const assimpTranscoder = defineTranscoder({
  id: 'assimp',
  edges,
  optionsSchema: z.strictObject({
    /** What reads and writes the files. */
    backend: z.custom<AssimpBackend>().default(desktopAssimpBackend),
  }),
  // What is returned here reaches transcode as its services, so another backend can be set without
  // a change to the transcoder.
  initialize: ({ backend }) => ({ assimp: backend }),
  async transcode(request, services, context) {
    // Later calls get the module that is already loaded.
    const { transcodeModel } = await import('./transcode.ts');
    return transcodeModel(request, services, context);
  },
});

/** Drawings are SVG already, and some machines take only DXF. */
const drawingTranscoder = defineTranscoder({
  id: 'drawing',
  edges: [{ from: 'svg', to: 'dxf', optionsSchema: optionsSchemaOf('dxf') }],
  async transcode(request) {
    // Needs no backend, as the drawing is converted in place.
    const { transcodeDrawing } = await import('./drawings/transcode-drawing.ts');
    return transcodeDrawing(request);
  },
});

/** Shows mesh files of other programs, and exports models to them. */
export const assimp = definePlugin({
  meta: { name: '@zorlen/assimp-plugin' },
  presets: {
    default: ['kernels.default'],
    all: ['kernels.default', 'transcoders.export', 'transcoders.drawings'],
  },
  kernels: { default: assimpKernel },
  transcoders: { export: assimpTranscoder, drawings: drawingTranscoder },
});
