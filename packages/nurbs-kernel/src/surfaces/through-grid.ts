import { interpolate } from '../curves/interpolate.ts';
import type { Vector } from '../vectors.ts';
import type { BsplineSurface } from './data.ts';

/** Two things, along u and along v. */
type Both<Item> = readonly [u: Item, v: Item];

/** The spline that takes the points of a grid at the given places, as many along u and v as it has poles there. */
export function splineThroughPlaces(
  grid: readonly (readonly Vector[])[],
  degrees: Both<number>,
  knots: Both<readonly number[]>,
  [us, vs]: Both<readonly number[]>,
): BsplineSurface {
  // A row of points is one value, so that each system of equations is solved once.
  const rows = grid.map((row) => row.flat());
  const alongU = interpolate(degrees[0], knots[0], us, rows);
  const columns = vs.map((_, column) =>
    alongU.flatMap((row) => row.slice(3 * column, 3 * column + 3)),
  );
  const alongV = interpolate(degrees[1], knots[1], vs, columns);
  const poles = us.flatMap((_, row) =>
    alongV.map((column) => column.slice(3 * row, 3 * row + 3) as unknown as Vector),
  );
  return splineOfNet(poles, degrees, knots);
}

/** All of a spline surface without weights. */
export function splineOfNet(
  poles: readonly Vector[],
  [degreeU, degreeV]: Both<number>,
  [knotsU, knotsV]: Both<readonly number[]>,
): BsplineSurface {
  return {
    kind: 'bspline',
    degreeU,
    degreeV,
    knotsU,
    knotsV,
    poles,
    weights: null,
    periodicU: false,
    periodicV: false,
    u: [knotsU[degreeU]!, knotsU.at(-degreeU - 1)!],
    v: [knotsV[degreeV]!, knotsV.at(-degreeV - 1)!],
  };
}
