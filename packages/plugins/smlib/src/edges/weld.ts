export interface Triangles {
  /** x, y and z of each vertex. */
  readonly vertices: ArrayLike<number>;
  readonly triangles: ArrayLike<number>;
}

export interface WeldedMesh {
  /** x, y and z of each distinct point, in the order of their first use. */
  readonly points: readonly number[];
  /** For each corner of a triangle its point. */
  readonly corners: Uint32Array;
}

/** Finds the vertices that are one point. Faces have vertices of their own, which are equal where faces meet. */
export function weld({ vertices, triangles }: Triangles): WeldedMesh {
  const ids = new Map<string, number>();
  const points: number[] = [];
  const idOf = new Uint32Array(vertices.length / 3);
  for (let vertex = 0; vertex < idOf.length; vertex += 1) {
    const x = vertices[vertex * 3]!;
    const y = vertices[vertex * 3 + 1]!;
    const z = vertices[vertex * 3 + 2]!;
    const key = `${x},${y},${z}`; // the same for 0 and -0
    const known = ids.get(key);
    idOf[vertex] = known ?? ids.size;
    if (known !== undefined) continue;
    ids.set(key, ids.size);
    points.push(x, y, z);
  }
  return { points, corners: Uint32Array.from(triangles, (vertex) => idOf[vertex]!) };
}

/** For each point that lies on a border, the points that the border leads to from there. */
export type BoundaryAdjacency = ReadonlyMap<number, readonly number[]>;

/** Finds the sides of triangles that lie between two faces or at the rim of the mesh. */
export function boundaryAdjacency(
  corners: ArrayLike<number>,
  /** For each triangle its face. */
  owners: ArrayLike<number>,
  pointCount: number,
): BoundaryAdjacency {
  const slots = new Map<number, number>();
  const ends = new Uint32Array(corners.length * 2);
  const firstOwners = new Int32Array(corners.length);
  const uses = new Uint32Array(corners.length);
  const isMixed = new Uint8Array(corners.length);
  for (let corner = 0; corner < corners.length; corner += 1) {
    const from = corners[corner]!;
    const to = corners[corner % 3 === 2 ? corner - 2 : corner + 1]!;
    if (from === to) continue;
    const owner = owners[Math.floor(corner / 3)]!;
    const key = Math.min(from, to) * pointCount + Math.max(from, to);
    const known = slots.get(key);
    const slot = known ?? slots.size;
    if (known === undefined) {
      slots.set(key, slot);
      ends.set([from, to], slot * 2);
      firstOwners[slot] = owner;
    } else if (firstOwners[slot] !== owner) {
      isMixed[slot] = 1;
    }
    uses[slot]! += 1;
  }

  const adjacency = new Map<number, number[]>();
  const link = (from: number, to: number) => adjacency.getOrInsertComputed(from, () => []).push(to);
  for (let slot = 0; slot < slots.size; slot += 1) {
    if (isMixed[slot] === 0 && uses[slot] !== 1) continue;
    const from = ends[slot * 2]!;
    const to = ends[slot * 2 + 1]!;
    link(from, to);
    link(to, from);
  }
  return adjacency;
}
