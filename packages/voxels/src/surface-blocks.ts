import type { Body } from './body.ts';
import { GranulithError, invalid } from './error.ts';
import { Tape } from './tape.ts';

/** Cells along each edge of a block. */
export const BLOCK = 8;

/**
 * Samples lie amid the multiples of the voxel size. Most faces are drawn on such multiples, and a face half-way between
 * two samples loses least of its edges.
 */
export const FIRST_SAMPLE = 0.5;

/** About 17 million vertices; a mesh of more wouldn't fit into the memory of an ordinary machine. */
const MAX_BLOCKS = 262_144;

/**
 * The blocks that the surface may pass, and how they are numbered: by z, then y, then x. Cells are counted from the
 * world's origin, so that cropping a body doesn't move the samples of what is left.
 */
export interface SurfaceBlocks {
  /** Rising. */
  readonly numbers: Float64Array;
  readonly first: readonly number[];
  readonly counts: readonly number[];
}

/** Halves space again and again, and leaves out each cube whose centre is farther from the surface than its corners. */
export function findSurfaceBlocks(body: Body, voxelSize: number): SurfaceBlocks {
  const { min, max } = body.bounds;
  if (![...min, ...max].every(Number.isFinite)) {
    throw invalid('The body has no end. Intersect it with a box or another bounded body.');
  }
  const edge = BLOCK * voxelSize;
  const first = min.map((from) => Math.floor((from - 2 * voxelSize) / edge));
  const counts = max.map((to, axis) => Math.floor((to + voxelSize) / edge) + 1 - first[axis]!);
  const numbers: number[] = [];
  if (counts.some((count) => count <= 0)) return { numbers: new Float64Array(), first, counts };
  if (counts[0]! * counts[1]! * counts[2]! > Number.MAX_SAFE_INTEGER) throw tooLarge(voxelSize);

  const tape = new Tape(body, 2);
  const centres = [0, 1, 2].map(() => new Float64Array(2)) as [
    Float64Array,
    Float64Array,
    Float64Array,
  ];
  let size = 2;
  while (size < Math.max(...counts)) size *= 2;
  visit(0, 0, 0, size / 2);
  return { numbers: Float64Array.from(numbers).toSorted(), first, counts };

  /** Looks at the eight cubes of `half` blocks that begin at this one. */
  function visit(x: number, y: number, z: number, half: number): void {
    [x, y, z].forEach((start, axis) => {
      const origin = (first[axis]! + start) * edge + FIRST_SAMPLE * voxelSize;
      centres[axis]![0] = origin + (half * edge) / 2;
      centres[axis]![1] = origin + half * edge * 1.5;
    });
    // From centre to corner, and a little for rounding.
    const reach = (Math.sqrt(3) / 2) * half * edge * 1.000_001;
    const near = Array.from(tape.evaluate(...centres), (value) => Math.abs(value) <= reach);
    for (let child = 0; child < 8; child++) {
      const [i, j, k] = [child & 1, (child >> 1) & 1, child >> 2];
      const [cx, cy, cz] = [x + i * half, y + j * half, z + k * half];
      if (!near[child] || cx >= counts[0]! || cy >= counts[1]! || cz >= counts[2]!) continue;
      if (half > 1) visit(cx, cy, cz, half / 2);
      else if (numbers.push((cz * counts[1]! + cy) * counts[0]! + cx) > MAX_BLOCKS) {
        throw tooLarge(voxelSize);
      }
    }
  }
}

function tooLarge(voxelSize: number): GranulithError {
  return new GranulithError(
    'GRANU_MESH_TOO_LARGE',
    `The body is too large for voxels of ${voxelSize} mm. Choose a larger voxelSize or a smaller body.`,
  );
}
