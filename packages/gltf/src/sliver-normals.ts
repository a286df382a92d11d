const NONE = -1;

/** Of the mesh's size. Booleans leave triangles so low that the rounding of their corners decides where they face. */
const LEAST_HEIGHT = 2e-5;

interface Mesh {
  readonly positions: Float32Array;
  readonly corners: Uint32Array;
  /** The numbers of its edges, by corners. */
  readonly edges: Uint32Array;
}

/** A side of a sliver: the corner where it begins, and whether it is the longest. */
type Side = readonly [corner: number, isLongest: boolean];

/**
 * Lets triangles without a height to speak of face as the one beyond their longest side does: otherwise each of their sides
 * would count as a crease. Where slivers lie back to back and none has a proper neighbour there, the next side decides. The
 * shortest one never does: a thin rod of many long facets would get lines all over.
 */
export function faceSlivers(normals: Float64Array, mesh: Mesh): void {
  const slivers = findSlivers(mesh);
  if (slivers.size === 0) return;
  const neighbours = neighboursOf(mesh.edges);
  const byLongest: number[] = [];
  const byNext: number[] = [];
  const offer = ([corner, isLongest]: Side) => (isLongest ? byLongest : byNext).push(corner);
  for (const sides of slivers.values()) {
    for (const side of sides) {
      const neighbour = neighbours[side[0]]!;
      if (neighbour !== NONE && !slivers.has(Math.floor(neighbour / 3))) offer(side);
    }
  }
  for (let corner = byLongest.pop() ?? byNext.pop(); corner !== undefined;) {
    const triangle = Math.floor(corner / 3);
    if (slivers.delete(triangle)) {
      const from = Math.floor(neighbours[corner]! / 3) * 3;
      normals.copyWithin(triangle * 3, from, from + 3);
      for (let own = triangle * 3; own < triangle * 3 + 3; own += 1) {
        const neighbour = neighbours[own]!;
        const sides = slivers.get(Math.floor(neighbour / 3));
        const side = sides?.find(([corner]) => corner === neighbour);
        if (side) offer(side);
      }
    }
    corner = byLongest.pop() ?? byNext.pop();
  }
}

/** The two longer sides of each sliver, by its triangle. */
function findSlivers({ positions, corners }: Mesh): Map<number, readonly Side[]> {
  const least = sizeOf(positions) * LEAST_HEIGHT;
  const slivers = new Map<number, readonly Side[]>();
  for (let corner = 0; corner < corners.length; corner += 3) {
    const a = corners[corner]! * 3;
    const b = corners[corner + 1]! * 3;
    const c = corners[corner + 2]! * 3;
    const lengths = [
      distance(positions, a, b),
      distance(positions, b, c),
      distance(positions, c, a),
    ] as const;
    const longest = Math.max(...lengths);
    if (doubleArea(positions, a, b, c) >= least * longest) continue;
    const first = lengths.indexOf(longest);
    const others = [0, 1, 2].filter((side) => side !== first);
    const next = lengths[others[0]!]! >= lengths[others[1]!]! ? others[0]! : others[1]!;
    slivers.set(corner / 3, [
      [corner + first, true],
      [corner + next, false],
    ]);
  }
  return slivers;
}

/** For each corner, the one of the triangle beyond the side that begins there. */
function neighboursOf(edges: Uint32Array): Int32Array {
  const neighbours = new Int32Array(edges.length).fill(NONE);
  const waiting = new Int32Array(edges.length * 2).fill(NONE);
  for (let corner = 0; corner < edges.length; corner += 1) {
    const edge = edges[corner]!;
    const neighbour = waiting[edge ^ 1]!;
    if (neighbour === NONE) {
      waiting[edge] = corner;
      continue;
    }
    neighbours[corner] = neighbour;
    neighbours[neighbour] = corner;
    waiting[edge ^ 1] = NONE;
  }
  return neighbours;
}

function sizeOf(positions: Float32Array): number {
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  for (let at = 0; at < positions.length; at += 1) {
    const value = positions[at]!;
    if (value < least[at % 3]!) least[at % 3] = value;
    if (value > most[at % 3]!) most[at % 3] = value;
  }
  return Math.hypot(most[0]! - least[0]!, most[1]! - least[1]!, most[2]! - least[2]!);
}

function distance(positions: Float32Array, a: number, b: number): number {
  const x = positions[b]! - positions[a]!;
  const y = positions[b + 1]! - positions[a + 1]!;
  const z = positions[b + 2]! - positions[a + 2]!;
  return Math.sqrt(x * x + y * y + z * z);
}

function doubleArea(positions: Float32Array, a: number, b: number, c: number): number {
  const ux = positions[b]! - positions[a]!;
  const uy = positions[b + 1]! - positions[a + 1]!;
  const uz = positions[b + 2]! - positions[a + 2]!;
  const vx = positions[c]! - positions[a]!;
  const vy = positions[c + 1]! - positions[a + 1]!;
  const vz = positions[c + 2]! - positions[a + 2]!;
  const x = uy * vz - uz * vy;
  const y = uz * vx - ux * vz;
  const z = ux * vy - uy * vx;
  return Math.sqrt(x * x + y * y + z * z);
}
