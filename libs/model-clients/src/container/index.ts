export { placedMeshes, type PlacedMesh } from './glb-meshes.ts';
export { transformed, type Matrix } from './matrices.ts';
export { stlMesh } from './stl-mesh.ts';
