export { placedMeshes, type PlacedMesh } from './glb-meshes.ts';
export { transformed, type Matrix } from './matrices.ts';
export { glbBounds } from './model-bounds.ts';
export { stlMesh } from './stl-mesh.ts';
