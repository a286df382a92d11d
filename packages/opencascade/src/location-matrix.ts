import type { TopoDS_Shape } from 'replicad-opencascadejs';

/** Where a shape's top-level location puts it: four rows of a 4×4 matrix, in millimetres. */
export function readLocationMatrix(shape: TopoDS_Shape): number[] {
  using location = shape.Location();
  using transformation = location.Transformation();
  const rows = [1, 2, 3].map((row) =>
    [1, 2, 3, 4].map((column) => transformation.Value(row, column)),
  );
  return [...rows.flat(), 0, 0, 0, 1];
}

/** The determinant of the matrix's linear part: negative when it mirrors. */
export function determinantOf(matrix: readonly number[]): number {
  const [a = 0, b = 0, c = 0, , d = 0, e = 0, f = 0, , g = 0, h = 0, i = 0] = matrix;
  return a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
}
