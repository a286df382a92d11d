import type { Point } from '@zorlen/nurbs-kernel';

type Cell = readonly [x: number, y: number, z: number];

/**
 * Points that stand for all others within a tolerance. They are kept in cells of that size, so that only the 27 around a
 * point can hold one that is near.
 */
export class NodeGrid {
  readonly nodes: Point[] = [];
  readonly #tolerance: number;
  readonly #size: number;
  /** Under a number made of the cell, which others may share. */
  readonly #cells = new Map<number, (readonly [node: number, cell: Cell])[]>();
  /** Most drawings are flat: then cells above and below needn't be looked at. */
  readonly #heights = new Set<number>();

  constructor(tolerance: number) {
    this.#tolerance = tolerance;
    this.#size = Math.max(tolerance, 1e-12);
  }

  /** The number of the first node within the tolerance, or of a new one at this very point. */
  nodeAt(point: Point): number {
    const [x, y, z] = point.map((part) => Math.floor(part / this.#size)) as [...Cell];
    const heights = [z - 1, z, z + 1].filter((height) => this.#heights.has(height));
    for (let dx = -1; dx <= 1; dx += 1) {
      for (let dy = -1; dy <= 1; dy += 1) {
        for (const height of heights) {
          const found = this.#findIn([x + dx, y + dy, height], point);
          if (found !== undefined) return found;
        }
      }
    }
    this.nodes.push(point);
    const node = this.nodes.length - 1;
    this.#heights.add(z);
    this.#cells.getOrInsertComputed(_cellHash([x, y, z]), () => []).push([node, [x, y, z]]);
    return node;
  }

  #findIn(cell: Cell, point: Point): number | undefined {
    const entries = this.#cells.get(_cellHash(cell));
    return entries?.find(
      ([node, own]) =>
        own[0] === cell[0] &&
        own[1] === cell[1] &&
        own[2] === cell[2] &&
        this.#isNear(this.nodes[node]!, point),
    )?.[0];
  }

  #isNear(a: Point, b: Point): boolean {
    return Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]) <= this.#tolerance;
  }
}

/** A number for a cell, which few others share. */
export const _cellHash = ([x, y, z]: Cell): number =>
  Math.imul(x, 73_856_093) ^ Math.imul(y, 19_349_663) ^ Math.imul(z, 83_492_791);
