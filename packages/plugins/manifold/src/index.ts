import {
  defineKernel,
  definePlugin,
  meshExportOptionsSchema,
  meshViewOptionsSchema,
} from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import { manifoldOptionsSchema } from './options.ts';

const manifoldKernel = defineKernel({
  id: kernelId,
  extensions: ['manifold.ts', 'manifold.js'],
  version: `1+${libraryPackage.version}`,
  sourceIdentity: 'bundle',
  optionsSchema: manifoldOptionsSchema,
  views: {
    model: {
      title: 'Model',
      mimeType: 'model/gltf-binary',
      optionsSchema: meshViewOptionsSchema,
    },
  },
  exports: {
    glb: {
      title: 'GLB',
      mimeType: 'model/gltf-binary',
      extension: 'glb',
      optionsSchema: meshExportOptionsSchema,
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that combine closed meshes and cross-sections with Manifold. */
export const manifold = definePlugin({
  meta: { name: '@zorlen/manifold-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: manifoldKernel },
});
