import { BLOCK } from './surface-blocks.ts';
import { PARTS_OUTER, PATCHES, PINCHED_FACES } from './cell-patches.ts';
import type { Samples } from './fields.ts';

// A block of 8³ cells has 9 samples along each edge: neighbours both take those of their common face.
export const SIDE = BLOCK + 1;
export const STRIDES = [1, SIDE, SIDE * SIDE] as const;
export const CELLS = BLOCK ** 3;

/** How far each corner of a cell lies from its first one in the samples. Bits 0, 1 and 2 of a corner are x, y and z. */
export const CORNERS = Array.from({ length: 8 }, (_, corner) =>
  STRIDES.reduce((sum, stride, axis) => sum + ((corner >> axis) & 1) * stride, 0),
);

/** Two sheets of the surface may pass a cell, and sometimes more. */
export const MOST_PATCHES = 4;

/** The cells of a block that the surface passes, in the order of their samples. */
export interface ActiveCells {
  count: number;
  /** Where the first corner of each is among the samples. */
  readonly first: Uint16Array;
  /** Which corners are inside the body, as an index of `PATCHES`. */
  readonly inside: Uint16Array;
  /** Where the vertices of each begin in the lists below: one for each patch of the surface in it. */
  readonly vertices: Uint16Array;
  /** The cell whose vertices each one takes: an earlier one, or itself. */
  readonly leaders: Uint16Array;
  /** Whether the vertex of each lies on an edge of the body. */
  readonly sharp: Uint8Array;
  /** The vertices, counted in cells from the block's first sample. */
  readonly xs: Float64Array;
  readonly ys: Float64Array;
  readonly zs: Float64Array;
}

export function createActiveCells(): ActiveCells {
  return {
    count: 0,
    first: new Uint16Array(CELLS),
    inside: new Uint16Array(CELLS),
    vertices: new Uint16Array(CELLS + 1),
    leaders: new Uint16Array(CELLS),
    sharp: new Uint8Array(CELLS),
    xs: new Float64Array(MOST_PATCHES * CELLS),
    ys: new Float64Array(MOST_PATCHES * CELLS),
    zs: new Float64Array(MOST_PATCHES * CELLS),
  };
}

/**
 * Whether the square between four cells is halved from the second to the fourth, and not from the first to the third: the
 * body's edge leads there, and would get a nick otherwise. Each cell is given by whether its vertex is sharp.
 */
export function isHalvedAcross(a: number, b: number, c: number, d: number): boolean {
  return b === 1 && d === 1 && (a === 0 || c === 0);
}

/**
 * How near to the ends of its edge a cut may lie, in cells. Where a sample lies on the surface, all cells around it would
 * have their vertices there otherwise, and triangles without area between them.
 */
const LEAST_PART = 0.001;

export function offEnds(part: number): number {
  return Math.min(Math.max(part, LEAST_PART), 1 - LEAST_PART);
}

/** Which corners are inside of a cell beyond the block; it is named by its place from the block's first one. */
export type FindCornersBeyond = (i: number, j: number, k: number) => number;

const [RIGHT, BACK, UP, BACK_UP] = [CORNERS[1]!, CORNERS[2]!, CORNERS[4]!, CORNERS[6]!];

/** Finds the cells that the surface passes, with a vertex for each of its patches there. */
export function findActiveCells(
  samples: Samples,
  cells: ActiveCells,
  findCornersBeyond: FindCornersBeyond,
): void {
  cells.count = 0;
  for (let k = 0; k < BLOCK; k++) {
    for (let j = 0; j < BLOCK; j++) {
      const row = j * SIDE + k * SIDE * SIDE;
      let inside = leftSide(samples, row) << 1;
      for (let i = 0; i < BLOCK; i++) {
        const at = row + i;
        // What was right of the last cell is left of this one.
        inside = ((inside >> 1) & 0b0101_0101) | (leftSide(samples, at + RIGHT) << 1);
        if (inside === 0 || inside === 255) continue;
        const isPinched = PINCHED_FACES[inside]! >= 0 && meetsPinched(inside, i, j, k);
        addCell(samples, cells, at, isPinched ? inside | PARTS_OUTER : inside, i, j, k);
      }
    }
  }

  /** Whether the cell beyond a pinched face is pinched there, too. */
  function meetsPinched(inside: number, i: number, j: number, k: number): boolean {
    const face = PINCHED_FACES[inside]!;
    const next: [number, number, number] = [i, j, k];
    next[face >> 1]! += (face & 1) === 1 ? 1 : -1;
    const isBeyond = next.some((place) => place < 0 || place >= BLOCK);
    const corners = isBeyond
      ? findCornersBeyond(...next)
      : cornersInside(samples, next[0] + next[1] * STRIDES[1] + next[2] * STRIDES[2]);
    return PINCHED_FACES[corners] === (face ^ 1);
  }
}

function cornersInside(samples: Samples, at: number): number {
  return leftSide(samples, at) | (leftSide(samples, at + RIGHT) << 1);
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
  const cell = cells.count++;
  const patches = PATCHES[inside]!;
  const vertices = cells.vertices[cell]!;
  for (let patch = 0; patch < patches.length; patch++) {
    const edges = patches[patch]!;
    let x = 0;
    let y = 0;
    let z = 0;
    for (let edge = 0; edge < edges.length; edge++) {
      const { corner, axis } = edges[edge]!;
      const from = at + CORNERS[corner]!;
      const part = offEnds(samples[from]! / (samples[from]! - samples[from + STRIDES[axis]!]!));
      x += axis === 0 ? part : corner & 1;
      y += axis === 1 ? part : (corner >> 1) & 1;
      z += axis === 2 ? part : corner >> 2;
    }
    cells.xs[vertices + patch] = i + x / edges.length;
    cells.ys[vertices + patch] = j + y / edges.length;
    cells.zs[vertices + patch] = k + z / edges.length;
  }
  cells.first[cell] = at;
  cells.inside[cell] = inside;
  cells.leaders[cell] = cell;
  cells.sharp[cell] = 0;
  cells.vertices[cell + 1] = vertices + patches.length;
}
