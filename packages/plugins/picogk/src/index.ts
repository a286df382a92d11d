/*
 * Declares what the runtime must know of the kernel before it runs, and joins it with its native
 * files into a plugin. The plugin is undefined where picogkNative is, so callers have to check it
 * before they call it.
 */
import { dotnetKernelOptionsSchema, withNativeDeployment } from '@zorlen/native-kernels';
import { defineKernel, definePlugin, glbExport, gltfExport, modelView } from '@zorlen/runtime';
import { picogkNative } from './deployment.ts';
import { kernelId } from './identity.ts';

/**
 * The ids and MIME types of the authored exports must agree with authoredExports in kernel.ts,
 * which picks the files by them.
 */
const picogkKernel = defineKernel({
  id: kernelId,
  extensions: ['picogk.cs', 'cs'],
  version: '2.5.2+dotnet10.roslyn5.9.host22.protocol8.material2.mechanism3.compute1.meshing2',
  optionsSchema: dotnetKernelOptionsSchema,
  views: {
    model: modelView(),
  },
  exports: {
    glb: glbExport(),
    gltf: gltfExport(),
    authoredStl: { title: 'STL of the model', mimeType: 'model/stl', extension: 'stl' },
    authoredVdb: {
      title: 'OpenVDB of the model',
      mimeType: 'application/vnd.openvdb',
      extension: 'vdb',
    },
  },
  // Loaded on demand, so that declaring the plugin doesn't load the kernel's code.
  operations: () => import('./kernel.ts'),
});

/** Builds voxel models from C# sources with PicoGK. Nothing where it isn't known which programs these would be. */
export const picogk =
  picogkNative &&
  definePlugin({
    meta: { name: '@zorlen/picogk' },
    presets: { default: ['kernels.default'] },
    kernels: { default: withNativeDeployment(picogkKernel, picogkNative) },
  });
