import type { Operation } from './body.ts';
import { type Edge, PATCHES } from './cell-patches.ts';
import { type ActiveCells, CORNERS, offEnds, SIDE, STRIDES } from './cells.ts';
import { CrossingCheck, type MovedVertex } from './crossings.ts';
import { type BlockField, EdgeCuts } from './edge-cuts.ts';
import type { Samples } from './fields.ts';
import { MoveCheck } from './move-check.ts';
import { type Axes, Evaluator, type Tape } from './tape.ts';

/** What has edges, or makes them. */
const WITH_EDGES: ReadonlySet<Operation> = new Set<Operation>([
  'box',
  'cylinder',
  'triangles',
  'nearest',
  'farthest',
]);

/** Lattices, whose walls and rods are often as thin as two voxels: with sharp rims they would cross each other. */
const LATTICES: ReadonlySet<Operation> = new Set<Operation>([
  'gyroid',
  'diamond',
  'primitive',
  'rods',
]);

/** Cells are looked at more closely where the field's rise along parallel edges differs by so much for each millimetre. */
const UNEVEN = 0.25;

/** The cosine between two faces that meet in an edge, at most. With more they may be one curved face. */
const MOST_AGREEMENT = 0.85;

/** How much the middle of the cuts counts beside each plane. It decides where the planes leave a vertex free to slide. */
const MIDDLE_WEIGHT = 0.01;

/**
 * How far a vertex may leave its cell, in voxels. An edge often cuts off a corner of the next cell where no sample tells of
 * it: that cell has no vertex, and without this one the edge would have a nick there.
 */
const OUTSIDE = 0.5;

/**
 * Moves vertices onto the edges and corners of a body: to where the planes meet that touch the surface at the cuts around
 * their cell.
 */
export class EdgeSharpener {
  readonly #cuts = new EdgeCuts();
  readonly #check = new MoveCheck();
  readonly #crossings = new CrossingCheck();
  readonly #moved = new Map<number, MovedVertex>();
  readonly #evaluator = new Evaluator([1, 1, 1]);
  readonly #point: Axes = [new Float64Array(1), new Float64Array(1), new Float64Array(1)];

  get bytes(): number {
    return this.#cuts.bytes + this.#check.bytes + this.#crossings.bytes + this.#evaluator.bytes;
  }

  sharpen(cells: ActiveCells, field: BlockField): void {
    if (!holds(field.tape, WITH_EDGES)) return;
    const hasLattice = holds(field.tape, LATTICES);
    const uneven: number[] = [];
    for (let cell = 0; cell < cells.count; cell++) {
      const patches = PATCHES[cells.inside[cell]!]!;
      const at = cells.first[cell]!;
      // Where two sheets pass a cell, their vertices might change places.
      if (patches.length > 1 || !isUneven(field.samples, at, UNEVEN * field.voxelSize)) continue;
      if (hasLattice && this.#isOfLattice(at, field)) continue;
      uneven.push(cell);
      for (const { corner, axis } of patches[0]!) this.#cuts.add(at + CORNERS[corner]!, axis);
    }
    if (uneven.length === 0) return;
    this.#cuts.examine(field);
    for (const cell of uneven) this.#moveVertex(cells, cell, field);
    this.#cuts.clear();
    this.#crossings.putBack(cells, this.#moved);
    this.#moved.clear();
  }

  #moveVertex(cells: ActiveCells, cell: number, field: BlockField): void {
    const first = cells.first[cell]!;
    const edges: readonly Edge[] = PATCHES[cells.inside[cell]!]![0]!;
    const cuts = edges.map(({ corner, axis }) => this.#cuts.find(first + CORNERS[corner]!, axis));
    const start = placeOf(first);
    let [x, y, z] = this.#middleOf(edges, cuts, start);
    const vertex = cells.vertices[cell]!;
    if (this.#isSharp(cuts)) {
      const [dx, dy, dz] = this.#toPlanes(cuts, x, y, z);
      const place = [x + dx, y + dy, z + dz].map((one, axis) => within(one, start[axis]!));
      if (this.#check.allows(place, start, cuts, this.#cuts, field)) {
        cells.sharp[cell] = 1;
        this.#moved.set(vertex, { cell, from: [x, y, z] });
        [x, y, z] = place as [number, number, number];
      }
    }
    cells.xs[vertex] = x;
    cells.ys[vertex] = y;
    cells.zs[vertex] = z;
  }

  #middleOf(
    edges: readonly Edge[],
    cuts: readonly number[],
    start: readonly [number, number, number],
  ): [number, number, number] {
    const middle: [number, number, number] = [0, 0, 0];
    edges.forEach((edge, at) => {
      for (let axis = 0; axis < 3; axis++) {
        const place = this.#cuts.places[axis]![cuts[at]!]!;
        const isAlong = axis === edge.axis;
        middle[axis]! += isAlong ? start[axis]! + offEnds(place - start[axis]!) : place;
      }
    });
    return middle.map((sum) => sum / cuts.length) as [number, number, number];
  }

