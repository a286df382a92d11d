/*
 * Makes the voxel library available to model code as five modules: one root and four named parts.
 * The tables of functions are built once and shared by each registration, while the root table is
 * put together anew because its toMesh is tied to one kernel's resources. That function starts a
 * runtime on first use and returns a mesh of its own for each call.
 */
import type { KernelRuntime } from '@zorlen/runtime';
import { registerKernelModule } from '@zorlen/runtime/kernel-services';
import {
  type Body,
  bodyCentred,
  box,
  capsule,
  cos,
  createRandom,
  cubic,
  cylinder,
  diamond,
  distance,
  fromMesh,
  gyroid,
  intersect,
  type MeshingOptions,
  mirror,
  octet,
  offset,
  primitive,
  rotate,
  scale,
  sin,
  slice,
  smoothUnion,
  sphere,
  subtract,
  translate,
  union,
  volume,
  VoxelRuntime,
} from '@zorlen/voxels';
import { libraryPackage } from './identity.ts';
import { createGranulithMeshSink, type CollectedMesh } from './mesh-sink.ts';
import type { GranulithKernelContext } from './runtimes.ts';

const lattice = { gyroid, diamond, primitive, cubic, bodyCentred, octet };
const numerics = { sin, cos, createRandom, distance, volume };
const shapes = {
  box,
  capsule,
  cylinder,
  fromMesh,
  intersect,
  mirror,
  offset,
  rotate,
  scale,
  smoothUnion,
  sphere,
  subtract,
  translate,
  union,
};
const slicing = { slice };

/** Offers the library to model code, as a whole and by its parts. */
export function registerGranulithModules(
  runtime: KernelRuntime,
  { authorResources }: Pick<GranulithKernelContext, 'authorResources'>,
): void {
  const { name } = libraryPackage;
  // Numerics and slicing aren't part of the root, so models reach them only through their own
  // modules. In turn, toMesh is found only here.
  const root = { ...shapes, ...lattice, toMesh: createToMesh(authorResources) };
  // The position sets the global name: the root is granulith0 and slicing is granulith4. Inserting
  // an entry in the middle would rename those after it.
  for (const [index, [module, exports]] of [
    [name, root] as const,
    [`${name}/lattice`, lattice] as const,
    [`${name}/numerics`, numerics] as const,
    [`${name}/shapes`, shapes] as const,
    [`${name}/slicing`, slicing] as const,
  ].entries()) {
    Object.freeze(exports); // all models share them
    registerKernelModule(runtime, {
      name: module,
      exports,
      package: libraryPackage,
      globalName: `granulith${index}`,
    });
  }
}

/** Meshes bodies for models that go on with the triangles. Their runtime lives as long as the kernel. */
function createToMesh(resources: GranulithKernelContext['authorResources']) {
  let runtime: VoxelRuntime | undefined;
  return function toMesh(body: Body, options: MeshingOptions): CollectedMesh {
    // Added to the set in the same step as it is created, so whoever holds the set can reach the
    // runtime. Later calls reuse it and add nothing.
    if (!runtime) resources.add((runtime = new VoxelRuntime()));
    // A new sink for each call keeps the triangles of one body apart from those of the next.
    const sink = createGranulithMeshSink();
    runtime.mesh(body, options, sink.write);
    return sink.finish();
  };
}
