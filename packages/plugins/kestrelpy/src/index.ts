import { pythonKernelOptionsSchema, withNativeDeployment } from '@zorlen/native-kernels';
import {
  defineKernel,
  definePlugin,
  meshExportOptionsSchema,
  meshViewOptionsSchema,
} from '@zorlen/runtime';
import { kestrelpyNative } from './deployment.ts';
import { kernelId } from './identity.ts';

const content = ['includeEdges', 'includeTopology'] as const;

const kestrelpyKernel = defineKernel({
  id: kernelId,
  extensions: ['kestrelpy.py'],
  version: '1',
  optionsSchema: pythonKernelOptionsSchema,
  views: {
    model: {
      title: 'Model',
      mimeType: 'model/gltf-binary',
      optionsSchema: meshViewOptionsSchema,
      content,
    },
  },
  exports: {
    glb: {
      title: 'GLB',
      mimeType: 'model/gltf-binary',
      extension: 'glb',
      optionsSchema: meshExportOptionsSchema,
      content,
    },
    gltf: {
      title: 'glTF',
      mimeType: 'model/gltf+json',
      extension: 'gltf',
      optionsSchema: meshExportOptionsSchema,
      content,
    },
    step: { title: 'STEP', mimeType: 'model/step', extension: 'step' },
  },
  operations: async () => (await import('./kernel.ts')).kestrelpyOperations,
});

/** Builds exact NURBS models from Python scripts. Nothing where it isn't known which Python that would be. */
export const kestrelpy =
  kestrelpyNative &&
  definePlugin({
    meta: { name: '@zorlen/kestrelpy-plugin' },
    presets: { default: ['kernels.default'] },
    kernels: { default: withNativeDeployment(kestrelpyKernel, kestrelpyNative) },
  });
