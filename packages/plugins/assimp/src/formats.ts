/** What the names of the files end in that the kernel shows, the best known first. */
export const modelExtensions: readonly string[] = [
  'stl',
  'obj',
  '3mf',
  'glb',
  'gltf',
  'ply',
  // Less known ones
  '3ds',
  'amf',
  'dae',
  'fbx',
  'lwo',
  'off',
  'usda',
  'usdz',
  'wrl',
];
