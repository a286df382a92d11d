import { COMMON_EDGES, UNKNOWN } from './cell-patches.ts';
import { SIDE, STRIDES } from './cells.ts';
import { BLOCK, type Layers, type Layout } from './surface-blocks.ts';

/** The vertices in a block's cells, with a margin for the cells before them in each direction. */
export interface CellVertices {
  /** The number of the first vertex in each cell. */
  readonly numbers: Uint32Array;
  /** Which corners of each cell are inside: with `PATCH_AT` that tells which of its vertices belongs to an edge. */
  readonly inside: Uint16Array;
  /** Whether the vertex in each cell lies on an edge of the body; not told of the layer below. */
  readonly sharp: Uint8Array;
}

/** A layer of cells between two blocks, one above the other, with its margin. */
export const FACE = SIDE * SIDE;

/** From this number on, a vertex stands for one of the layers below, which others may be meshing at the same time. */
export const BELOW = 0x8000_0000;

/** What joins the mesh of some layers to those of their neighbours. */
export interface Seams {
  /**
   * The blocks of the lowest layer. Vertex `BELOW + 4 * (81 * place + cell) + edge` lies in that cell under the block at
   * that place, where the surface cuts one of the `COMMON_EDGES`.
   */
  readonly below: readonly number[];
  /** The vertices in the topmost cells, by the number of their block. */
  readonly above: ReadonlyMap<number, Omit<CellVertices, 'sharp'>>;
}

/** Remembers the vertices of the last layer of blocks, for those that come after them. */
export class PassedBlocks {
  readonly #layers: Layers;
  /** The steps from a block's number to that of the next along x, y and z. */
  readonly #steps: readonly [number, number, number];
  readonly #passed = new Map<number, CellVertices>();
  readonly #spare: CellVertices[] = [];
  readonly #below: number[] = [];
  readonly #above = new Map<number, Omit<CellVertices, 'sharp'>>();

  constructor({ counts }: Layout, layers: Layers) {
    this.#layers = layers;
    this.#steps = [1, counts[0], counts[0] * counts[1]];
  }

  get bytes(): number {
    return (this.#passed.size + this.#spare.length) * 7 * SIDE ** 3;
  }

  /** The vertices at the borders to other layers. To be called when all blocks have been left. */
  get seams(): Seams {
    return { below: this.#below, above: this.#above };
  }

  /** Room for a block's vertices, whose margins hold those of its neighbours. Blocks come in the order of their numbers. */
  enter(number: number, place: readonly [number, number, number]): CellVertices {
    for (const [old, vertices] of this.#passed) {
      if (old >= number - this.#steps[2]) break;
      this.#spare.push(vertices);
      this.#passed.delete(old);
    }
    const vertices = this.#spare.pop() ?? {
      numbers: new Uint32Array(SIDE ** 3),
      inside: new Uint16Array(SIDE ** 3),
      sharp: new Uint8Array(SIDE ** 3),
    };
    this.#steps.forEach((step, axis) => {
      const before = place[axis]! > 0 && this.#passed.get(number - step);
      if (before) copyLastFace(before, vertices, axis);
    });
    // Others may be meshing the layer below, and the mesh must not depend on that.
    vertices.sharp.fill(0, 0, FACE);
    if (place[2] === this.#layers.from && place[2] > 0) {
      const start = FACE * (this.#below.push(number) - 1);
      for (let cell = 0; cell < FACE; cell++) {
        vertices.numbers[cell] = BELOW + COMMON_EDGES.length * (start + cell);
        vertices.inside[cell] = UNKNOWN;
      }
    }
    this.#passed.set(number, vertices);
    return vertices;
  }

  leave(number: number, place: readonly [number, number, number]): void {
    if (place[2] !== this.#layers.to - 1) return;
    const { numbers, inside } = this.#passed.get(number)!;
    this.#above.set(number, { numbers: numbers.slice(-FACE), inside: inside.slice(-FACE) });
  }
}

/** What the block before has in its last cells along an axis becomes this block's margin there. */
function copyLastFace(from: CellVertices, to: CellVertices, axis: number): void {
  const along = STRIDES[(axis + 1) % 3]!;
  const across = STRIDES[(axis + 2) % 3]!;
  const last = BLOCK * STRIDES[axis]!;
  for (let i = 0; i < SIDE; i++) {
    for (let j = 0; j < SIDE; j++) {
      const at = i * along + j * across;
      to.numbers[at] = from.numbers[at + last]!;
      to.inside[at] = from.inside[at + last]!;
      to.sharp[at] = from.sharp[at + last]!;
    }
  }
}
