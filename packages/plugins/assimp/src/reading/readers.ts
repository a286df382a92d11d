import { modelingFrame, type Frame } from '@zorlen/gltf';
import type { ModelReader } from './contract.ts';

/** The readers by file extension. What a format needs is loaded when a file of it comes. */
export const readers: Readonly<Record<string, () => Promise<ModelReader>>> = {
  // The library turns them upright, but they have no unit.
  '3ds': () => loadAssimpReader({ up: '+y', forward: '+z', metersPerUnit: 0.001 }),
  '3mf': async () => (await import('./3mf.ts')).read3mf,
  amf: async () => (await import('./amf.ts')).readAmf,
  dae: () => loadAssimpReader(),
  fbx: async () => (await import('./three-loaders.ts')).readFbx,
  glb: async () => (await import('./gltf.ts')).readGltf,
  gltf: async () => (await import('./gltf.ts')).readGltf,
  lwo: () => loadAssimpReader(),
  obj: async () => (await import('./obj.ts')).readObj,
  off: () => loadAssimpReader(modelingFrame),
  ply: async () => (await import('./ply.ts')).readPly,
  stl: async () => (await import('./stl.ts')).readStl,
  usda: async () => (await import('./usd.ts')).readUsd,
  usdz: async () => (await import('./usd.ts')).readUsd,
  wrl: async () => (await import('./three-loaders.ts')).readVrml,
};

async function loadAssimpReader(frame?: Frame): Promise<ModelReader> {
  const { readByAssimp } = await import('./assimp-library.ts');
  return (file, resolve) => readByAssimp(file, resolve, frame);
}
