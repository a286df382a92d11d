/*
 * Declares the JSCAD kernel, with the extensions it takes and the views and exports it offers, and
 * wraps it in a plugin as its default kernel.
 */
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { filesModule, kernelId, modelingPackage } from './identity.ts';

const jscadKernel = defineKernel({
  id: kernelId,
  extensions: ['jscad.js', 'jscad.ts', 'jscad', 'js', 'mjs'],
  version: `18+${modelingPackage.version}`,
  sourceIdentity: 'bundle',
  scripts: { library: '@jscad' },
  requiredFiles: { extensions: ['amf', 'dxf', 'obj', 'stl', 'svg', 'x3d'], reader: filesModule },
  views: {
    model: modelView({ content: ['includeEdges'] }),
  },
  exports: {
    glb: glbExport({ content: ['includeEdges'] }),
  },
  // Imported on demand, so that loading the plugin doesn't run the kernel's module, which pulls in
  // the tessellation and GLB code.
  operations: () => import('./kernel.ts'),
});

/** Builds models from JSCAD scripts, which combine solids, outlines and paths. */
export const jscad = definePlugin({
  meta: { name: '@zorlen/jscad-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: jscadKernel },
});
