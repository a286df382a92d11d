/*
 * Builds and combines the 4 × 4 matrices that carry points from a node's own coordinates to those
 * around it. A matrix is a flat list, so the number in column c and row r is at c * 4 + r, and the
 * origin is at 12 to 14. Walking down a scene, one starts from the identity, multiplies each
 * parent's placement by the node's local matrix, and puts points through the product. No function
 * changes a matrix that it is given.
 */
import type { PlainRecord } from '@zorlen/core';
import { cross, dot, scaled, type Vector } from '@zorlen/kinematics/vectors';

/** A matrix of 4 × 4 numbers, by columns. */
export type Matrix = readonly number[];

export const identity: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** Where a node stands in its parent. */
export function localMatrix({ matrix, translation, rotation, scale }: PlainRecord): Matrix {
  // A matrix of full length wins over the three separate properties, and is returned itself, not
  // as a copy.
  if (Array.isArray(matrix) && matrix.length === 16) return matrix as number[];
  const [x = 0, y = 0, z = 0, w = 1] = numbersOf(rotation);
  const [right = 1, up = 1, forward = 1] = numbersOf(scale);
  const [tx = 0, ty = 0, tz = 0] = numbersOf(translation);
  // The columns of the rotation, for a quaternion of length 1. A quarter turn about Z has z = w =
  // √½, so the first column is [0, 1, 0]: X becomes Y.
  const columns: [Vector, Vector, Vector] = [
    [1 - 2 * (y * y + z * z), 2 * (x * y + z * w), 2 * (x * z - y * w)],
    [2 * (x * y - z * w), 1 - 2 * (x * x + z * z), 2 * (y * z + x * w)],
    [2 * (x * z + y * w), 2 * (y * z - x * w), 1 - 2 * (x * x + y * y)],
  ];
  // Scaling whole columns scales the point first and turns it afterwards.
  return matrixOf(scaled(columns[0], right), scaled(columns[1], up), scaled(columns[2], forward), [
    tx,
    ty,
    tz,
  ]);
}

/**
 * The product applies the second matrix first, so a parent's placement has to be the first
 * argument.
 */
export function multiply(first: Matrix, second: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, index) => {
    // Index 6, for example, is row 2 of the column that starts at 4.
    const [column, row] = [index & ~3, index & 3];
    let sum = 0;
    for (let each = 0; each < 4; each += 1) {
      sum += first[each * 4 + row]! * second[column + each]!;
    }
    return sum;
  });
}

export function transformed(matrix: Matrix, point: Vector): Vector {
  const along = (row: number) =>
    matrix[row]! * point[0] + matrix[row + 4]! * point[1] + matrix[row + 8]! * point[2];
  return [along(0) + matrix[12]!, along(1) + matrix[13]!, along(2) + matrix[14]!];
}

export function invertAffine(matrix: Matrix): Matrix {
  const [a, b, c, origin] = [0, 4, 8, 12].map((start) => vectorAt(matrix, start)) as [
    Vector,
    Vector,
    Vector,
    Vector,
  ];
  const determinant = dot(a, cross(b, c));
  // Written as a negation so that a determinant of NaN throws too.
  if (!(Math.abs(determinant) >= Number.EPSILON)) throw new Error('A node placement is singular.');
  const rows = [cross(b, c), cross(c, a), cross(a, b)].map((row) => scaled(row, 1 / determinant));
  const column = (axis: 0 | 1 | 2): Vector => [rows[0]![axis], rows[1]![axis], rows[2]![axis]];
  const linear = matrixOf(column(0), column(1), column(2), [0, 0, 0]);
  // The origin has to go back to zero, so it is put through the inverted linear part and negated.
  return matrixOf(column(0), column(1), column(2), scaled(transformed(linear, origin), -1));
}

function matrixOf(x: Vector, y: Vector, z: Vector, origin: Vector): Matrix {
  return [...x, 0, ...y, 0, ...z, 0, ...origin, 1];
}

function vectorAt(matrix: Matrix, start: number): Vector {
  return [matrix[start]!, matrix[start + 1]!, matrix[start + 2]!];
}

/** What is no number counts as left out. */
function numbersOf(list: unknown): (number | undefined)[] {
  if (!Array.isArray(list)) return [];
  return list.map((component: unknown) => (typeof component === 'number' ? component : undefined));
}
