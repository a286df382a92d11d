import { modelingFrame } from '@zorlen/gltf';
import type { ModelReader } from './contract.ts';

/** The readers by file extension. What a format needs is loaded when a file of it comes. */
export const readers: Readonly<Record<string, () => Promise<ModelReader>>> = {
  '3ds': async () => {
    const { readByAssimp } = await import('./assimp-library.ts');
    // The library turns them upright, but they have no unit.
    return (file, resolve) =>
      readByAssimp(file, resolve, { up: '+y', forward: '+z', metersPerUnit: 0.001 });
  },
  '3mf': async () => (await import('./3mf.ts')).read3mf,
  amf: async () => (await import('./amf.ts')).readAmf,
  dae: async () => (await import('./assimp-library.ts')).readByAssimp,
  fbx: async () => (await import('./three-loaders.ts')).readFbx,
  glb: async () => (await import('./gltf.ts')).readGlb,
  gltf: async () => (await import('./gltf.ts')).readGltf,
  lwo: async () => (await import('./assimp-library.ts')).readByAssimp,
  obj: async () => (await import('./obj.ts')).readObj,
  off: async () => {
    const { readByAssimp } = await import('./assimp-library.ts');
    return (file, resolve) => readByAssimp(file, resolve, modelingFrame);
  },
  ply: async () => (await import('./ply.ts')).readPly,
  stl: async () => (await import('./stl.ts')).readStl,
  usda: async () => (await import('./three-loaders.ts')).readUsd,
  usdz: async () => (await import('./three-loaders.ts')).readUsd,
  wrl: async () => (await import('./three-loaders.ts')).readVrml,
};
