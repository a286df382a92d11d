import { type ActiveCells, CORNERS, SIDE, STRIDES } from './cells.ts';
import { BLOCK } from './surface-blocks.ts';
import type { Samples } from './fields.ts';
import { lengthOf } from './vectors.ts';

/** The least cosine between the surface in one of the merged cells and in all of them. */
const LEAST_AGREEMENT = 0.8;

/** What a cube of cells holds of the surface. */
type Content = 'nothing' | 'one vertex' | 'more';

/**
 * Gives cells one vertex whose own lie in one plane, or at most `tolerance` cells off it. Cubes of 2, 4 and 8 cells are
 * merged, and only where the corners of the cube tell the same of the surface as the samples between them: then it stays
 * closed, and nothing grows together.
 */
export function mergeFlatCells(samples: Samples, cells: ActiveCells, tolerance: number): void {
  const cellAt = new Int16Array(SIDE ** 3).fill(-1);
  for (let at = 0; at < cells.count; at++) cellAt[cells.first[at]!] = at;
  merge(0, BLOCK);
  moveLeaders(cells);

  function merge(start: number, size: number): Content {
    if (size === 1) {
      const cell = cellAt[start]!;
      if (cell < 0) return 'nothing';
      return isOneSheet[cells.inside[cell]!] ? 'one vertex' : 'more';
    }
    const half = size / 2;
    let content: Content = 'nothing';
    for (const corner of CORNERS) {
      const part = merge(start + corner * half, half);
      if (part === 'more' || content === 'nothing') content = part;
    }
    if (content !== 'one vertex' || !isToldByCorners(samples, start, half)) {
      return content === 'nothing' ? content : 'more';
    }
    const members = membersOf(cellAt, start, size);
    if (!areFlat(samples, cells, members, tolerance)) return 'more';
    for (const member of members) cells.leaders[member] = members[0]!;
    return 'one vertex';
  }
}

/** The active cells of a cube, in their order. */
function membersOf(cellAt: Int16Array, start: number, size: number): number[] {
  const members: number[] = [];
  for (let k = 0; k < size; k++) {
    for (let j = 0; j < size; j++) {
      const row = start + j * STRIDES[1] + k * STRIDES[2];
      for (let i = 0; i < size; i++) if (cellAt[row + i]! >= 0) members.push(cellAt[row + i]!);
    }
  }
  return members;
}

/**
 * For each set of corners inside, whether these and the others each hang together by edges: then one sheet parts them. Cells
 * that part their outer corners have several sheets, and numbers beyond this list.
 */
const isOneSheet = Array.from(
  { length: 256 },
  (_, inside) => hangTogether(inside) && hangTogether(255 - inside),
);

function hangTogether(corners: number): boolean {
  let reached = corners & -corners;
  for (let last = 0; last !== reached;) {
    last = reached;
    for (let corner = 0; corner < 8; corner++) {
      if (((last >> corner) & 1) === 0) continue;
      for (const step of [1, 2, 4]) reached |= (1 << (corner ^ step)) & corners;
    }
  }
  return reached === corners;
}

/** The samples amid the edges, faces and volume of a cube: their place in halves, and the corners around them. */
const BETWEEN = Array.from({ length: 27 }, (_, at) => {
  const halves = [at % 3, Math.floor(at / 3) % 3, Math.floor(at / 9)];
  const corners = CORNERS.reduce((found, _corner, corner) => {
    const isNear = halves.every((half, axis) => half === 1 || half / 2 === ((corner >> axis) & 1));
    return isNear ? found | (1 << corner) : found;
  }, 0);
  const offset = halves.reduce((sum, half, axis) => sum + half * STRIDES[axis]!, 0);
  return { offset, corners, isCorner: !halves.includes(1) };
}).filter(({ isCorner }) => !isCorner);

/** Whether the corners are parted by one sheet, and each sample between them is on the side of one next to it. */
function isToldByCorners(samples: Samples, start: number, half: number): boolean {
  let inside = 0;
  for (let corner = 0; corner < 8; corner++) {
    if (samples[start + 2 * half * CORNERS[corner]!]! < 0) inside |= 1 << corner;
  }
  if (inside === 0 || inside === 255 || !isOneSheet[inside]) return false;
  return BETWEEN.every(({ offset, corners }) => {
    const isInside = samples[start + half * offset]! < 0;
    return ((isInside ? inside : ~inside) & corners) !== 0;
  });
}

function areFlat(
  samples: Samples,
  { first, vertices, xs, ys, zs }: ActiveCells,
  members: readonly number[],
  tolerance: number,
): boolean {
  const slopes = members.map((member) => slopeAt(samples, first[member]!));
  const sum = [0, 0, 0, 0, 0, 0];
  members.forEach((member, at) => {
    const vertex = vertices[member]!;
    [...slopes[at]!, xs[vertex]!, ys[vertex]!, zs[vertex]!].forEach((one, i) => (sum[i]! += one));
  });
  const length = lengthOf(sum[0]!, sum[1]!, sum[2]!);
  const [nx, ny, nz] = [sum[0]! / length, sum[1]! / length, sum[2]! / length];
  const height = (nx * sum[3]! + ny * sum[4]! + nz * sum[5]!) / members.length;
  return members.every((member, at) => {
    const [x, y, z] = slopes[at]!;
    const vertex = vertices[member]!;
    const away = nx * xs[vertex]! + ny * ys[vertex]! + nz * zs[vertex]! - height;
    return Math.abs(away) <= tolerance && nx * x + ny * y + nz * z >= LEAST_AGREEMENT;
  });
}

/** The direction in which the field rises in a cell. */
function slopeAt(samples: Samples, at: number): readonly [number, number, number] {
  const slope = [0, 0, 0];
  for (let corner = 0; corner < 8; corner++) {
    const value = samples[at + CORNERS[corner]!]!;
    for (let axis = 0; axis < 3; axis++) slope[axis]! += (corner >> axis) & 1 ? value : -value;
  }
  const [x, y, z] = slope as [number, number, number];
  const length = lengthOf(x, y, z) || 1;
  return [x / length, y / length, z / length];
}

/** Puts each shared vertex amid those that it stands for. */
function moveLeaders({ count, leaders, vertices, xs, ys, zs }: ActiveCells): void {
  const shares = new Uint16Array(count);
  for (let cell = 0; cell < count; cell++) {
    const leader = leaders[cell]!;
    shares[leader]!++;
    if (leader === cell) continue;
    for (const axis of [xs, ys, zs]) axis[vertices[leader]!]! += axis[vertices[cell]!]!;
  }
  for (let cell = 0; cell < count; cell++) {
    if (shares[cell]! < 2) continue;
    for (const axis of [xs, ys, zs]) axis[vertices[cell]!]! /= shares[cell]!;
  }
}
