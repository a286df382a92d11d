export interface Triangles {
  /** x, y and z of each vertex. */
  readonly vertices: ArrayLike<number>;
  readonly triangles: ArrayLike<number>;
}

export interface WeldedMesh {
  /** x, y and z of each distinct point, in the order of their first use. */
  readonly points: readonly number[];
  /** The point of each corner of a triangle. */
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

/** The points that a border leads to, for each point that lies on one. */
export type BoundaryAdjacency = ReadonlyMap<number, readonly number[]>;

/** Finds the sides of triangles that lie between two faces or at the rim of the mesh. */
export function boundaryAdjacency(
  corners: ArrayLike<number>,
  /** The face of each triangle. */
  owners: ArrayLike<number>,
): BoundaryAdjacency {
  const sides = numberSides(corners);
  const firstOwners = new Int32Array(sides.count);
  const uses = new Uint32Array(sides.count);
  const isMixed = new Uint8Array(sides.count);
  for (let corner = 0; corner < corners.length; corner += 1) {
    const side = sides.numbers[corner]!;
    if (side === EMPTY) continue;
    const owner = owners[Math.floor(corner / 3)]!;
    if (uses[side] === 0) firstOwners[side] = owner;
    else if (firstOwners[side] !== owner) isMixed[side] = 1;
    uses[side]! += 1;
  }

  const adjacency = new Map<number, number[]>();
  const link = (from: number, to: number) => adjacency.getOrInsertComputed(from, () => []).push(to);
  for (let side = 0; side < sides.count; side += 1) {
    if (isMixed[side] === 0 && uses[side] !== 1) continue;
    const from = sides.ends[side * 2]!;
    const to = sides.ends[side * 2 + 1]!;
    link(from, to);
    link(to, from);
  }
  return adjacency;
}

interface Sides {
  readonly count: number;
  /** The side that starts at each corner, or `EMPTY` where it has no length. */
  readonly numbers: Int32Array;
  /** The two points of each side. */
  readonly ends: Uint32Array;
}

/** Sides between the same two points have one number. */
function numberSides(corners: ArrayLike<number>): Sides {
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * corners.length + 1))).fill(EMPTY);
  const numbers = new Int32Array(corners.length).fill(EMPTY);
  const ends = new Uint32Array(corners.length * 2);
  let count = 0;
  for (let corner = 0; corner < corners.length; corner += 1) {
    const from = corners[corner]!;
    const to = corners[corner % 3 === 2 ? corner - 2 : corner + 1]!;
    if (from === to) continue;
    const low = Math.min(from, to);
    const high = Math.max(from, to);
    const hash = Math.imul(low, 73_856_093) ^ Math.imul(high, 19_349_663);
    let slot = (hash ^ (hash >>> 15)) & (table.length - 1);
    for (; table[slot] !== EMPTY; slot = (slot + 1) & (table.length - 1)) {
      const at = table[slot]! * 2;
      if (ends[at] === low && ends[at + 1] === high) break;
    }
    if (table[slot] === EMPTY) {
      table[slot] = count;
      ends[count * 2] = low;
      ends[count * 2 + 1] = high;
      count += 1;
    }
    numbers[corner] = table[slot]!;
  }
  return { count, numbers, ends };
}
