import { BLOCK } from './surface-blocks.ts';
import type { Samples } from './fields.ts';

// A block of 8³ cells has 9 samples along each edge: neighbours both take those of their common face.
export const SIDE = BLOCK + 1;
export const STRIDES = [1, SIDE, SIDE * SIDE] as const;
export const CELLS = BLOCK ** 3;

/** How far each corner of a cell lies from its first one in the samples. Bits 0, 1 and 2 of a corner are x, y and z. */
export const CORNERS = Array.from({ length: 8 }, (_, corner) =>
  STRIDES.reduce((sum, stride, axis) => sum + ((corner >> axis) & 1) * stride, 0),
);

interface Edge {
  readonly from: number;
  readonly axis: number;
  /** Of its first corner. */
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

const EDGES: readonly Edge[] = Array.from({ length: 24 }, (_, edge) => {
  const [corner, axis] = [Math.floor(edge / 3), edge % 3];
  return {
    corner,
    from: CORNERS[corner]!,
    axis,
    x: corner & 1,
    y: (corner >> 1) & 1,
    z: corner >> 2,
  };
}).filter(({ corner, axis }) => ((corner >> axis) & 1) === 0);

/** For each set of corners inside the body, the edges that leave it. */
const CROSSED_EDGES = Array.from({ length: 256 }, (_, inside) =>
  EDGES.filter(({ from, axis }) => {
    const corner = CORNERS.indexOf(from);
    return ((inside >> corner) & 1) !== ((inside >> (corner | (1 << axis))) & 1);
  }),
);

/** The cells of a block that the surface passes, in the order of their samples. */
export interface ActiveCells {
  count: number;
  /** Where the first corner of each is among the samples. */
  readonly first: Uint16Array;
  /** Which corners are inside the body. */
  readonly inside: Uint8Array;
  /** The vertices, counted in cells from the block's first sample. */
  readonly xs: Float64Array;
  readonly ys: Float64Array;
  readonly zs: Float64Array;
  /** The cell whose vertex each one takes: an earlier one, or itself. */
  readonly leaders: Uint16Array;
}

export function createActiveCells(): ActiveCells {
  return {
    count: 0,
    first: new Uint16Array(CELLS),
    inside: new Uint8Array(CELLS),
    xs: new Float64Array(CELLS),
    ys: new Float64Array(CELLS),
    zs: new Float64Array(CELLS),
    leaders: new Uint16Array(CELLS),
  };
}

const [RIGHT, BACK, UP, BACK_UP] = [CORNERS[1]!, CORNERS[2]!, CORNERS[4]!, CORNERS[6]!];

/** Finds the cells that the surface passes, with one vertex for each. */
export function findActiveCells(samples: Samples, cells: ActiveCells): void {
  cells.count = 0;
  for (let k = 0; k < BLOCK; k++) {
    for (let j = 0; j < BLOCK; j++) {
      const row = j * SIDE + k * SIDE * SIDE;
      let inside = leftSide(samples, row) << 1;
      for (let i = 0; i < BLOCK; i++) {
        const at = row + i;
        // What was right of the last cell is left of this one.
        inside = ((inside >> 1) & 0b0101_0101) | (leftSide(samples, at + RIGHT) << 1);
        if (inside !== 0 && inside !== 255) addCell(samples, cells, at, inside, i, j, k);
      }
    }
  }
}

/** Which of a cell's left corners are inside. */
function leftSide(samples: Samples, at: number): number {
  return (
    (samples[at]! < 0 ? 1 : 0) |
    (samples[at + BACK]! < 0 ? 4 : 0) |
    (samples[at + UP]! < 0 ? 16 : 0) |
    (samples[at + BACK_UP]! < 0 ? 64 : 0)
  );
}

function addCell(
  samples: Samples,
  cells: ActiveCells,
  at: number,
  inside: number,
  i: number,
  j: number,
  k: number,
): void {
  let x = 0;
  let y = 0;
  let z = 0;
  const edges = CROSSED_EDGES[inside]!;
  for (let edge = 0; edge < edges.length; edge++) {
    const crossed = edges[edge]!;
    const start = samples[at + crossed.from]!;
    const part = start / (start - samples[at + crossed.from + STRIDES[crossed.axis]!]!);
    x += crossed.axis === 0 ? part : crossed.x;
    y += crossed.axis === 1 ? part : crossed.y;
    z += crossed.axis === 2 ? part : crossed.z;
  }
  const cell = cells.count++;
  cells.first[cell] = at;
  cells.inside[cell] = inside;
  cells.xs[cell] = i + x / edges.length;
  cells.ys[cell] = j + y / edges.length;
  cells.zs[cell] = k + z / edges.length;
  cells.leaders[cell] = cell;
}
