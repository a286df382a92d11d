import { PATCH_AT } from './cell-patches.ts';
import { type ActiveCells, CORNERS, isHalvedAcross, SIDE, STRIDES } from './cells.ts';

const NONE = -1;

/** Less than this, in cubic voxels, is a touch and no crossing. */
const LEAST_VOLUME = 1e-7;

/** A vertex that was moved onto an edge of the body: its cell, and where it lay before. */
export interface MovedVertex {
  readonly cell: number;
  readonly from: readonly [number, number, number];
}

/** Puts moved vertices back whose triangles cross others of their block. */
export class CrossingCheck {
  readonly #cellAt = new Int16Array(SIDE ** 3).fill(NONE);

  get bytes(): number {
    return 2 * SIDE ** 3;
  }

  /** The moved vertices are named by their place in the lists of the cells. */
  putBack(cells: ActiveCells, moved: Map<number, MovedVertex>): void {
    while (moved.size > 0) {
      // Each vertex that goes back may turn the diagonals of the squares around it.
      const crossing = findCrossing(cells, this.#findTriangles(cells), moved);
      if (crossing.size === 0) return;
      for (const vertex of crossing) {
        const { cell, from } = moved.get(vertex)!;
        [cells.xs[vertex], cells.ys[vertex], cells.zs[vertex]] = from;
        cells.sharp[cell] = 0;
        moved.delete(vertex);
      }
    }
  }

  /** Three vertices for each triangle that lies between cells of this block alone. */
  #findTriangles(cells: ActiveCells): number[] {
    const { first, inside, vertices, sharp } = cells;
    const margin = CORNERS[7]!;
    const cellAt = this.#cellAt.fill(NONE);
    const triangles: number[] = [];
    const vertexOf = (cell: number, edge: number) =>
      vertices[cell]! + PATCH_AT[12 * inside[cell]! + edge]!;
    for (let c = 0; c < cells.count; c++) {
      const at = first[c]! + margin;
      cellAt[at] = c;
      for (let axis = 0; axis < 3; axis++) {
        if (((inside[c]! >> (1 << axis)) & 1) === (inside[c]! & 1)) continue;
        const along = STRIDES[(axis + 1) % 3]!;
        const across = STRIDES[(axis + 2) % 3]!;
        const [a, b, d] = [cellAt[at - along - across]!, cellAt[at - across]!, cellAt[at - along]!];
        if (a === NONE || b === NONE || d === NONE) continue;
        const edge = 4 * axis;
        const [atA, atB] = [vertexOf(a, edge + 3), vertexOf(b, edge + 2)];
        const [atC, atD] = [vertexOf(c, edge), vertexOf(d, edge + 1)];
        if (isHalvedAcross(sharp[a]!, sharp[b]!, sharp[c]!, sharp[d]!)) {
          triangles.push(atB, atC, atD, atB, atD, atA);
        } else {
          triangles.push(atA, atB, atC, atA, atC, atD);
        }
      }
    }
    return triangles;
  }
}

/** The moved vertices of all triangles that cross another one. */
function findCrossing(
  cells: ActiveCells,
  triangles: readonly number[],
  moved: ReadonlyMap<number, MovedVertex>,
): Set<number> {
  const crossing = new Set<number>();
  const lists = [cells.xs, cells.ys, cells.zs];
  const boxes = new Float64Array(2 * triangles.length);
  for (let at = 0; at < triangles.length; at += 3) {
    for (let axis = 0; axis < 3; axis++) {
      const list = lists[axis]!;
      const [a, b, c] = [
        list[triangles[at]!]!,
        list[triangles[at + 1]!]!,
        list[triangles[at + 2]!]!,
      ];
      boxes[2 * at + axis] = Math.min(a, b, c);
      boxes[2 * at + 3 + axis] = Math.max(a, b, c);
    }
  }
  const isMoved = (at: number) =>
    moved.has(triangles[at]!) || moved.has(triangles[at + 1]!) || moved.has(triangles[at + 2]!);
  for (let one = 0; one < triangles.length; one += 3) {
    if (!isMoved(one)) continue;
    for (let other = 0; other < triangles.length; other += 3) {
      if (other === one || !overlap(boxes, 2 * one, 2 * other)) continue;
      if (!pierces(cells, triangles, one, other) && !pierces(cells, triangles, other, one))
        continue;
      for (const start of [one, other]) {
        for (let at = start; at < start + 3; at++) {
          if (moved.has(triangles[at]!)) crossing.add(triangles[at]!);
        }
      }
    }
  }
  return crossing;
}

function overlap(boxes: Float64Array, one: number, other: number): boolean {
  for (let axis = 0; axis < 3; axis++) {
    if (boxes[one + axis]! > boxes[other + 3 + axis]!) return false;
    if (boxes[other + axis]! > boxes[one + 3 + axis]!) return false;
  }
  return true;
}

/** Whether a side of one triangle passes through another that it has no vertex in common with. */
function pierces(
  cells: ActiveCells,
  triangles: readonly number[],
  one: number,
  other: number,
): boolean {
  const [a, b, c] = [triangles[other]!, triangles[other + 1]!, triangles[other + 2]!];
  for (let side = 0; side < 3; side++) {
    const p = triangles[one + side]!;
    const q = triangles[one + ((side + 1) % 3)]!;
    if (p === a || p === b || p === c || q === a || q === b || q === c) continue;
    if (sideOf(cells, p, a, b, c) * sideOf(cells, q, a, b, c) >= 0) continue;
    const turn = sideOf(cells, p, q, a, b);
    if (turn !== 0 && turn === sideOf(cells, p, q, b, c) && turn === sideOf(cells, p, q, c, a)) {
      return true;
    }
  }
  return false;
}

/** The sign of the volume between four vertices. */
function sideOf({ xs, ys, zs }: ActiveCells, a: number, b: number, c: number, d: number): number {
  const [x, y, z] = [xs[a]!, ys[a]!, zs[a]!];
  const [bx, by, bz] = [xs[b]! - x, ys[b]! - y, zs[b]! - z];
  const [cx, cy, cz] = [xs[c]! - x, ys[c]! - y, zs[c]! - z];
  const [dx, dy, dz] = [xs[d]! - x, ys[d]! - y, zs[d]! - z];
  const volume = bx * (cy * dz - cz * dy) + by * (cz * dx - cx * dz) + bz * (cx * dy - cy * dx);
  return Math.abs(volume) < LEAST_VOLUME ? 0 : Math.sign(volume);
}
