/*
 * Declares the plugin and its one kernel: which files it takes, which options it knows and what it
 * shows and exports. The operations themselves live in the kernel module.
 */
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import { manifoldOptionsSchema } from './options.ts';

const manifoldKernel = defineKernel({
  id: kernelId,
  extensions: ['manifold.ts', 'manifold.js'],
  version: `6+${libraryPackage.version}`,
  sourceIdentity: 'bundle',
  scripts: { library: libraryPackage.name },
  optionsSchema: manifoldOptionsSchema,
  views: {
    model: modelView(),
  },
  exports: {
    glb: glbExport({ content: ['includeEdges'] }),
  },
  // The import runs when this function is called, so declaring the plugin doesn't load the kernel.
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that combine closed meshes and cross-sections with Manifold. */
export const manifold = definePlugin({
  meta: { name: '@zorlen/manifold-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: manifoldKernel },
});
