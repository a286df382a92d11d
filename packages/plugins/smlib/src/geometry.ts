import type { FaceGroup } from '@zorlen/gltf';
import type { FaceMesh } from '@zorlen/gltf/shape-scene';
import type { Mesh } from '@zorlen/kestrelio';
import type { JoinedMesh } from './edges/edge-lines.ts';

type FacePiece = Pick<Mesh, 'vertices' | 'triangles' | 'normals'>;

/**
 * All faces of a body in one mesh that knows the face of each triangle. Faces never share vertices, so that each has
 * its own normals where they meet.
 */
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

/** The joined mesh of the faces as it is shown, with normals that are averaged within each face. */
export function toFaceMesh(
  meshes: readonly FacePiece[],
  { vertices, triangles }: JoinedMesh,
): FaceMesh {
  const sums = new Float64Array(vertices.length);
  let [coordinate, start] = [0, 0];
  const faceGroups = meshes.map((mesh, faceId): FaceGroup => {
    const ofFace = sums.subarray(coordinate, coordinate + mesh.vertices.length);
    if (mesh.normals) addCornerNormals(ofFace, mesh.triangles, mesh.normals);
    else addTriangleNormals(ofFace, mesh);
    const group = { start, count: mesh.triangles.length, faceId };
    coordinate += mesh.vertices.length;
    start += mesh.triangles.length;
    return group;
  });
  return { vertices: new Float32Array(vertices), normals: unitsOf(sums), triangles, faceGroups };
}

function addCornerNormals(sums: Float64Array, triangles: Uint32Array, normals: Float32Array): void {
  for (let corner = 0; corner < triangles.length; corner += 1) {
    const vertex = triangles[corner]!;
    for (let axis = 0; axis < 3; axis += 1) sums[vertex * 3 + axis]! += normals[corner * 3 + axis]!;
  }
}

/** Larger triangles count for more. */
function addTriangleNormals(
  sums: Float64Array,
  { vertices, triangles }: Pick<Mesh, 'vertices' | 'triangles'>,
): void {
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
}

/** The vectors at length 1. A vertex that no triangle uses gets one that points up. */
function unitsOf(vectors: Float64Array): Float32Array {
  const units = new Float32Array(vectors.length);
  for (let at = 0; at < vectors.length; at += 3) {
    const [x, y, z] = [vectors[at]!, vectors[at + 1]!, vectors[at + 2]!];
    const length = Math.hypot(x, y, z);
    units[at] = length === 0 ? 0 : x / length;
    units[at + 1] = length === 0 ? 0 : y / length;
    units[at + 2] = length === 0 ? 1 : z / length;
  }
  return units;
}
