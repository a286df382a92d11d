/** 4 × 4, column by column, without perspective. */
export type Matrix = readonly number[];

export function multiply(a: Matrix, b: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, index) => {
    const [row, column] = [index % 4, index - (index % 4)];
    return [0, 1, 2, 3].reduce((sum, step) => sum + a[row + 4 * step]! * b[column + step]!, 0);
  });
}

/** What normals are transformed with: they stay upright on surfaces that are stretched. Their length changes. */
export function normalMatrixOf(matrix: Matrix): Matrix {
  const cofactor = (row: number, column: number) => {
    const [r1, r2] = [(row + 1) % 3, (row + 2) % 3];
    const [c1, c2] = [4 * ((column + 1) % 3), 4 * ((column + 2) % 3)];
    return matrix[r1 + c1]! * matrix[r2 + c2]! - matrix[r1 + c2]! * matrix[r2 + c1]!;
  };
  return Array.from({ length: 16 }, (_, index) => {
    const [row, column] = [index % 4, Math.floor(index / 4)];
    return row < 3 && column < 3 ? cofactor(row, column) : Number(index === 15);
  });
}

/** Whether it turns shapes inside out. */
export function isMirroring(matrix: Matrix): boolean {
  const normals = normalMatrixOf(matrix);
  return [0, 1, 2].reduce((sum, row) => sum + matrix[row]! * normals[row]!, 0) < 0;
}

/** Transforms x, y, z after x, y, z, and writes them from the offset on. */
export function transformInto(
  target: Float32Array,
  offset: number,
  source: Float32Array,
  matrix: Matrix,
): void {
  const [ax = 1, ay = 0, az = 0, , bx = 0, by = 1, bz = 0, , cx = 0, cy = 0, cz = 1] = matrix;
  const [dx = 0, dy = 0, dz = 0] = matrix.slice(12);
  for (let index = 0; index < source.length; index += 3) {
    const x = source[index]!;
    const y = source[index + 1]!;
    const z = source[index + 2]!;
    target[offset + index] = ax * x + bx * y + cx * z + dx;
    target[offset + index + 1] = ay * x + by * y + cy * z + dy;
    target[offset + index + 2] = az * x + bz * y + cz * z + dz;
  }
}
