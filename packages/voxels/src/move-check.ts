import { EDGES } from './cell-patches.ts';
import type { BlockField, EdgeCuts } from './edge-cuts.ts';
import { type Axes, Evaluator } from './tape.ts';

// Lengths are in voxels.

/** How far from the surface a vertex may come to lie: planes that touch a thin rod meet beside it. */
const MOST_AWAY = 0.1;

/** How far from it the middle between a vertex and a cut may lie. */
const MOST_BETWEEN = 0.05;

/** How far around a vertex that leaves its cell the surface is compared with the planes that the vertex lies on. */
const REACH = 0.85;
const STEPS = [-REACH, 0, REACH] as const;

/** Points so near to the planes tell nothing: the surface may be curved. */
const UNSURE = 0.25;

/** How far a cut may lie on the wrong side of another one's plane. */
const ROUNDING = 0.05;

/**
 * Tells whether a vertex can move onto an edge of the body without making triangles cross. Near a second wall, as in a
 * narrow slot or between thin rods, it might pass the vertices of that wall. Only the field is asked, and not the vertices
 * around, since those of other blocks may not be known yet.
 */
export class MoveCheck {
  readonly #way = new Evaluator(EDGES.length + 1);
  readonly #wayPoints = createPoints(EDGES.length + 1);
  readonly #around = new Evaluator([STEPS.length, STEPS.length, STEPS.length]);
  readonly #aroundPoints = createPoints(STEPS.length);

  get bytes(): number {
    return this.#way.bytes + this.#around.bytes;
  }

  /** The place is counted in cells from the block's first sample, and so is the start of the vertex's cell. */
  allows(
    place: readonly number[],
    start: readonly number[],
    cuts: readonly number[],
    planes: Pick<EdgeCuts, 'places' | 'normals'>,
    field: BlockField,
  ): boolean {
    const [away, between] = this.#distances(place, cuts, planes, field);
    if (away > MOST_AWAY || between > MOST_BETWEEN) return false;
    const staysInCell = place.every((one, axis) => one >= start[axis]! && one <= start[axis]! + 1);
    return staysInCell || this.#isAsForetold(place, cuts, planes, field);
  }

  /** How far from the surface a vertex would lie, and at most the middles between it and the cuts. */
  #distances(
    place: readonly number[],
    cuts: readonly number[],
    { places }: Pick<EdgeCuts, 'places'>,
    { tape, axes, voxelSize }: BlockField,
  ): readonly [away: number, between: number] {
    place.forEach((one, axis) => {
      const first = axes[axis]![0]!;
      const points = this.#wayPoints[axis]!.fill(first + one * voxelSize);
      cuts.forEach((cut, at) => {
        points[at + 1] = first + ((one + places[axis]![cut]!) / 2) * voxelSize;
      });
    });
    const values = this.#way.evaluate(tape, this.#wayPoints);
    let between = 0;
    for (let at = 1; at <= cuts.length; at++) between = Math.max(between, Math.abs(values[at]!));
    return [Math.abs(values[0]!) / voxelSize, between / voxelSize];
  }

  /** Whether all around a vertex the body is where the planes at the cuts have it, without another wall. */
  #isAsForetold(
    place: readonly number[],
    cuts: readonly number[],
    planes: Pick<EdgeCuts, 'places' | 'normals'>,
    { tape, axes, voxelSize }: BlockField,
  ): boolean {
    const [xs, ys, zs] = planes.places;
    const heights = (x: number, y: number, z: number) => {
      const [normalXs, normalYs, normalZs] = planes.normals;
      return cuts.map(
        (cut) =>
          normalXs[cut]! * (x - xs[cut]!) +
          normalYs[cut]! * (y - ys[cut]!) +
          normalZs[cut]! * (z - zs[cut]!),
      );
    };
    const ofCuts = cuts.flatMap((cut) => heights(xs[cut]!, ys[cut]!, zs[cut]!));
    const isOuterEdge = Math.max(...ofCuts) <= ROUNDING;
    if (!isOuterEdge && Math.min(...ofCuts) < -ROUNDING) return false;

    place.forEach((one, axis) => {
      STEPS.forEach((step, at) => {
        this.#aroundPoints[axis]![at] = axes[axis]![0]! + (one + step) * voxelSize;
      });
    });
    const values = this.#around.evaluate(tape, this.#aroundPoints);
    const [x, y, z] = place as [number, number, number];
    let at = 0;
    for (const up of STEPS) {
      for (const back of STEPS) {
        for (const right of STEPS) {
          const all = heights(x + right, y + back, z + up);
          const foretold = isOuterEdge ? Math.max(...all) : Math.min(...all);
          const isInside = values[at++]! < 0;
          if (Math.abs(foretold) > UNSURE && foretold < 0 !== isInside) return false;
        }
      }
    }
    return true;
  }
}

function createPoints(length: number): Axes {
  return [new Float64Array(length), new Float64Array(length), new Float64Array(length)];
}
