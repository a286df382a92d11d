import type { MechanismVector } from '@zorlen/types';
import { cross, dot } from './vectors.ts';

/** A 4 × 4 matrix, by columns. */
export type Matrix = readonly number[];

/** The absolute tolerance of every entry and product. It lets matrices pass that were kept in single precision. */
const rigidTolerance = 1e-6;

/** Says what keeps a matrix from being a turn and a shift. */
export function rigidityDefect(matrix: Matrix): string | undefined {
  if (matrix.length !== 16 || !matrix.every(Number.isFinite)) return 'an entry is not finite';
  const bottomRow = [matrix[3]!, matrix[7]!, matrix[11]!, matrix[15]! - 1];
  if (!bottomRow.every(isZero)) return 'its bottom row is not 0 0 0 1';
  const columns = columnsOf(matrix);
  const isOrthonormal = columns.every((a, i) =>
    columns.every((b, j) => isZero(dot(a, b) - (i === j ? 1 : 0))),
  );
  if (!isOrthonormal) return 'its rotation block is not orthonormal, so it scales or shears';
  const [x, y, z] = columns;
  return dot(cross(x, y), z) < 0 ? 'its rotation block mirrors (determinant −1)' : undefined;
}

export interface SignedAxis {
  readonly axis: 0 | 1 | 2;
  readonly sign: 1 | -1;
}

/** The axis that each of x, y and z becomes, or nothing when one of them becomes no axis. */
export function axisPermutation(matrix: Matrix): SignedAxis[] | undefined {
  const images = columnsOf(matrix).flatMap((column) => {
    const axis = column.findIndex((entry) => isZero(Math.abs(entry) - 1)) as 0 | 1 | 2 | -1;
    if (axis === -1) return [];
    return [{ axis, sign: column[axis] < 0 ? (-1 as const) : (1 as const) }];
  });
  return images.length === 3 ? images : undefined;
}

export function turnVector(matrix: Matrix, [x, y, z]: MechanismVector): MechanismVector {
  const [a, b, c] = columnsOf(matrix);
  return [
    a[0] * x + b[0] * y + c[0] * z,
    a[1] * x + b[1] * y + c[1] * z,
    a[2] * x + b[2] * y + c[2] * z,
  ];
}

export function movePoint(matrix: Matrix, point: MechanismVector): MechanismVector {
  const [x, y, z] = turnVector(matrix, point);
  return [x + matrix[12]!, y + matrix[13]!, z + matrix[14]!];
}

function columnsOf(matrix: Matrix): [MechanismVector, MechanismVector, MechanismVector] {
  return [columnAt(matrix, 0), columnAt(matrix, 4), columnAt(matrix, 8)];
}

function columnAt(matrix: Matrix, start: number): MechanismVector {
  return [matrix[start]!, matrix[start + 1]!, matrix[start + 2]!];
}

function isZero(value: number): boolean {
  return Math.abs(value) <= rigidTolerance;
}
