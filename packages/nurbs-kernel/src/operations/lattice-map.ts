import { invalidInput } from '../runtime/failures.ts';
import { dot, subtract, type Vector } from '../vectors.ts';
import type { SpaceMap, SpacePiece } from './piece-maps.ts';

/** Each point goes where the control points are on average, weighed by the Bernstein polynomials of its place in the box. */
export function latticeMap({
  origin,
  x,
  y,
  z,
  size,
  counts,
  points,
}: Extract<SpacePiece, { kind: 'lattice' }>): SpaceMap {
  const [countX, countY, countZ] = counts;
  if (counts.some((count) => count < 2) || points.length !== 3 * countX * countY * countZ) {
    throw invalidInput(
      'a lattice needs two points or more along each direction, three numbers each',
    );
  }
  return {
    placement: null,
    degree: countX + countY + countZ - 3,
    pointAt(point) {
      const offset = subtract(point, origin);
      const alongX = bernstein(countX - 1, dot(offset, x) / size[0]);
      const alongY = bernstein(countY - 1, dot(offset, y) / size[1]);
      const alongZ = bernstein(countZ - 1, dot(offset, z) / size[2]);
      const sum = [0, 0, 0];
      let at = 0;
      for (const weightX of alongX) {
        for (const weightY of alongY) {
          for (const weightZ of alongZ) {
            const weight = weightX * weightY * weightZ;
            for (let axis = 0; axis < 3; axis += 1) sum[axis]! += weight * points[at + axis]!;
            at += 3;
          }
        }
      }
      return [0, 1, 2].map(
        (axis) => origin[axis]! + sum[0]! * x[axis]! + sum[1]! * y[axis]! + sum[2]! * z[axis]!,
      ) as unknown as Vector;
    },
    exactImage: () => null, // what stays flat is found to be after the fit
  };
}

/** All polynomials of a degree at one place. */
function bernstein(degree: number, t: number): number[] {
  const values = [1];
  for (let level = 1; level <= degree; level += 1) {
    let carried = 0;
    for (let i = 0; i < level; i += 1) {
      const value = values[i]!;
      values[i] = carried + (1 - t) * value;
      carried = t * value;
    }
    values.push(carried);
  }
  return values;
}
