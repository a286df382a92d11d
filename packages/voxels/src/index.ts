export type { Point } from './arguments.ts';
export { MAX_TAPE_INSTRUCTIONS, type Body } from './body.ts';
export { GranulithError, type GranulithErrorCode } from './error.ts';
export { gyroid } from './lattice.ts';
export type { MeshChunk, WriteMesh } from './mesh-buffer.ts';
export { VoxelRuntime, version, type RuntimeMemory } from './runtime.ts';
export { box, capsule, intersect, offset, smoothUnion, sphere, subtract, union } from './shapes.ts';
export { writeStl, type Lane, type StlOptions } from './stl.ts';
export type { MeshingFigures } from './surface-nets.ts';
