import type { SpanTables } from './basis.ts';

type Triple = readonly [number, number, number];

/**
 * The control points of the curve that comes nearest to the points at their parameters. It begins at the first and ends
 * at the last. Where a direction is known there, towards the curve's inside, it leaves in it.
 */
export function leastSquares(
  points: readonly Triple[],
  tables: SpanTables,
  count: number,
  ends: readonly (Triple | null)[],
): Triple[] {
  const fixed = new Map([
    [0, points[0]!],
    [count - 1, points.at(-1)!],
  ]);
  const control = solveWith(fixed, points, tables, count);
  if (!ends.some(Boolean) || count < 4) return control;
  // How far the second control point lies along the direction is what the free curve has there.
  for (const [end, direction] of ends.entries()) {
    if (!direction) continue;
    const [tip, next] = end === 0 ? [0, 1] : [count - 1, count - 2];
    const [start, free] = [control[tip]!, control[next]!];
    const reach = direction.reduce((sum, d, axis) => sum + d * (free[axis]! - start[axis]!), 0);
    if (!(reach > 0)) continue;
    fixed.set(next, [
      start[0] + reach * direction[0],
      start[1] + reach * direction[1],
      start[2] + reach * direction[2],
    ]);
  }
  return solveWith(fixed, points, tables, count);
}

/** Solves the normal equations, whose matrix has as many diagonals above the middle one as the degree. */
function solveWith(
  fixed: ReadonlyMap<number, Triple>,
  points: readonly Triple[],
  { spans, values }: SpanTables,
  count: number,
): Triple[] {
  const width = values[0]!.length;
  const matrix = new Float64Array(count * width);
  const sums = new Float64Array(count * 3);
  for (const [at, point] of points.entries()) {
    const row = values[at]!;
    const first = spans[at]! - width + 1;
    for (let i = 0; i < width; i += 1) {
      for (let j = i; j < width; j += 1) matrix[(first + i) * width + j - i]! += row[i]! * row[j]!;
      for (let axis = 0; axis < 3; axis += 1)
        sums[(first + i) * 3 + axis]! += row[i]! * point[axis]!;
    }
  }
  for (const [at, point] of fixed) fix(at, point, matrix, sums, width, count);
  // The matrix is symmetric and positive: elimination needs no exchange of rows.
  for (let i = 0; i < count; i += 1) {
    const pivot = matrix[i * width]!;
    for (let k = 1; k < width && i + k < count; k += 1) {
      const factor = matrix[i * width + k]! / pivot;
      if (factor === 0) continue;
      for (let j = k; j < width; j += 1) {
        matrix[(i + k) * width + j - k]! -= factor * matrix[i * width + j]!;
      }
      for (let axis = 0; axis < 3; axis += 1) {
        sums[(i + k) * 3 + axis]! -= factor * sums[i * 3 + axis]!;
      }
    }
  }
  for (let i = count - 1; i >= 0; i -= 1) {
    for (let axis = 0; axis < 3; axis += 1) {
      let rest = sums[i * 3 + axis]!;
      for (let k = 1; k < width && i + k < count; k += 1) {
        rest -= matrix[i * width + k]! * sums[(i + k) * 3 + axis]!;
      }
      sums[i * 3 + axis] = rest / matrix[i * width]!;
    }
  }
  return Array.from({ length: count }, (_, i): Triple => [
    sums[i * 3]!,
    sums[i * 3 + 1]!,
    sums[i * 3 + 2]!,
  ]);
}

/** Takes a control point that is known out of the equations of the others. */
function fix(
  at: number,
  point: Triple,
  matrix: Float64Array,
  sums: Float64Array,
  width: number,
  count: number,
): void {
  for (let k = 1; k < width; k += 1) {
    for (const [other, entry] of [
      [at + k, at * width + k],
      [at - k, (at - k) * width + k],
    ] as const) {
      if (other < 0 || other >= count) continue;
      for (let axis = 0; axis < 3; axis += 1) {
        sums[other * 3 + axis]! -= matrix[entry]! * point[axis]!;
      }
      matrix[entry] = 0;
    }
  }
  matrix[at * width] = 1;
  sums.set(point, at * 3);
}
