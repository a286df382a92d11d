import type { MeshChunk, WriteMesh } from '@zorlen/voxels';

export interface CollectedMesh {
  /** x, y and z of each vertex, Z up and in millimetres. */
  readonly vertices: Float32Array;
  /** Three vertices for each triangle. */
  readonly triangles: Uint32Array;
}

/** Collects the parts of a mesh as the runtime writes them. */
export function createGranulithMeshSink(): { write: WriteMesh; finish(): CollectedMesh } {
  let chunks: MeshChunk[] = [];
  return {
    write({ vertices, triangles }) {
      chunks.push({ vertices: vertices.slice(), triangles: triangles.slice() });
    },
    finish() {
      const written = chunks;
      chunks = [];
      return {
        vertices: join(
          Float32Array,
          written.map(({ vertices }) => vertices),
        ),
        triangles: join(
          Uint32Array,
          written.map(({ triangles }) => triangles),
        ),
      };
    },
  };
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
