import { pythonKernelOptionsSchema, withNativeDeployment } from '@zorlen/native-kernels';
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { build123dNative } from './deployment.ts';
import { kernelId } from './identity.ts';

const content = ['includeEdges', 'includeTopology'] as const;

const build123dKernel = defineKernel({
  id: kernelId,
  extensions: ['build123d.py', 'py'],
  version: '1',
  optionsSchema: pythonKernelOptionsSchema,
  views: {
    model: modelView({ content }),
  },
  exports: {
    glb: glbExport({ content }),
    step: { title: 'STEP', mimeType: 'application/STEP', extension: 'step' },
  },
  operations: async () => (await import('./kernel.ts')).build123dOperations,
});

/** Builds models from Python scripts with build123d. Nothing where it isn't known which Python that would be. */
export const build123d =
  build123dNative &&
  definePlugin({
    meta: { name: '@zorlen/build123d-plugin' },
    presets: { default: ['kernels.default'] },
    kernels: { default: withNativeDeployment(build123dKernel, build123dNative) },
  });
