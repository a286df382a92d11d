/** 4 × 4, 16 numbers row by row: a linear part, and a shift in the last column. */
export type Matrix = readonly number[];

type Triple = [number, number, number];

export function mapPoint(m: Matrix, [x, y, z]: readonly number[]): Triple {
  return [0, 4, 8].map(
    (row) => m[row]! * x! + m[row + 1]! * y! + m[row + 2]! * z! + m[row + 3]!,
  ) as Triple;
}

/** Turns and scales a direction, without the shift. */
export function mapDirection(m: Matrix, [x, y, z]: readonly number[]): Triple {
  return [0, 4, 8].map((row) => m[row]! * x! + m[row + 1]! * y! + m[row + 2]! * z!) as Triple;
}

/** The cofactors of the linear part, nine numbers row by row. */
export function cofactorsOf(m: Matrix): number[] {
  const entry = (row: number, column: number) => m[(row % 3) * 4 + (column % 3)]!;
  return [0, 1, 2].flatMap((row) =>
    [0, 1, 2].map(
      (column) =>
        entry(row + 1, column + 1) * entry(row + 2, column + 2) -
        entry(row + 1, column + 2) * entry(row + 2, column + 1),
    ),
  );
}

/** The determinant of the linear part: negative for a mirror. */
export function determinantOf(m: Matrix): number {
  const [x, y, z] = cofactorsOf(m);
  return m[0]! * x! + m[1]! * y! + m[2]! * z!;
}

export function productOf(a: Matrix, b: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, at) => {
    const row = at - (at % 4);
    return [0, 1, 2, 3].reduce((sum, i) => sum + a[row + i]! * b[i * 4 + (at % 4)]!, 0);
  });
}

// Products of exact turns stray from right angles by a few 1e-16.
const ANGULAR_ERROR = 1e-12;

/**
 * The factor by which the matrix scales every length, or null when that differs by direction. Angles stay;
 * a mirror counts as such a matrix.
 */
export function uniformScaleOf(m: Matrix): number | null {
  const axes = [0, 1, 2].map((column) => [m[column]!, m[column + 4]!, m[column + 8]!]);
  const product = (i: number, j: number) =>
    axes[i]!.reduce((sum, part, at) => sum + part * axes[j]![at]!, 0);
  const square = product(0, 0);
  const strays = (value: number) => !(Math.abs(value) <= ANGULAR_ERROR * square);
  if (strays(product(1, 1) - square) || strays(product(2, 2) - square)) return null;
  if (strays(product(0, 1)) || strays(product(1, 2)) || strays(product(2, 0))) return null;
  return square > 0 ? Math.sqrt(square) : null;
}

/** Whether the matrix only turns and shifts. */
export function isRigid(m: Matrix): boolean {
  const scale = uniformScaleOf(m);
  return scale !== null && Math.abs(scale - 1) <= ANGULAR_ERROR && determinantOf(m) > 0;
}