  /** Whether a lattice decides where the surface is in a cell, and not only elsewhere in the block. */
  #isOfLattice(first: number, { tape, axes, voxelSize }: BlockField): boolean {
    const start = placeOf(first);
    start.forEach((one, axis) => (this.#point[axis]![0] = axes[axis]![one]! + voxelSize / 2));
    return holds(this.#evaluator.focus(tape, this.#point, voxelSize).tape, LATTICES);
  }

  #isSharp(cuts: readonly number[]): boolean {
    const [xs, ys, zs] = this.#cuts.normals;
    let least = 1;
    for (const a of cuts) {
      if (xs[a] === 0 && ys[a] === 0 && zs[a] === 0) return false;
      for (const b of cuts) {
        if (b === a) break;
        least = Math.min(least, xs[a]! * xs[b]! + ys[a]! * ys[b]! + zs[a]! * zs[b]!);
      }
    }
    return least < MOST_AGREEMENT;
  }

  /** The way from a point to where the sum of the squares of the distances from the planes is least. */
  #toPlanes(
    cuts: readonly number[],
    x: number,
    y: number,
    z: number,
  ): readonly [number, number, number] {
    const [xs, ys, zs] = this.#cuts.places;
    const [normalXs, normalYs, normalZs] = this.#cuts.normals;
    // The normal equations, a symmetric matrix and its right side
    let [xx, yy, zz] = [MIDDLE_WEIGHT, MIDDLE_WEIGHT, MIDDLE_WEIGHT];
    let [xy, yz, zx] = [0, 0, 0];
    let [right, back, up] = [0, 0, 0];
    for (const cut of cuts) {
      const [nx, ny, nz] = [normalXs[cut]!, normalYs[cut]!, normalZs[cut]!];
      const away = nx * (xs[cut]! - x) + ny * (ys[cut]! - y) + nz * (zs[cut]! - z);
      xx += nx * nx;
      yy += ny * ny;
      zz += nz * nz;
      xy += nx * ny;
      yz += ny * nz;
      zx += nz * nx;
      right += nx * away;
      back += ny * away;
      up += nz * away;
    }
    const [ofXX, ofYY, ofZZ] = [yy * zz - yz * yz, xx * zz - zx * zx, xx * yy - xy * xy];
    const [ofXY, ofYZ, ofZX] = [yz * zx - xy * zz, xy * zx - xx * yz, xy * yz - yy * zx];
    const determinant = xx * ofXX + xy * ofXY + zx * ofZX;
    return [
      (ofXX * right + ofXY * back + ofZX * up) / determinant,
      (ofXY * right + ofYY * back + ofYZ * up) / determinant,
      (ofZX * right + ofYZ * back + ofZZ * up) / determinant,
    ];
  }
}

function holds(tape: Tape, operations: ReadonlySet<Operation>): boolean {
  return tape.some(({ operation }) => operations.has(operation));
}

/** The place of a sample, in cells from the block's first one. */
function placeOf(sample: number): readonly [number, number, number] {
  return [sample % SIDE, Math.floor(sample / SIDE) % SIDE, Math.floor(sample / SIDE ** 2)];
}

function within(place: number, start: number): number {
  return Math.min(Math.max(place, start - OUTSIDE), start + 1 + OUTSIDE);
}

/** Whether the field rises by different amounts along parallel edges of a cell. */
function isUneven(samples: Samples, at: number, limit: number): boolean {
  for (let axis = 0; axis < 3; axis++) {
    const end = at + STRIDES[axis]!;
    const along = STRIDES[(axis + 1) % 3]!;
    const across = STRIDES[(axis + 2) % 3]!;
    const a = samples[end]! - samples[at]!;
    const b = samples[end + along]! - samples[at + along]!;
    const c = samples[end + across]! - samples[at + across]!;
    const d = samples[end + along + across]! - samples[at + along + across]!;
    if (Math.max(a, b, c, d) - Math.min(a, b, c, d) > limit) return true;
  }
  return false;
}
