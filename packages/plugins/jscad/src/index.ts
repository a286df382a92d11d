import {
  defineKernel,
  definePlugin,
  meshExportOptionsSchema,
  meshViewOptionsSchema,
} from '@zorlen/runtime';
import { kernelId, modelingPackage } from './identity.ts';

const jscadKernel = defineKernel({
  id: kernelId,
  extensions: ['jscad.js', 'jscad.ts', 'js'],
  version: `1+${modelingPackage.version}`,
  sourceIdentity: 'bundle',
  views: {
    model: {
      title: 'Model',
      mimeType: 'model/gltf-binary',
      optionsSchema: meshViewOptionsSchema,
      content: ['includeEdges'],
    },
  },
  exports: {
    glb: {
      title: 'GLB',
      mimeType: 'model/gltf-binary',
      extension: 'glb',
      optionsSchema: meshExportOptionsSchema,
      content: ['includeEdges'],
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from JSCAD scripts, which combine solids, outlines and paths. */
export const jscad = definePlugin({
  meta: { name: '@zorlen/jscad-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: jscadKernel },
});
