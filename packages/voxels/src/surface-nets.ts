import { TOUCH } from './body.ts';
import { PATCH_AT } from './cell-patches.ts';
import {
  type ActiveCells,
  CELLS,
  CORNERS,
  createActiveCells,
  findActiveCells,
  isHalvedAcross,
  MOST_PATCHES,
  SIDE,
  STRIDES,
} from './cells.ts';
import type { Samples } from './fields.ts';
import { mergeFlatCells } from './merge-cells.ts';
import type { MeshBuffer } from './mesh-buffer.ts';
import { type CellVertices, PassedBlocks, type Seams } from './passed-blocks.ts';
import { EdgeSharpener } from './sharp-edges.ts';
import {
  BLOCK,
  findSurfaceBlocks,
  FIRST_SAMPLE,
  type Layout,
  type Layers,
} from './surface-blocks.ts';
import { type Axes, Evaluator } from './tape.ts';

export interface MeshingFigures {
  readonly activeVoxels: number;
  readonly memoryBytes: number;
}

export interface MeshedLayers extends MeshingFigures {
  readonly seams: Seams;
  readonly blocks: number;
}

/**
 * Surface nets: each sheet of the surface in a cell gets one vertex, and each cut edge of a cell a square between the
 * four cells around it. The vertex lies amid the cuts around its cell, or on the body's own edge if one passes there.
 * Blocks come in the order of their numbers; only the last layer of them is remembered, so memory grows with the surface
 * and not with the volume.
 *
 * With an `adaptivity`, cells whose vertices lie in one plane share one (see `mergeFlatCells`), and edges stay rounded: if
 * they were sharp, far fewer cells could be merged.
 */
export function meshLayers(
  layout: Layout,
  layers: Layers,
  mesh: MeshBuffer,
  adaptivity = 0,
): MeshedLayers {
  const { voxelSize, first, counts } = layout;
  const { blocks, bytes } = findSurfaceBlocks(layout, layers);
  const evaluator = new Evaluator([SIDE, SIDE, SIDE]);
  const axes: Axes = [new Float64Array(SIDE), new Float64Array(SIDE), new Float64Array(SIDE)];
  const cornersBeyond = new CornersBeyond(layout);
  const cells = createActiveCells();
  const passed = new PassedBlocks(layout, layers);
  const sharpener = new EdgeSharpener();
  let activeVoxels = 0;

  for (const { number, tape } of blocks) {
    const place = [
      number % counts[0],
      Math.floor(number / counts[0]) % counts[1],
      Math.floor(number / (counts[0] * counts[1])),
    ] as const;
    const start = place.map((block, axis) => (first[axis]! + block) * BLOCK);
    placeSamples(axes, start, voxelSize);
    const samples = evaluator.evaluate(tape, axes);
    for (let at = 0; at < samples.length; at++) samples[at]! -= TOUCH;
    if (isOneSided(samples)) continue;

    findActiveCells(samples, cells, (...cell) =>
      cornersBeyond.find(cell.map((one, axis) => start[axis]! + one)),
    );
    activeVoxels += cells.count;
    if (adaptivity > 0) mergeFlatCells(samples, cells, adaptivity);
    else sharpener.sharpen(cells, { samples, tape, axes, voxelSize });
    mesh.makeRoom(MOST_PATCHES * CELLS, 6 * CELLS);
    writeCells(cells, { axes, voxelSize, vertices: passed.enter(number, place), mesh });
    passed.leave(number, place);
  }
  mesh.flush();
  return {
    activeVoxels,
    memoryBytes: bytes + evaluator.bytes + sharpener.bytes + mesh.bytes + passed.bytes,
    seams: passed.seams,
    blocks: blocks.length,
  };
}

/** Gives the samples along each axis their places, from the first one on. */
function placeSamples(axes: Axes, first: readonly number[], voxelSize: number): void {
  axes.forEach((places, axis) => {
    for (let i = 0; i < places.length; i++) {
      places[i] = (first[axis]! + i + FIRST_SAMPLE) * voxelSize;
    }
  });
}

/** Tells of cells in other blocks. It asks the whole body, since a block's own tape may lack what matters beyond it. */
class CornersBeyond {
  readonly #layout: Layout;
  readonly #evaluator = new Evaluator([2, 2, 2]);
  readonly #axes: Axes = [new Float64Array(2), new Float64Array(2), new Float64Array(2)];

  constructor(layout: Layout) {
    this.#layout = layout;
  }

  /** Which corners of a cell are inside. The cell is counted from the world's origin. */
  find(cell: readonly number[]): number {
    const { tape, voxelSize } = this.#layout;
    placeSamples(this.#axes, cell, voxelSize);
    const samples = this.#evaluator.evaluate(tape, this.#axes);
    return samples.reduce(
      (inside, sample, corner) => (sample - TOUCH < 0 ? inside | (1 << corner) : inside),
      0,
    );
  }
}

function isOneSided(samples: Samples): boolean {
  const inside = samples[0]! < 0;
  for (let at = 1; at < samples.length; at++) if (samples[at]! < 0 !== inside) return false;
  return true;
}

interface BlockMesh {
  readonly axes: Axes;
  readonly voxelSize: number;
  readonly vertices: CellVertices;
  readonly mesh: MeshBuffer;
}

function writeCells(cells: ActiveCells, { axes, voxelSize, vertices, mesh }: BlockMesh): void {
  const [x, y, z] = axes.map((axis) => axis[0]!) as [number, number, number];
  const { numbers, inside, sharp } = vertices;
  const vertexOf = (cell: number, edge: number) =>
    numbers[cell]! + PATCH_AT[12 * inside[cell]! + edge]!;
  const margin = CORNERS[7]!;
  for (let at = 0; at < cells.count; at++) {
    const cell = cells.first[at]! + margin;
    const corners = cells.inside[at]!;
    const leader = cells.leaders[at]!;
    inside[cell] = corners;
    sharp[cell] = cells.sharp[at]!;
    if (leader === at) {
      numbers[cell] = mesh.vertices;
      for (let vertex = cells.vertices[at]!; vertex < cells.vertices[at + 1]!; vertex++) {
        mesh.addVertex(
          x + cells.xs[vertex]! * voxelSize,
          y + cells.ys[vertex]! * voxelSize,
          z + cells.zs[vertex]! * voxelSize,
        );
      }
    } else {
      numbers[cell] = numbers[cells.first[leader]! + margin]!;
    }

    const startsInside = (corners & 1) === 1;
    for (let axis = 0; axis < 3; axis++) {
      if ((((corners >> (1 << axis)) & 1) === 1) === startsInside) continue;
      const along = STRIDES[(axis + 1) % 3]!;
      const across = STRIDES[(axis + 2) % 3]!;
      const edge = 4 * axis;
      const a = vertexOf(cell - along - across, edge + 3);
      const b = vertexOf(cell - across, edge + 2);
      const c = vertexOf(cell, edge);
      const d = vertexOf(cell - along, edge + 1);
      const sharpA = sharp[cell - along - across]!;
      if (isHalvedAcross(sharpA, sharp[cell - across]!, sharp[cell]!, sharp[cell - along]!)) {
        mesh.addTriangle(b, startsInside ? c : d, startsInside ? d : c);
        mesh.addTriangle(b, startsInside ? d : a, startsInside ? a : d);
        continue;
      }
      if (a === c) continue; // both triangles are lines
      if (a !== b && b !== c) mesh.addTriangle(a, startsInside ? b : c, startsInside ? c : b);
      if (a !== d && d !== c) mesh.addTriangle(a, startsInside ? c : d, startsInside ? d : c);
    }
  }
}
