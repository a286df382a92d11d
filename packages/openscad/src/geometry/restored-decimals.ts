import type { Manifold } from 'manifold-3d';
import { moveEachCorner } from './kernel.ts';

const MOST_DECIMALS = 5;
const ROUNDED = 1.2e-7; // the share by which a number with seven digits may differ from the one that it stands for

/**
 * Gives corners the places that they had in the program that wrote the file: many formats keep 4.45 as 4.4499998, and
 * then a hole of that depth would leave a skin. Takes the solid over.
 */
export function restoreDecimals(solid: Manifold): Manifold {
  return moveEachCorner(solid, (corner) => {
    for (const axis of [0, 1, 2] as const) corner[axis] = withFewestDecimals(corner[axis]);
  });
}

function withFewestDecimals(value: number): number {
  for (let decimals = 0, unit = 1; decimals <= MOST_DECIMALS; decimals += 1, unit *= 10) {
    const short = Math.round(value * unit) / unit;
    if (Math.abs(short - value) <= ROUNDED * Math.abs(value)) return short;
  }
  return value;
}
