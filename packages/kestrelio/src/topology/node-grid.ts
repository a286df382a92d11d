import type { Point } from '@zorlen/nurbs-kernel';

interface Entry {
  readonly node: number;
  /** The place of the node's cell in the grid. */
  readonly x: number;
  readonly y: number;
  readonly z: number;
  readonly group: unknown;
}

/**
 * Points that stand for all others within a tolerance. They are kept in cells of that size, so that only the 27 around a
 * point can hold one that is near.
 */
export class NodeGrid {
  readonly nodes: Point[] = [];
  readonly #tolerance: number;
  readonly #size: number;
  /** The entries of each cell, under a number made of it, which other cells may share. */
  readonly #cells = new Map<number, Entry[]>();
  /** Most drawings are flat: then cells above and below needn't be looked at. */
  readonly #heights = new Set<number>();

  constructor(tolerance: number) {
    this.#tolerance = tolerance;
    this.#size = Math.max(tolerance, 1e-12);
  }

  /** The number of the group's first node within the tolerance, or of a new one at this very point. */
  nodeAt(point: Point, group?: unknown): number {
    const x = Math.floor(point[0] / this.#size);
    const y = Math.floor(point[1] / this.#size);
    const z = Math.floor(point[2] / this.#size);
    for (let dx = -1; dx <= 1; dx += 1) {
      for (let dy = -1; dy <= 1; dy += 1) {
        for (let dz = -1; dz <= 1; dz += 1) {
          if (!this.#heights.has(z + dz)) continue;
          const found = this.#findIn(x + dx, y + dy, z + dz, point, group);
          if (found !== undefined) return found;
        }
      }
    }
    this.nodes.push(point);
    const node = this.nodes.length - 1;
    this.#heights.add(z);
    this.#cells.getOrInsertComputed(_cellHash(x, y, z), () => []).push({ node, x, y, z, group });
    return node;
  }

  #findIn(x: number, y: number, z: number, point: Point, group: unknown): number | undefined {
    const entries = this.#cells.get(_cellHash(x, y, z));
    return entries?.find(
      (entry) =>
        entry.x === x &&
        entry.y === y &&
        entry.z === z &&
        entry.group === group &&
        this.#isNear(this.nodes[entry.node]!, point),
    )?.node;
  }

  #isNear(a: Point, b: Point): boolean {
    return Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) <= this.#tolerance;
  }
}

/** A number for a cell, which few others share. */
export const _cellHash = (x: number, y: number, z: number): number =>
  Math.imul(x, 73_856_093) ^ Math.imul(y, 19_349_663) ^ Math.imul(z, 83_492_791);
