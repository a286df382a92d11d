import {
  defineKernel,
  definePlugin,
  meshExportOptionsSchema,
  meshViewOptionsSchema,
} from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import { stlExportOptionsSchema } from './options.ts';

const granulithKernel = defineKernel({
  id: kernelId,
  extensions: ['granulith.ts', 'granulith.js'],
  version: `1+${libraryPackage.version}`,
  sourceIdentity: 'bundle',
  views: {
    model: {
      title: 'Model',
      mimeType: 'model/gltf-binary',
      optionsSchema: meshViewOptionsSchema,
      content: ['includeTopology'],
    },
  },
  exports: {
    glb: {
      title: 'GLB',
      mimeType: 'model/gltf-binary',
      extension: 'glb',
      optionsSchema: meshExportOptionsSchema,
      content: ['includeTopology'],
    },
    gltf: {
      title: 'glTF',
      mimeType: 'model/gltf+json',
      extension: 'gltf',
      optionsSchema: meshExportOptionsSchema,
      content: ['includeTopology'],
    },
    stl: {
      title: 'STL',
      mimeType: 'model/stl',
      extension: 'stl',
      optionsSchema: stlExportOptionsSchema,
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that combine bodies as fields, and meshes them at a voxel size. */
export const granulith = definePlugin({
  meta: { name: '@zorlen/granulith-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: granulithKernel },
});
