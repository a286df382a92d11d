import { defineKernel, definePlugin, glbExport, gltfExport, modelView } from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import { smlibOptionsSchema } from './options.ts';

const content = ['includeEdges', 'includeTopology'] as const;

const smlibKernel = defineKernel({
  id: kernelId,
  extensions: ['smlib.js', 'smlib.ts'],
  version: `8+${libraryPackage.version}`, // raise it when models come out differently: stored builds go by it
  sourceIdentity: 'bundle',
  scripts: { library: libraryPackage.name },
  optionsSchema: smlibOptionsSchema,
  views: {
    model: modelView({ content }),
    drawing: { title: 'Drawing', mimeType: 'image/svg+xml', instances: true },
  },
  exports: {
    glb: glbExport({ content }),
    gltf: gltfExport({ content }),
    step: { title: 'STEP', mimeType: 'model/step', extension: 'step' },
    brep: { title: 'BREP', mimeType: 'application/octet-stream', extension: 'brep' },
    usda: { title: 'USD', mimeType: 'application/octet-stream', extension: 'usda' },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that make exact NURBS solids, sheets and curves with kestrelio. */
export const smlib = definePlugin({
  meta: { name: '@zorlen/smlib-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: smlibKernel },
});
