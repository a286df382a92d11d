export type { Point } from './arguments.ts';
export { Body, MAX_TAPE_INSTRUCTIONS } from './body.ts';
export { GranulithError, type GranulithErrorCode } from './error.ts';
export {
  bodyCentred,
  cubic,
  diamond,
  gyroid,
  octet,
  primitive,
  type RodLattice,
  type WallLattice,
} from './lattice.ts';
export type { MeshChunk, WriteMesh } from './mesh-buffer.ts';
export { fromMesh, type Mesh } from './mesh-input/from-mesh.ts';
export { mirror, rotate, scale, translate } from './moves.ts';
export { cos, createRandom, distance, sin, volume } from './numerics.ts';
export {
  type MeshingOptions,
  type RuntimeMemory,
  type VoxelMesher,
  VoxelRuntime,
} from './runtime.ts';
export {
  box,
  capsule,
  cylinder,
  intersect,
  offset,
  smoothUnion,
  sphere,
  subtract,
  union,
} from './shapes.ts';
export { slice, type Outline, type Slice } from './slicing.ts';
export { writeStl, type Lane, type StlOptions } from './stl.ts';
export type { MeshingFigures } from './surface-nets.ts';
export {
  type MeshThread,
  type StartMeshThread,
  ThreadedVoxelRuntime,
} from './threads/threaded-runtime.ts';
export { version } from './version.ts';
