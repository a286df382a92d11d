import { occtBuildVersion } from '@zorlen/opencascade/build-version';
import { defineKernel, definePlugin, glbExport, modelView } from '@zorlen/runtime';
import { brepExtensions } from './formats.ts';
import { kernelId } from './identity.ts';

const content = ['includeEdges', 'includeTopology'] as const;

const brepKernel = defineKernel({
  id: kernelId,
  extensions: brepExtensions,
  version: `10+${occtBuildVersion}+0.0.23`, // with those of both builds that read files
  views: {
    model: modelView({ content }),
  },
  exports: {
    glb: glbExport({ content }),
    // Each file can be had in its own format, as it is. These ids name no format, since what an id names is never converted.
    // Conversions take the first that a model has: an IGES file itself, and not the STEP file that is made of it.
    'source-iges': { title: 'IGES', mimeType: 'model/iges', extension: 'iges' },
    'source-step': { title: 'STEP', mimeType: 'model/step', extension: 'step' },
    'source-brep': { title: 'BREP', mimeType: 'application/octet-stream', extension: 'brep' },
    'solids-step': { title: 'STEP', mimeType: 'model/step', extension: 'step' },
  },
  operations: () => import('./kernel.ts'),
});

/** Shows STEP, IGES and BREP files. */
export const brep = definePlugin({
  meta: { name: '@zorlen/brep-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: brepKernel },
});
