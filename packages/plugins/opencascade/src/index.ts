import { occtBuildVersion } from '@zorlen/opencascade/build-version';
import {
  defineKernel,
  definePlugin,
  meshExportOptionsSchema,
  meshViewOptionsSchema,
} from '@zorlen/runtime';
import { kernelId } from './identity.ts';
import { opencascadeOptionsSchema } from './options.ts';
import { stlExportOptionsSchema } from './stl-options.ts';

const opencascadeKernel = defineKernel({
  id: kernelId,
  extensions: ['opencascade.js', 'opencascade.ts'],
  version: `1+${occtBuildVersion}`,
  sourceIdentity: 'bundle',
  optionsSchema: opencascadeOptionsSchema,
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
    stl: {
      title: 'STL',
      mimeType: 'model/stl',
      extension: 'stl',
      optionsSchema: stlExportOptionsSchema,
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that call OpenCascade itself. */
export const opencascade = definePlugin({
  meta: { name: '@zorlen/opencascade-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: opencascadeKernel },
});
