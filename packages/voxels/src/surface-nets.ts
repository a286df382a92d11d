import { type Body, TOUCH } from './body.ts';
import type { MeshBuffer } from './mesh-buffer.ts';
import { BLOCK, FIRST_SAMPLE, findSurfaceBlocks } from './surface-blocks.ts';
import { type Axes, Evaluator, type Samples } from './tape.ts';

// A block of 8³ cells has 9 samples along each edge: neighbours both take those of their common face.
const SIDE = BLOCK + 1;
const STRIDES = [1, SIDE, SIDE * SIDE] as const;
const CELLS = BLOCK ** 3;

/** How far each corner of a cell lies from its first one in the samples. Bits 0, 1 and 2 of a corner are x, y and z. */
const CORNERS = Array.from({ length: 8 }, (_, corner) =>
  STRIDES.reduce((sum, stride, axis) => sum + ((corner >> axis) & 1) * stride, 0),
);

/** For each set of corners inside the body, the edges that leave it: first corner and axis, 4 × corner + axis. */
const CROSSED_EDGES = Array.from({ length: 256 }, (_, inside) =>
  Array.from({ length: 32 }, (_, edge) => edge).filter((edge) => {
    const [corner, axis] = [edge >> 2, edge & 3];
    if (axis === 3 || (corner >> axis) & 1) return false;
    return ((inside >> corner) & 1) !== ((inside >> (corner | (1 << axis))) & 1);
  }),
);

/** The numbers of the vertices in a block's cells, with a margin for the cells before them in each direction. */
type CellVertices = Uint32Array;

export interface MeshingFigures {
  readonly activeVoxels: number;
  readonly memoryBytes: number;
}

/**
 * Surface nets: each cell that the surface passes gets one vertex, amid the points where the surface cuts its edges, and
 * each cut edge a square between the four cells around it. Blocks come in the order of their numbers; only the last
 * layer of them is remembered, so memory grows with the surface and not with the volume.
 */
export function meshSurface(body: Body, voxelSize: number, mesh: MeshBuffer): MeshingFigures {
  const { blocks, first, counts, bytes } = findSurfaceBlocks(body, voxelSize);
  const evaluator = new Evaluator(SIDE, body.slots);
  const axes: Axes = [new Float64Array(SIDE), new Float64Array(SIDE), new Float64Array(SIDE)];
  const layer = counts[0]! * counts[1]!;
  const passed = new Map<number, CellVertices>();
  const spare: CellVertices[] = [];
  let mostPassed = 0;

  for (const { number, tape } of blocks) {
    const place = [
      number % counts[0]!,
      Math.floor(number / counts[0]!) % counts[1]!,
      Math.floor(number / layer),
    ];
    place.forEach((block, axis) => {
      const start = (first[axis]! + block) * BLOCK;
      for (let i = 0; i < SIDE; i++) axes[axis]![i] = (start + i + FIRST_SAMPLE) * voxelSize;
    });
    const samples = evaluator.evaluate(tape, axes);
    for (let at = 0; at < samples.length; at++) samples[at]! -= TOUCH;
    if (isOneSided(samples)) continue;

    for (const old of passed.keys()) {
      if (old >= number - layer) break;
      spare.push(passed.get(old)!);
      passed.delete(old);
    }
    const vertices = spare.pop() ?? new Uint32Array(SIDE ** 3);
    [1, counts[0]!, layer].forEach((step, axis) => {
      const before = place[axis]! > 0 && passed.get(number - step);
      if (before) copyLastFace(before, vertices, axis);
    });
    passed.set(number, vertices);
    mostPassed = Math.max(mostPassed, passed.size);

    mesh.makeRoom(CELLS, 6 * CELLS);
    meshBlock(samples, axes, voxelSize, vertices, mesh);
  }
  mesh.flush();
  return {
    activeVoxels: mesh.vertices,
    memoryBytes: bytes + evaluator.bytes + mesh.bytes + mostPassed * CELL_VERTICES_BYTES,
  };
}

const CELL_VERTICES_BYTES = SIDE ** 3 * Uint32Array.BYTES_PER_ELEMENT;

function isOneSided(samples: Samples): boolean {
  const inside = samples[0]! < 0;
  for (let at = 1; at < samples.length; at++) if (samples[at]! < 0 !== inside) return false;
  return true;
}

/** What the block before has in its last cells along an axis becomes this block's margin there. */
function copyLastFace(from: CellVertices, to: CellVertices, axis: number): void {
  const [along, across] = [STRIDES[(axis + 1) % 3]!, STRIDES[(axis + 2) % 3]!];
  const last = BLOCK * STRIDES[axis]!;
  for (let i = 0; i < SIDE; i++) {
    for (let j = 0; j < SIDE; j++) {
      const at = i * along + j * across;
      to[at] = from[at + last]!;
    }
  }
}

function meshBlock(
  samples: Samples,
  [xs, ys, zs]: Axes,
  voxelSize: number,
  vertices: CellVertices,
  mesh: MeshBuffer,
): void {
  for (let k = 0; k < BLOCK; k++) {
    for (let j = 0; j < BLOCK; j++) {
      for (let i = 0; i < BLOCK; i++) {
        const at = i + j * STRIDES[1] + k * STRIDES[2];
        let inside = 0;
        for (let corner = 0; corner < 8; corner++) {
          if (samples[at + CORNERS[corner]!]! < 0) inside |= 1 << corner;
        }
        if (inside === 0 || inside === 255) continue;

        let [x, y, z] = [0, 0, 0];
        const edges = CROSSED_EDGES[inside]!;
        for (const edge of edges) {
          const [corner, axis] = [edge >> 2, edge & 3];
          const start = samples[at + CORNERS[corner]!]!;
          const part = start / (start - samples[at + CORNERS[corner]! + STRIDES[axis]!]!);
          x += (corner & 1) + (axis === 0 ? part : 0);
          y += ((corner >> 1) & 1) + (axis === 1 ? part : 0);
          z += (corner >> 2) + (axis === 2 ? part : 0);
        }
        const step = voxelSize / edges.length;
        const cell = at + CORNERS[7]!; // behind the margin
        vertices[cell] = mesh.addVertex(xs[i]! + x * step, ys[j]! + y * step, zs[k]! + z * step);

        const startsInside = (inside & 1) === 1;
        for (let axis = 0; axis < 3; axis++) {
          if ((((inside >> (1 << axis)) & 1) === 1) === startsInside) continue;
          const [along, across] = [STRIDES[(axis + 1) % 3]!, STRIDES[(axis + 2) % 3]!];
          const a = vertices[cell - along - across]!;
          const b = vertices[cell - across]!;
          const c = vertices[cell]!;
          const d = vertices[cell - along]!;
          if (startsInside) {
            mesh.addTriangle(a, b, c);
            mesh.addTriangle(a, c, d);
          } else {
            mesh.addTriangle(a, c, b);
            mesh.addTriangle(a, d, c);
          }
        }
      }
    }
  }
}
