import { weld, type MeshPart } from './weld.ts';

/**
 * Of one round face. With 30, a bevel of 20° around a plate couldn't be seen, which has no line either. With 15, neighbours on a
 * ball wouldn't share all of their normals.
 */
const MOST_DEGREES = 20;

export interface SmoothSurface {
  readonly positions: Float32Array<ArrayBuffer>;
  readonly normals: Float32Array<ArrayBuffer>;
  /** The triangles in their old order. */
  readonly indices: Uint32Array<ArrayBuffer>;
}

/**
 * Gives the corners of a mesh that has none of its own normals to look round with, and sharp where its faces lean more. Large
 * faces count for more, so the flat sides of a rounded box stay flat.
 */
export function smoothSurface({ positions, indices }: MeshPart): SmoothSurface {
  const { positions: places, ids } = weld([positions]);
  const idOf = ids[0]!;
  const corners = indices ? Uint32Array.from(indices, (vertex) => idOf[vertex]!) : idOf;
  const { weighted, directions } = facesOf(places, corners);
  const { cornersAt, starts } = cornersByVertex(corners, places.length / 3);

  const found = new Float32Array(corners.length * 3);
  const vertexOf = new Uint32Array(corners.length);
  const newIndices = new Uint32Array(corners.length);
  let count = 0;
  for (let vertex = 0; vertex + 1 < starts.length; vertex += 1) {
    const first = count;
    for (let own = starts[vertex]!; own < starts[vertex + 1]!; own += 1) {
      const corner = cornersAt[own]!;
      const normal = found.subarray(count * 3, count * 3 + 3);
      addNeighbours(normal, Math.floor(corner / 3) * 3, {
        from: starts[vertex]!,
        to: starts[vertex + 1]!,
      });
      let same = first;
      while (same < count && !isEqual(found, same * 3, count * 3)) same += 1;
      newIndices[corner] = same;
      if (same < count) continue;
      vertexOf[count] = vertex;
      count += 1;
    }
  }

  const newPositions = new Float32Array(count * 3);
  for (let index = 0; index < count; index += 1) {
    const place = vertexOf[index]! * 3;
    newPositions.set(places.subarray(place, place + 3), index * 3);
  }
  return { positions: newPositions, normals: found.slice(0, count * 3), indices: newIndices };

  /** The mean direction of the faces around a vertex that lean little against one of them. */
  function addNeighbours(
    normal: Float32Array,
    face: number,
    range: { from: number; to: number },
  ): void {
    let [x, y, z] = [0, 0, 0];
    const [ownX, ownY, ownZ] = [directions[face]!, directions[face + 1]!, directions[face + 2]!];
    for (let at = range.from; at < range.to; at += 1) {
      const other = Math.floor(cornersAt[at]! / 3) * 3;
      const cosine =
        ownX * directions[other]! + ownY * directions[other + 1]! + ownZ * directions[other + 2]!;
      if (other !== face && cosine < LEAST_COSINE) continue;
      x += weighted[other]!;
      y += weighted[other + 1]!;
      z += weighted[other + 2]!;
    }
    const length = Math.sqrt(x * x + y * y + z * z);
    normal[0] = length > 0 ? x / length : 0;
    normal[1] = length > 0 ? y / length : 0;
    normal[2] = length > 0 ? z / length : 1; // a triangle without area shows nothing, but a file must give it a direction
  }
}

const LEAST_COSINE = Math.cos((MOST_DEGREES * Math.PI) / 180);

/** The direction of each triangle, once as long as its area counts, and once 1 long. */
function facesOf(places: Float32Array, corners: Uint32Array) {
  const weighted = new Float64Array(corners.length);
  const directions = new Float64Array(corners.length);
  for (let face = 0; face < corners.length; face += 3) {
    const a = corners[face]! * 3;
    const b = corners[face + 1]! * 3;
    const c = corners[face + 2]! * 3;
    const ux = places[b]! - places[a]!;
    const uy = places[b + 1]! - places[a + 1]!;
    const uz = places[b + 2]! - places[a + 2]!;
    const vx = places[c]! - places[a]!;
    const vy = places[c + 1]! - places[a + 1]!;
    const vz = places[c + 2]! - places[a + 2]!;
    const x = uy * vz - uz * vy;
    const y = uz * vx - ux * vz;
    const z = ux * vy - uy * vx;
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    weighted[face] = x;
    weighted[face + 1] = y;
    weighted[face + 2] = z;
    directions[face] = x / length;
    directions[face + 1] = y / length;
    directions[face + 2] = z / length;
  }
  return { weighted, directions };
}

/** The corners that lie at each vertex, one vertex after the other. */
function cornersByVertex(corners: Uint32Array, vertexCount: number) {
  const starts = new Uint32Array(vertexCount + 1);
  for (const vertex of corners) starts[vertex + 1]! += 1;
  for (let vertex = 0; vertex < vertexCount; vertex += 1) starts[vertex + 1]! += starts[vertex]!;
  const cornersAt = new Uint32Array(corners.length);
  const free = starts.slice();
  for (const [corner, vertex] of corners.entries()) {
    cornersAt[free[vertex]!] = corner;
    free[vertex]! += 1;
  }
  return { cornersAt, starts };
}

function isEqual(values: Float32Array, a: number, b: number): boolean {
  return (
    values[a] === values[b] && values[a + 1] === values[b + 1] && values[a + 2] === values[b + 2]
  );
}
