/*
 * Declares the plugin and its one kernel: which scripts it takes, its options, its view and its
 * export formats. The keys under exports arrive in kernel.ts as exportId, where step and stl are
 * matched by name and glb is what remains, so a new format needs a branch there.
 */
import { occtBuildVersion } from '@zorlen/opencascade/build-version';
import { stepExportOptionsSchema } from '@zorlen/opencascade/step-options';
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { kernelId } from './identity.ts';
import { opencascadeOptionsSchema } from './options.ts';
import { stlExportOptionsSchema } from './stl-options.ts';

const opencascadeKernel = defineKernel({
  id: kernelId,
  extensions: ['opencascade.js', 'opencascade.ts'],
  version: `3+${occtBuildVersion}`,
  sourceIdentity: 'bundle',
  optionsSchema: opencascadeOptionsSchema,
  views: {
    model: modelView({ content: ['includeEdges'] }),
  },
  exports: {
    glb: glbExport({ content: ['includeEdges'] }),
    step: {
      title: 'STEP',
      mimeType: 'model/step',
      extension: 'step',
      optionsSchema: stepExportOptionsSchema,
    },
    stl: {
      title: 'STL',
      mimeType: 'model/stl',
      extension: 'stl',
      optionsSchema: stlExportOptionsSchema,
    },
  },
  // Imported on demand, so reading this definition does not load the kernel's code.
  operations: () => import('./kernel.ts'),
});

/** Builds models from scripts that call OpenCascade itself. */
export const opencascade = definePlugin({
  meta: { name: '@zorlen/opencascade-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: opencascadeKernel },
});
