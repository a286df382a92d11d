import { nextCornerOf } from '../number-edges.ts';
import { openCornersOf } from './open-edges.ts';
import type { Surface } from './surface.ts';

const MOST_CORNERS = 250; // around one hole: the time grows with the cube

export interface FilledSurface extends Surface {
  /** The triangles that the surface lacked, for each hole. */
  readonly fillings: readonly Filling[];
}

export interface Filling {
  /** The corners around the hole. */
  readonly rim: readonly number[];
  readonly triangles: readonly number[];
}

/** Gives triangles between corners of the rim, which go the way that it does. */
export type FillRim = (positions: Float32Array, rim: readonly number[]) => readonly number[];

/** Closes holes by the smallest faces between their corners. Undefined where a rim is too long. */
export function fillHoles(surface: Surface, fillLongRim?: FillRim): FilledSurface | undefined {
  const fillings: Filling[] = [];
  for (const rim of rimsOf(surface)) {
    const fill = rim.length <= MOST_CORNERS ? fillRim : fillLongRim;
    if (!fill) return undefined;
    fillings.push({ rim, triangles: fill(surface.positions, rim) });
  }
  const added = fillings.flatMap(({ triangles }) => triangles);
  return { ...surface, triangles: Uint32Array.from([...surface.triangles, ...added]), fillings };
}

/**
 * The corners around each hole, in the order in which faces in it have them. Holes may touch in a corner. All rims close, as
 * each triangle leads to its corners as often as away from them.
 */
function rimsOf(surface: Surface): number[][] {
  const { triangles } = surface;
  const next = new Map<number, number[]>();
  for (const corner of openCornersOf(surface)) {
    next.getOrInsertComputed(triangles[nextCornerOf(corner)]!, () => []).push(triangles[corner]!);
  }
  const rims: number[][] = [];
  for (const start of next.keys()) {
    const path: number[] = [];
    const places = new Map<number, number>();
    for (let point: number | undefined = start; point !== undefined;) {
      const place = places.get(point);
      if (place !== undefined) {
        const rim = path.splice(place);
        for (const passed of rim) places.delete(passed);
        rims.push(rim);
      }
      places.set(point, path.length);
      path.push(point);
      point = next.get(point)?.pop();
    }
  }
  return rims;
}

/** Finds the smallest area for each stretch of the rim, from short ones to the whole. */
function fillRim(positions: Float32Array, rim: readonly number[]): number[] {
  const count = rim.length;
  const areas = new Float64Array(count * count);
  const thirds = new Uint32Array(count * count);
  for (let span = 2; span < count; span += 1) {
    for (let from = 0; from + span < count; from += 1) {
      const to = from + span;
      let least = Infinity;
      for (let third = from + 1; third < to; third += 1) {
        const area =
          areas[from * count + third]! +
          areas[third * count + to]! +
          areaOf(positions, [rim[from]!, rim[third]!, rim[to]!]);
        if (area >= least) continue;
        least = area;
        thirds[from * count + to] = third;
      }
      areas[from * count + to] = least;
    }
  }
  const faces: number[] = [];
  const stretches = [[0, count - 1]];
  for (const [from = 0, to = 0] of stretches) {
    if (to - from < 2) continue;
    const third = thirds[from * count + to]!;
    faces.push(rim[from]!, rim[third]!, rim[to]!);
    stretches.push([from, third], [third, to]);
  }
  return faces;
}

/** The area of triangles. Nothing else is looked at, since a surface may have thousands of holes. */
export function areaOf(positions: Float32Array, triangles: ArrayLike<number>): number {
  let area = 0;
  for (let first = 0; first < triangles.length; first += 3) {
    const [a, b, c] = [triangles[first]! * 3, triangles[first + 1]! * 3, triangles[first + 2]! * 3];
    const ux = positions[b]! - positions[a]!;
    const uy = positions[b + 1]! - positions[a + 1]!;
    const uz = positions[b + 2]! - positions[a + 2]!;
    const vx = positions[c]! - positions[a]!;
    const vy = positions[c + 1]! - positions[a + 1]!;
    const vz = positions[c + 2]! - positions[a + 2]!;
    area += Math.hypot(uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx) / 2;
  }
  return area;
}
