/*
 * Declares the kernel with its views, exports and options, and wraps it as a plugin whose
 * deployment supplies the Python side. The declaration is all that loads at first.
 */
import {
  pythonKernelOptionsSchema,
  withNativeDeployment,
} from '@zorlen/native-kernels/deployments';
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { build123dNative } from './deployment.ts';
import { kernelId, modelExtensions } from './identity.ts';

/**
 * Shared by the view and the GLB export, so both offer the same choices.
 */
const content = ['includeEdges', 'includeTopology'] as const;

const build123dKernel = defineKernel({
  id: kernelId,
  extensions: modelExtensions,
  version: '5+0.13.0', // with that of the library, since another one may build otherwise
  scripts: { library: kernelId },
  optionsSchema: pythonKernelOptionsSchema,
  views: {
    model: modelView({ content }),
  },
  exports: {
    glb: glbExport({ content }),
    step: { title: 'STEP', mimeType: 'application/STEP', extension: 'step' },
  },
  // The import runs only when the operations are asked for, so registering the plugin doesn't load
  // the code that builds models.
  operations: async () => (await import('./kernel.ts')).build123dOperations,
});

/** Builds models from Python scripts with build123d. */
export const build123d = definePlugin({
  meta: { name: '@zorlen/build123d-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: withNativeDeployment(build123dKernel, build123dNative) },
});
