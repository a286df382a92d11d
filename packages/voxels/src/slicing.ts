import { checkDistance, checkSize } from './arguments.ts';
import { type Body, TOUCH } from './body.ts';
import { checkBodies } from './shapes.ts';
import { SIDE } from './cells.ts';
import { BLOCK, findSurfaceBlocks, FIRST_SAMPLE, layOut } from './surface-blocks.ts';
import { type Axes, Evaluator } from './tape.ts';

export type Outline = readonly (readonly [x: number, y: number])[];

export interface Slice {
  readonly z: number;
  /** Closed lines, the last point being joined to the first: counter-clockwise around the body, clockwise around holes. */
  readonly outlines: readonly Outline[];
}

/** Cuts a body at a height. */
export function slice(body: Body, { z, voxelSize }: { z: number; voxelSize: number }): Slice {
  checkBodies('slice', [body]);
  checkDistance('slice z', z);
  checkSize('voxelSize', voxelSize);
  const layout = layOut(body, voxelSize);
  const { first, counts } = layout;
  const layer = Math.floor((z / voxelSize - FIRST_SAMPLE) / BLOCK) - first[2];
  const { blocks } = findSurfaceBlocks(layout, { from: layer, to: layer + 1 });
  const evaluator = new Evaluator([SIDE, SIDE, 1]);
  const axes: Axes = [new Float64Array(SIDE), new Float64Array(SIDE), Float64Array.of(z)];
  const lines: Lines = new Map();
  // Each cell has an edge along x, whose number is even, and one along y, whose number is odd.
  const row = 2 * (counts[0] * BLOCK + 1);
  for (const { number, tape } of blocks) {
    const start = [number % counts[0], Math.floor(number / counts[0]) % counts[1]].map(
      (block) => block * BLOCK,
    ) as [number, number];
    start.forEach((cell, axis) => {
      for (let i = 0; i < SIDE; i++) {
        axes[axis]![i] = (first[axis]! * BLOCK + cell + i + FIRST_SAMPLE) * voxelSize;
      }
    });
    const samples = evaluator.evaluate(tape, axes).map((sample) => sample - TOUCH);
    for (let j = 0; j < BLOCK; j++) {
      for (let i = 0; i < BLOCK; i++) {
        const edge = (start[1] + j) * row + 2 * (start[0] + i);
        addLines(lines, { samples, axes, i, j, edges: [edge, edge + 3, edge + row, edge + 1] });
      }
    }
  }
  return { z, outlines: [...joinLines(lines)] };
}

/** For each edge where a line enters a cell: the point, and the edge where it leaves. */
type Lines = Map<number, { readonly point: Outline[number]; readonly next: number }>;

interface Cell {
  readonly samples: Float64Array;
  readonly axes: Axes;
  readonly i: number;
  readonly j: number;
  /** The numbers of its edges, counter-clockwise from the lower one. */
  readonly edges: readonly [number, number, number, number];
}

/** Leads lines through a cell, the body on their left. */
function addLines(lines: Lines, { samples, axes: [xs, ys], i, j, edges }: Cell): void {
  const at = i + j * SIDE;
  // Counter-clockwise, as the edges that begin there
  const corners = [at, at + 1, at + SIDE + 1, at + SIDE];
  const values = corners.map((corner) => samples[corner]!);
  const enters = [0, 1, 2, 3].filter((edge) => isLeaving(values, edge));
  for (const edge of enters) {
    const [from, to] = [corners[edge]!, corners[(edge + 1) % 4]!];
    const part = values[edge]! / (values[edge]! - values[(edge + 1) % 4]!);
    const between = (axis: Float64Array, a: number, b: number) =>
      axis[a]! + part * (axis[b]! - axis[a]!);
    const point = [
      between(xs, from % SIDE, to % SIDE),
      between(ys, Math.floor(from / SIDE), Math.floor(to / SIDE)),
    ] as const;
    // The next edge where the border of the cell comes back into the body
    let exit = (edge + 1) % 4;
    while (!isEntering(values, exit)) exit = (exit + 1) % 4;
    lines.set(edges[edge]!, { point, next: edges[exit]! });
  }
}

function isLeaving(values: readonly number[], edge: number): boolean {
  return values[edge]! < 0 && values[(edge + 1) % 4]! >= 0;
}

function isEntering(values: readonly number[], edge: number): boolean {
  return values[edge]! >= 0 && values[(edge + 1) % 4]! < 0;
}

function* joinLines(lines: Lines): Generator<Outline> {
  for (const start of lines.keys()) {
    const outline: Outline[number][] = [];
    for (let at = start, line = lines.get(at); line; line = lines.get(at)) {
      outline.push(line.point);
      lines.delete(at);
      at = line.next;
    }
    yield outline;
  }
}
