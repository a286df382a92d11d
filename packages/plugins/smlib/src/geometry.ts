import type { FaceGroup } from '@zorlen/gltf';
import type { FaceMesh } from '@zorlen/gltf/shape-scene';
import type { Mesh } from '@zorlen/kestrelio';
import type { JoinedMesh } from './edges/edge-lines.ts';

/** A mesh that grows face by face. Faces never share vertices, so that each has its own normals where they meet. */
export interface GrowingFaces {
  readonly vertices: number[];
  readonly normals: number[];
  readonly triangles: number[];
  readonly faceGroups: FaceGroup[];
}

export function emptyFaces(): GrowingFaces {
  return { vertices: [], normals: [], triangles: [], faceGroups: [] };
}

type FacePiece = Pick<Mesh, 'vertices' | 'triangles' | 'normals'>;

/** Adds the mesh of one face, with normals that are averaged within the face. */
export function appendFaceMesh(
  target: GrowingFaces,
  { vertices, triangles, normals }: FacePiece,
  faceId: number,
): void {
  const firstVertex = target.vertices.length / 3;
  const start = target.triangles.length;
  for (const coordinate of vertices) target.vertices.push(coordinate);
  for (const vertex of triangles) target.triangles.push(vertex + firstVertex);
  const sums = normals
    ? sumCornerNormals(vertices.length, triangles, normals)
    : sumTriangleNormals(vertices, triangles);
  for (let at = 0; at < sums.length; at += 3) {
    const [x, y, z] = [sums[at]!, sums[at + 1]!, sums[at + 2]!];
    const length = Math.hypot(x, y, z);
    if (length === 0) target.normals.push(0, 0, 1);
    else target.normals.push(x / length, y / length, z / length);
  }
  target.faceGroups.push({ start, count: triangles.length, faceId });
}

function sumCornerNormals(
  size: number,
  triangles: Uint32Array,
  normals: Float32Array,
): Float64Array {
  const sums = new Float64Array(size);
  for (const [corner, vertex] of triangles.entries()) {
    for (let axis = 0; axis < 3; axis += 1) sums[vertex * 3 + axis]! += normals[corner * 3 + axis]!;
  }
  return sums;
}

/** Larger triangles count for more. */
function sumTriangleNormals(vertices: Float64Array, triangles: Uint32Array): Float64Array {
  const sums = new Float64Array(vertices.length);
  for (let at = 0; at < triangles.length; at += 3) {
    const [a, b, c] = [triangles[at]! * 3, triangles[at + 1]! * 3, triangles[at + 2]! * 3];
    const side = (from: number, to: number, axis: number) =>
      vertices[to + axis]! - vertices[from + axis]!;
    for (let axis = 0; axis < 3; axis += 1) {
      const [next, last] = [(axis + 1) % 3, (axis + 2) % 3];
      const part = side(a, b, next) * side(a, c, last) - side(a, b, last) * side(a, c, next);
      for (const vertex of [a, b, c]) sums[vertex + axis]! += part;
    }
  }
  return sums;
}

export function toFaceMesh({ vertices, normals, triangles, faceGroups }: GrowingFaces): FaceMesh {
  return {
    vertices: Float32Array.from(vertices),
    normals: Float32Array.from(normals),
    triangles: Uint32Array.from(triangles),
    faceGroups,
  };
}

/** All faces of a body in one mesh that knows the face of each triangle. */
export function joinFaceMeshes(
  meshes: readonly Pick<Mesh, 'vertices' | 'triangles'>[],
): JoinedMesh {
  const sizeOf = (part: 'vertices' | 'triangles') =>
    meshes.reduce((sum, mesh) => sum + mesh[part].length, 0);
  const joined = {
    vertices: new Float64Array(sizeOf('vertices')),
    triangles: new Uint32Array(sizeOf('triangles')),
    owners: new Int32Array(sizeOf('triangles') / 3),
  };
  let [coordinate, corner] = [0, 0];
  for (const [face, { vertices, triangles }] of meshes.entries()) {
    joined.vertices.set(vertices, coordinate);
    for (const [at, vertex] of triangles.entries()) {
      joined.triangles[corner + at] = vertex + coordinate / 3;
    }
    joined.owners.fill(face, corner / 3, (corner + triangles.length) / 3);
    coordinate += vertices.length;
    corner += triangles.length;
  }
  return joined;
}
