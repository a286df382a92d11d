import type { TessellationReport } from '@zorlen/runtime';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { MeshChunk, VoxelRuntime } from '@zorlen/voxels';
import type { NamedBody } from './bodies.ts';
import type { Material } from './materials.ts';

/** What an evaluation leaves for renders and exports. */
export interface GranulithHandle {
  readonly shapes: readonly GranulithShape[];
  readonly tessellation?: TessellationReport;
}

export interface GranulithShape {
  readonly name: string;
  /** x, y and z of each vertex, Z up and in millimetres. */
  readonly vertices: Float32Array;
  /** Three vertices for each triangle. */
  readonly triangles: Uint32Array;
  readonly material?: Material;
}

export function meshBodies(
  runtime: VoxelRuntime,
  bodies: readonly NamedBody[],
  voxelSize: number,
): GranulithHandle {
  const start = performance.now();
  const shapes = bodies.map((body) => meshBody(runtime, body, voxelSize));
  const tessellation = {
    triangles: shapes.reduce((sum, { triangles }) => sum + triangles.length / 3, 0),
    vertices: shapes.reduce((sum, { vertices }) => sum + vertices.length / 3, 0),
    elapsed: performance.now() - start,
    voxelSize,
  };
  return { shapes, tessellation };
}

function meshBody(
  runtime: VoxelRuntime,
  { body, ...looks }: NamedBody,
  voxelSize: number,
): GranulithShape {
  const chunks: MeshChunk[] = [];
  runtime.mesh(body, { voxelSize }, ({ vertices, triangles }) => {
    checkAbort();
    chunks.push({ vertices: vertices.slice(), triangles: triangles.slice() });
  });
  const shape = {
    ...looks,
    vertices: join(
      Float32Array,
      chunks.map(({ vertices }) => vertices),
    ),
    triangles: join(
      Uint32Array,
      chunks.map(({ triangles }) => triangles),
    ),
  };
  if (shape.triangles.length > 0) return shape;
  throw new TypeError(
    `Granulith shape '${shape.name}' is empty at a voxelSize of ${voxelSize} mm. Choose a smaller one if the shape is thin, or return [] for an empty scene.`,
  );
}

function join<List extends Float32Array | Uint32Array>(
  Type: new (length: number) => List,
  parts: readonly List[],
): List {
  const joined = new Type(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    joined.set(part, at);
    at += part.length;
  }
  return joined;
}
