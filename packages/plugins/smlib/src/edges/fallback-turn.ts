import type { Tolerances } from './sample-curve.ts';

/** Degrees. A finer turn gives a circle more than 360 lines, which nobody sees. */
export const finestFallbackTurn = 1;

/**
 * How far a curve may turn along one line so that no arc of a body's size leaves it by more than the tolerance. The
 * kernel samples edges by that angle alone.
 */
export function fallbackTurn(
  { linearTolerance, angularTolerance }: Tolerances,
  { vertices }: { readonly vertices: ArrayLike<number> },
): number {
  const radius = diagonalOf(vertices) / 2;
  const chordTurn =
    radius > linearTolerance
      ? (2 * Math.acos(1 - linearTolerance / radius) * 180) / Math.PI
      : angularTolerance;
  return Math.max(finestFallbackTurn, Math.min(chordTurn, angularTolerance));
}

function diagonalOf(vertices: ArrayLike<number>): number {
  const low = [Infinity, Infinity, Infinity];
  const high = [-Infinity, -Infinity, -Infinity];
  for (let at = 0; at < vertices.length; at += 1) {
    const axis = at % 3;
    const value = vertices[at]!;
    if (value < low[axis]!) low[axis] = value;
    if (value > high[axis]!) high[axis] = value;
  }
  return vertices.length === 0 ? 0 : Math.hypot(...high.map((value, axis) => value - low[axis]!));
}
