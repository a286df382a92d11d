/*
 * Declares the KCL kernel as a plugin: which files it takes, what it shows and which formats it
 * saves. The declaration holds only descriptions and schemas; the work itself is behind the
 * operations. STEP and STL share one schema for their axes, while GLB and glTF can include edges.
 */
import { occtBuildVersion } from '@zorlen/opencascade/build-version';
import { defineKernel, definePlugin, glbExport, gltfExport } from '@zorlen/runtime';
import libraryManifest from '@kittycad/kcl-wasm-lib/package.json' with { type: 'json' };
import { solidExportOptionsSchema } from './export-options.ts';
import { kernelId } from './identity.ts';
import { zooOptionsSchema } from './options.ts';

export { installEngineCredential } from './remote/access.ts';

/**
 * The version joins a number of the kernel's own with those of the KCL library and the OpenCascade
 * build, so a change of any of them changes it.
 */
const zooKernel = defineKernel({
  id: kernelId,
  extensions: ['kcl'],
  version: `18+${libraryManifest.version}+${occtBuildVersion}`,
  optionsSchema: zooOptionsSchema,
  views: {
    model: { title: 'Model', mimeType: 'model/gltf-binary', content: ['includeTopology'] },
  },
  exports: {
    glb: glbExport({ content: ['includeEdges'] }),
    gltf: gltfExport({ content: ['includeEdges'] }),
    step: {
      title: 'STEP',
      mimeType: 'model/step',
      extension: 'step',
      optionsSchema: solidExportOptionsSchema,
    },
    stl: {
      title: 'STL',
      mimeType: 'model/stl',
      extension: 'stl',
      optionsSchema: solidExportOptionsSchema,
    },
  },
  // Loaded on demand, so that declaring the plugin doesn't load the kernel.
  operations: () => import('./kernel.ts'),
});

/** Builds models that are written in KCL. */
export const zoo = definePlugin({
  meta: { name: '@zorlen/zoo-plugin' },
  presets: { default: ['kernels.default'] },
  kernels: { default: zooKernel },
});
