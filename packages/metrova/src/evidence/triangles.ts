/*
 * Turns the placed meshes of a GLB file into one indexed triangle list. Each mesh is welded,
 * placed and turned to Z up, and its corners are shifted past the points of the meshes before it.
 * Running totals of points and corners tie the parts together, so a named part is just a range of
 * the corner list.
 */
import { weld, type GlbChunks } from '@zorlen/gltf';
import { placedMeshes, type Matrix } from '@zorlen/model-clients/container';
import type { Vector } from './vectors.ts';

/** Triangles over shared points, in millimetres with Z up. Parts of a model share none. */
export interface Triangles {
  readonly points: Float64Array;
  /** Three points for each triangle, counter-clockwise from outside. */
  readonly corners: Uint32Array;
  readonly parts?: readonly NamedRange[];
}

/** A part of a model, from one of the corners to before another. */
export interface NamedRange {
  readonly name: string;
  /**
   * Counts entries of `corners`, three to a triangle, so a range can be cut out with `subarray` as
   * it is.
   */
  readonly start: number;
  readonly end: number;
}

/** Answers nothing when the file holds triangles that can't be read. */
export function trianglesOf(chunks: GlbChunks): Triangles | undefined {
  const meshes = placedMeshes(chunks);
  if (!meshes) return undefined;
  const points: Float64Array[] = [];
  const corners: Uint32Array[] = [];
  const named: NamedRange[] = [];
  let first = 0;
  let start = 0;
  for (const { name, parts, placement } of meshes) {
    // Welding spans all parts of one mesh, so triangles on both sides of a seam share points,
    // while separate meshes stay apart.
    const { positions, ids } = weld(parts.map((part) => part.positions));
    const placed = place(positions, placement);
    points.push(placed);
    // A mirroring placement turns triangles inside out, which swapping two corners undoes.
    const isMirrored = determinantOf(placement) < 0;
    for (const [part, { indices }] of parts.entries()) {
      corners.push(cornersOf(indices!, ids[part]!, first, isMirrored));
    }
    const end = corners.slice(-parts.length).reduce((sum, { length }) => sum + length, start);
    // A mesh without a name still adds its triangles, and `start` moves past them.
    if (name !== undefined) named.push({ name, start, end });
    start = end;
    first += placed.length / 3;
  }
  return {
    points: joined(points, Float64Array),
    corners: joined(corners, Uint32Array),
    parts: named,
  };
}

export function pointAt({ points }: Triangles, index: number): Vector {
  return [points[index * 3]!, points[index * 3 + 1]!, points[index * 3 + 2]!];
}

/** Triangles without an area are left out. */
function cornersOf(
  indices: ArrayLike<number>,
  idOf: Uint32Array,
  first: number,
  isMirrored: boolean,
): Uint32Array {
  const corners = new Uint32Array(indices.length);
  let length = 0;
  for (let corner = 0; corner + 2 < indices.length; corner += 3) {
    const a = idOf[indices[corner]!]!;
    const b = idOf[indices[corner + (isMirrored ? 2 : 1)]!]!;
    const c = idOf[indices[corner + (isMirrored ? 1 : 2)]!]!;
    // Compares points after welding; three different points on one line are kept.
    if (a === b || b === c || c === a) continue;
    corners[length] = first + a;
    corners[length + 1] = first + b;
    corners[length + 2] = first + c;
    length += 3;
  }
  // A view on the filled front of the array; `joined` copies it later.
  return corners.subarray(0, length);
}

/** GLB files are in metres with Y up. */
function place(positions: Float32Array, m: Matrix): Float64Array {
  const placed = new Float64Array(positions.length);
  for (let at = 0; at < positions.length; at += 3) {
    const [x, y, z] = [positions[at]!, positions[at + 1]!, positions[at + 2]!];
    // The matrix is stored by columns, with the shift in 12 to 14. Unmoved, the point (1, 2, 3)
    // becomes (1000, -3000, 2000). Swapping the axes with one sign changed is a rotation, so it
    // leaves the winding alone.
    placed[at] = 1000 * (m[0]! * x + m[4]! * y + m[8]! * z + m[12]!);
    placed[at + 1] = -1000 * (m[2]! * x + m[6]! * y + m[10]! * z + m[14]!);
    placed[at + 2] = 1000 * (m[1]! * x + m[5]! * y + m[9]! * z + m[13]!);
  }
  return placed;
}

/**
 * Covers the upper 3 × 3 part only, as a shift can't mirror anything.
 */
function determinantOf(m: Matrix): number {
  return (
    m[0]! * (m[5]! * m[10]! - m[9]! * m[6]!) -
    m[4]! * (m[1]! * m[10]! - m[9]! * m[2]!) +
    m[8]! * (m[1]! * m[6]! - m[5]! * m[2]!)
  );
}

function joined<List extends Float64Array | Uint32Array>(
  lists: readonly List[],
  Kind: new (length: number) => List,
): List {
  const all = new Kind(lists.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const list of lists) {
    all.set(list, at);
    at += list.length;
  }
  return all;
}
