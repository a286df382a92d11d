/** The kernels that every host offers, in their order, and what the names of their models end in. */
const kernels = {
  opencascade: ['opencascade.js', 'opencascade.ts'],
  jscad: ['jscad.js', 'jscad.ts', 'jscad', 'js', 'mjs'],
  manifold: ['manifold.ts', 'manifold.js'],
  smlib: ['smlib.js', 'smlib.ts'],
  granulith: ['granulith.ts', 'granulith.js'],
  brep: ['step', 'stp', 'iges', 'igs', 'brep', 'brp'],
  // Mesh files of other programs
  assimp: 'stl obj 3mf glb gltf ply 3ds amf dae fbx lwo off usda usdz wrl'.split(' '),
  replicad: ['replicad.js', 'replicad.ts', 'ts'],
  zoo: ['kcl'],
  tscircuit: ['circuit.tsx', 'circuit.jsx', 'tsx', 'jsx'],
  plovanite: ['scad'],
};

/** The kernels that run programs of their own, which not every copy of Qiv has. */
const nativeKernels = {
  build123d: ['build123d.py', 'py'],
  kestrelpy: ['kestrelpy.py'],
  picogk: ['picogk.cs', 'cs'],
};

// The ids stand here for processes that load no kernel.
export const desktopKernelIds: readonly string[] = Object.keys(kernels);

/** What the names of all kernels' models end in, also of those that this copy of Qiv hasn't. */
export const knownModelExtensions: readonly string[] = Object.values({
  ...kernels,
  ...nativeKernels,
}).flat();

/** What the names of these kernels' models end in, in the order of the kernels. */
export function modelExtensionsOf(kernelIds: readonly string[]): string[] {
  const known = new Map<string, readonly string[]>(
    Object.entries({ ...kernels, ...nativeKernels }),
  );
  return kernelIds.flatMap((id) => known.get(id) ?? []);
}
