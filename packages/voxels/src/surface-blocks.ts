import { type Body, isEndless, TOUCH } from './body.ts';
import { GranulithError, invalid } from './error.ts';
import { type Axes, Evaluator, type Tape, tapeOf } from './tape.ts';

/** Cells along each edge of a block. */
export const BLOCK = 8;

/**
 * Samples lie amid the multiples of the voxel size. Most faces are drawn on such multiples, and a face half-way between
 * two samples loses least of its edges.
 */
export const FIRST_SAMPLE = 0.5;

/** About 17 million vertices; a mesh of more wouldn't fit into the memory of an ordinary machine. */
const MAX_BLOCKS = 262_144;

/** A body on a grid of blocks. It is plain data, which threads are sent. */
export interface Layout {
  readonly tape: Tape;
  readonly voxelSize: number;
  /**
   * The first block along each axis. They are counted from the world's origin, so that cropping a body doesn't move the
   * samples of what is left.
   */
  readonly first: readonly [number, number, number];
  readonly counts: readonly [number, number, number];
}

export function layOut(body: Body, voxelSize: number): Layout {
  const { min, max } = body.bounds;
  if (isEndless(body.bounds)) {
    throw invalid('The body has no end. Intersect it with a box or another bounded body.');
  }
  const edge = BLOCK * voxelSize;
  const first = min.map((from) => Math.floor((from - 2 * voxelSize) / edge));
  const counts = max.map((to, axis) =>
    Math.max(Math.floor((to + voxelSize) / edge) + 1 - first[axis]!, 0),
  );
  if (counts[0]! * counts[1]! * counts[2]! > Number.MAX_SAFE_INTEGER) throw tooLarge(voxelSize);
  return {
    tape: tapeOf(body),
    voxelSize,
    first: first as unknown as Layout['first'],
    counts: counts as unknown as Layout['counts'],
  };
}

/** Some of the layers of blocks, from bottom to top; `to` is the first that isn't one of them. */
export interface Layers {
  readonly from: number;
  readonly to: number;
}

/** A block that the surface may pass. */
export interface SurfaceBlock {
  /** Its place among all blocks around the body: by z, then y, then x. */
  readonly number: number;
  /** What of the body matters in this block. */
  readonly tape: Tape;
}

/**
 * Halves space again and again, and leaves out each cube whose centre is farther from the surface than its corners. The
 * tape gets shorter on the way, so that a lattice of a thousand rods costs little more for each sample than a few.
 */
export function findSurfaceBlocks(
  { tape, voxelSize, first, counts }: Layout,
  layers: Layers,
): { readonly blocks: readonly SurfaceBlock[]; readonly bytes: number } {
  const edge = BLOCK * voxelSize;
  const blocks: SurfaceBlock[] = [];
  let bytes = 0;
  const evaluator = new Evaluator([1, 1, 1]);
  const centre: Axes = [new Float64Array(1), new Float64Array(1), new Float64Array(1)];
  let size = 1;
  while (size < Math.max(...counts)) size *= 2;
  visit([0, 0, 0], size, tape);
  return { blocks: blocks.toSorted((a, b) => a.number - b.number), bytes };

  /** Looks at the cube of so many blocks along each edge that begins at this one. */
  function visit(start: readonly [number, number, number], size: number, tape: Tape): void {
    if (start.some((block, axis) => block >= counts[axis]!)) return;
    if (start[2] >= layers.to || start[2] + size <= layers.from) return;
    start.forEach((block, axis) => {
      centre[axis]![0] = (first[axis]! + block + size / 2) * edge + FIRST_SAMPLE * voxelSize;
    });
    // The way from centre to corner, and a little for rounding.
    const reach = (Math.sqrt(3) / 2) * size * edge * 1.000_001 + TOUCH;
    const near = evaluator.focus(tape, centre, reach);
    if (Math.abs(near.value) > reach) return;

    const [x, y, z] = start;
    if (size > 1) {
      const half = size / 2;
      for (let child = 0; child < 8; child++) {
        const [i, j, k] = [child & 1, (child >> 1) & 1, child >> 2];
        visit([x + i * half, y + j * half, z + k * half], half, near.tape);
      }
      return;
    }
    blocks.push({ number: (z * counts[1] + y) * counts[0] + x, tape: near.tape });
    bytes += BLOCK_BYTES + (near.tape === tape ? 0 : near.tape.length * REFERENCE_BYTES);
    checkBlocks(blocks.length, voxelSize);
  }
}

// About what V8 takes for a record of two fields with its place in a list, and for one in a list.
const BLOCK_BYTES = 48;
const REFERENCE_BYTES = 8;

export function checkBlocks(count: number, voxelSize: number): void {
  if (count > MAX_BLOCKS) throw tooLarge(voxelSize);
}

function tooLarge(voxelSize: number): GranulithError {
  return new GranulithError(
    'GRANU_MESH_TOO_LARGE',
    `The body is too large for voxels of ${voxelSize} mm. Choose a larger voxelSize or a smaller body.`,
  );
}
