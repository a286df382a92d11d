import { evaluateBasis } from '../curves/basis.ts';
import { grevillePlaces } from '../curves/interpolate.ts';
import type { Vector } from '../vectors.ts';
import type { BsplineSurface } from './data.ts';
import { splineOfNet } from './through-grid.ts';

/** A point with the place on the surface that it belongs to, u and v from 0 to 1. */
export interface PlacedPoint {
  readonly point: Vector;
  readonly u: number;
  readonly v: number;
}

const DEGREE = 3;
/** The weight of bending even where none is asked for: it settles what no point tells. */
const LEAST_SMOOTHING = 1e-9;

/**
 * The bicubic spline with the given counts of control points that comes nearest to the points. With more smoothing it
 * bends less between them: 1 weighs the bends of its net as much as the distances.
 */
export function nearestSpline(
  points: readonly PlacedPoint[],
  countU: number,
  countV: number,
  smoothing: number,
): BsplineSurface {
  const [knotsU, knotsV] = [evenKnots(countU), evenKnots(countV)];
  const system = createSystem(countU * countV, DEGREE * countV + DEGREE);
  const [u, v] = [new Float64Array(DEGREE + 1), new Float64Array(DEGREE + 1)];
  for (const place of points) {
    const firstU = evaluateBasis(DEGREE, knotsU, place.u, 0, u);
    const firstV = evaluateBasis(DEGREE, knotsV, place.v, 0, v);
    const terms = [...u].flatMap((a, i) =>
      [...v].map((b, j): Term => [(firstU + i) * countV + firstV + j, a * b]),
    );
    system.add(terms, place.point, 1 / points.length);
  }
  const bends = bendsOf(grevillePlaces(DEGREE, knotsU), grevillePlaces(DEGREE, knotsV));
  const weight = Math.max(smoothing, LEAST_SMOOTHING) / bends.length;
  for (const bend of bends) system.add(bend, [0, 0, 0], weight);
  return splineOfNet(system.solve(), [DEGREE, DEGREE], [knotsU, knotsV]);
}

function evenKnots(count: number): number[] {
  const spans = count - DEGREE;
  return Array.from({ length: count + DEGREE + 1 }, (_, at) =>
    Math.min(Math.max((at - DEGREE) / spans, 0), 1),
  );
}

/** An unknown by its number, and its factor. */
type Term = readonly [unknown: number, factor: number];

/** For each place of the net how far it is from running straight there, along u, along v and across. */
function bendsOf(us: readonly number[], vs: readonly number[]): Term[][] {
  const at = (i: number, j: number) => i * vs.length + j;
  const slopes = (places: readonly number[], from: number) => {
    const mean = 1 / (places.length - 1);
    const [before, after] = [0, 1].map((k) => mean / (places[from + k + 1]! - places[from + k]!));
    return [before!, -before! - after!, after!] as const;
  };
  const alongU = us.slice(2).flatMap((_, i) => {
    const factors = slopes(us, i);
    return vs.map((__, j) => factors.map((factor, k): Term => [at(i + k, j), factor]));
  });
  const alongV = vs.slice(2).flatMap((_, j) => {
    const factors = slopes(vs, j);
    return us.map((__, i) => factors.map((factor, k): Term => [at(i, j + k), factor]));
  });
  const across = us.slice(1).flatMap((u, i) =>
    vs.slice(1).map((v, j) => {
      const area = (u - us[i]!) * (v - vs[j]!) * (us.length - 1) * (vs.length - 1);
      const factor = Math.SQRT2 / area;
      return [
        [at(i, j), factor],
        [at(i + 1, j), -factor],
        [at(i, j + 1), -factor],
        [at(i + 1, j + 1), factor],
      ] as Term[];
    }),
  );
  return [...alongU, ...alongV, ...across];
}

/** Equations for points that are to hold as well as they can, of which each has unknowns near each other alone. */
function createSystem(count: number, band: number) {
  const width = band + 1;
  const matrix = new Float64Array(count * width); // of each row the diagonal and what follows
  const sums = new Float64Array(3 * count);
  return {
    add(terms: readonly Term[], value: Vector, weight: number): void {
      for (const [row, factor] of terms) {
        const share = weight * factor;
        for (const [column, other] of terms) {
          if (column >= row) matrix[row * width + column - row]! += share * other;
        }
        for (let axis = 0; axis < 3; axis += 1) sums[3 * row + axis]! += share * value[axis]!;
      }
    },
    /** The matrix is symmetric and positive, so elimination needs no exchange of rows and stays within the band. */
    solve(): Vector[] {
      for (let row = 0; row < count; row += 1) {
        const start = row * width;
        const reach = Math.min(band, count - 1 - row);
        for (let k = 1; k <= reach; k += 1) {
          const factor = matrix[start + k]! / matrix[start]!;
          if (factor === 0) continue;
          const below = (row + k) * width - k;
          for (let j = k; j <= reach; j += 1) matrix[below + j]! -= factor * matrix[start + j]!;
          for (let axis = 0; axis < 3; axis += 1) {
            sums[3 * (row + k) + axis]! -= factor * sums[3 * row + axis]!;
          }
        }
      }
      for (let row = count - 1; row >= 0; row -= 1) {
        const reach = Math.min(band, count - 1 - row);
        for (let axis = 0; axis < 3; axis += 1) {
          let rest = sums[3 * row + axis]!;
          for (let k = 1; k <= reach; k += 1) {
            rest -= matrix[row * width + k]! * sums[3 * (row + k) + axis]!;
          }
          sums[3 * row + axis] = rest / matrix[row * width]!;
        }
      }
      return Array.from({ length: count }, (_, at): Vector => [
        sums[3 * at]!,
        sums[3 * at + 1]!,
        sums[3 * at + 2]!,
      ]);
    },
  };
}
