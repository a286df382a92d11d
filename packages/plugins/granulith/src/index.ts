/*
 * Declares the Granulith kernel with its view and its export formats, and wraps it as a plugin.
 * Options are described here by schemas, while the operations wait behind an import that runs only
 * when they are needed.
 */
import { defineKernel, definePlugin, glbExport, gltfExport, modelView } from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import {
  geometryOptionsSchema,
  gltfExportOptionsSchema,
  kernelOptionsSchema,
  stlExportOptionsSchema,
  viewOptionsSchema,
} from './options.ts';

/**
 * The version includes that of the library, so a change of library changes the kernel's version
 * too. STL lists no `content`, unlike the other exports, which can be asked for topology.
 */
const granulithKernel = defineKernel({
  id: kernelId,
  extensions: ['granulith.ts', 'granulith.js'],
  version: `3+${libraryPackage.version}`,
  sourceIdentity: 'bundle',
  scripts: { library: libraryPackage.name },
  optionsSchema: kernelOptionsSchema,
  createOptionsSchema: geometryOptionsSchema,
  views: {
    model: modelView({ optionsSchema: viewOptionsSchema, content: ['includeTopology'] }),
  },
  exports: {
    glb: glbExport({ optionsSchema: gltfExportOptionsSchema, content: ['includeTopology'] }),
    gltf: gltfExport({ optionsSchema: gltfExportOptionsSchema, content: ['includeTopology'] }),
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
