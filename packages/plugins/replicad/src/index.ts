/*
 * Declares the replicad kernel and wraps it in a plugin. The script extensions, option schemas,
 * views and exports are plain data that can be read at once, while the operations sit behind a
 * dynamic import that runs when they are asked for.
 */
import { defineKernel, definePlugin, glbExport, gltfExport, modelView } from '@zorlen/runtime';
import { kernelId, libraryPackage } from './identity.ts';
import { replicadOptionsSchema } from './options.ts';
import { isWorkbenchScript } from './workbench-scripts.ts';
import { stepExportOptionsSchema } from '@zorlen/opencascade/step-options';

/**
 * One list for the model view and for both glTF exports, so that they take the same switches.
 */
const content = ['includeEdges', 'includeTopology'] as const;

/**
 * The version takes in that of the library, so another replicad gives another kernel version.
 */
const replicadKernel = defineKernel({
  id: kernelId,
  extensions: ['replicad.js', 'replicad.ts', 'ts'],
  version: `35+${libraryPackage.version}`,
  sourceIdentity: 'bundle',
  scripts: { library: libraryPackage.name, recognise: isWorkbenchScript },
  optionsSchema: replicadOptionsSchema,
  views: {
    model: modelView({ content }),
    drawing: { title: 'Drawing', mimeType: 'image/svg+xml', instances: true },
  },
  exports: {
    glb: glbExport({ content }),
    gltf: gltfExport({ content }),
    step: {
      title: 'STEP',
      mimeType: 'application/STEP',
      extension: 'step',
      optionsSchema: stepExportOptionsSchema,
    },
  },
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that combine exact solids and drawings with replicad. */
export const replicad = definePlugin({
  meta: { name: '@zorlen/replicad-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: replicadKernel },
});
