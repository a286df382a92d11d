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

const EMPTY = -1;

/** Finds the vertices that are one point. Faces have vertices of their own, which are equal where faces meet. */
export function weld({ vertices, triangles }: Triangles): WeldedMesh {
  const count = vertices.length / 3;
  const points: number[] = [];
  const idOf = new Uint32Array(count);
  // A hash table of point ids: texts as keys would take most of the time that drawing edges does.
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 1))).fill(EMPTY);
  const words = new Int32Array(6);
  const coordinates = new Float64Array(words.buffer);
  for (let vertex = 0; vertex < count; vertex += 1) {
    const x = (coordinates[0] = vertices[vertex * 3]! + 0); // never -0
    const y = (coordinates[1] = vertices[vertex * 3 + 1]! + 0);
    const z = (coordinates[2] = vertices[vertex * 3 + 2]! + 0);
    let slot = hashOf(words) & (table.length - 1);
    for (; table[slot] !== EMPTY; slot = (slot + 1) & (table.length - 1)) {
      const at = table[slot]! * 3;
      if (points[at] === x && points[at + 1] === y && points[at + 2] === z) break;
    }
    if (table[slot] === EMPTY) {
      table[slot] = points.length / 3;
      points.push(x, y, z);
    }
    idOf[vertex] = table[slot]!;
  }
  return { points, corners: Uint32Array.from(triangles, (vertex) => idOf[vertex]!) };
}

function hashOf(words: Int32Array): number {
  const x = Math.imul(words[0]! ^ words[1]!, 73_856_093);
  const y = Math.imul(words[2]! ^ words[3]!, 19_349_663);
  const z = Math.imul(words[4]! ^ words[5]!, 83_492_791);
  const hash = x ^ y ^ z;
  return hash ^ (hash >>> 15);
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
