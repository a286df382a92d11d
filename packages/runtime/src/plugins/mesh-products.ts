import type { KernelExportDeclaration, KernelViewDeclaration } from '../contracts/kernel.ts';
import { meshExportOptionsSchema, meshViewOptionsSchema } from './mesh-options.ts';

type OwnFacts = Pick<KernelExportDeclaration, 'content' | 'optionsSchema'>;

/** What kernels state of a view that shows their models as meshes. */
export function modelView(own: OwnFacts = {}): KernelViewDeclaration {
  return {
    title: 'Model',
    mimeType: 'model/gltf-binary',
    optionsSchema: meshViewOptionsSchema,
    ...own,
  };
}

/** What kernels state of their meshes' files. */
export function glbExport(own: OwnFacts = {}): KernelExportDeclaration {
  return {
    title: 'GLB',
    mimeType: 'model/gltf-binary',
    extension: 'glb',
    optionsSchema: meshExportOptionsSchema,
    ...own,
  };
}

export function gltfExport(own: OwnFacts = {}): KernelExportDeclaration {
  return { ...glbExport(own), title: 'glTF', mimeType: 'model/gltf+json', extension: 'gltf' };
}
