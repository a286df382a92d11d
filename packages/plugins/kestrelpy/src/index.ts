/*
 * Declares the kernel for `.kestrelpy.py` scripts with its view and exports, and joins it with its
 * native deployment into a plugin. Without a deployment the exported plugin is undefined, so
 * callers must check it first.
 */
import { pythonKernelOptionsSchema, withNativeDeployment } from '@zorlen/native-kernels';
import { defineKernel, definePlugin, glbExport, gltfExport, modelView } from '@zorlen/runtime';
import { kestrelpyNative } from './deployment.ts';
import { kernelId } from './identity.ts';

/**
 * Shared, so that the view and both glTF exports offer the same choices.
 */
const content = ['includeEdges', 'includeTopology'] as const;

const kestrelpyKernel = defineKernel({
  id: kernelId,
  extensions: ['kestrelpy.py'],
  version: '4',
  optionsSchema: pythonKernelOptionsSchema,
  views: {
    model: modelView({ content }),
  },
  exports: {
    glb: glbExport({ content }),
    gltf: gltfExport({ content }),
    step: { title: 'STEP', mimeType: 'model/step', extension: 'step' },
  },
  // Imported only on demand, since kernel.ts takes it for granted that there is a deployment.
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
