/** The kernels that the hosts offer, in their order, and what the names of their models end in. */
const kernels = {
  opencascade: ['opencascade.js', 'opencascade.ts'],
  jscad: ['jscad.js', 'jscad.ts', 'js'],
  manifold: ['manifold.ts', 'manifold.js'],
  smlib: ['smlib.js', 'smlib.ts'],
  brep: ['step', 'stp', 'iges', 'igs', 'brep', 'brp'],
  // Mesh files of other programs
  assimp: 'stl obj 3mf glb gltf ply 3ds amf dae fbx lwo off usda usdz wrl'.split(' '),
  replicad: ['replicad.js', 'replicad.ts', 'ts'],
  zoo: ['kcl'],
  tscircuit: ['circuit.tsx', 'circuit.jsx'],
  plovanite: ['scad'],
};

// For processes that load no kernel.
export const desktopKernelIds: readonly string[] = Object.keys(kernels);
export const desktopModelExtensions: readonly string[] = Object.values(kernels).flat();
