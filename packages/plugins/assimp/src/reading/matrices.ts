import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';

/** A matrix column by column, as glTF has it. */
export type Matrix = readonly number[];

/** Changes nothing. */
export const neutral: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

export function multiply(a: Matrix, b: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, index) => {
    const row = index % 4;
    const column = index - row;
    return [0, 1, 2, 3].reduce((sum, k) => sum + a[k * 4 + row]! * b[column + k]!, 0);
  });
}

/** Turns by the right hand about an axis through the origin. */
export function turnAbout(axis: Vector, degrees: number): Matrix {
  const angle = (degrees * Math.PI) / 180;
  const [x, y, z] = normalize(axis);
  const sin = Math.sin(angle);
  const cos = Math.cos(angle);
  const rest = 1 - cos;
  return [
    [cos + x * x * rest, y * x * rest + z * sin, z * x * rest - y * sin, 0],
    [x * y * rest - z * sin, cos + y * y * rest, z * y * rest + x * sin, 0],
    [x * z * rest + y * sin, y * z * rest - x * sin, cos + z * z * rest, 0],
    [0, 0, 0, 1],
  ].flat();
}

export function transformPoints(points: Float32Array, m: Matrix): Float32Array<ArrayBuffer> {
  const [a = 0, b = 0, c = 0, , d = 0, e = 0, f = 0, , g = 0, h = 0, i = 0, , x = 0, y = 0, z = 0] =
    m;
  const moved = new Float32Array(points.length);
  for (let at = 0; at < points.length; at += 3) {
    const px = points[at]!;
    const py = points[at + 1]!;
    const pz = points[at + 2]!;
    moved[at] = a * px + d * py + g * pz + x;
    moved[at + 1] = b * px + e * py + h * pz + y;
    moved[at + 2] = c * px + f * py + i * pz + z;
  }
  return moved;
}

/** Whether the matrix only turns, stretches along the axes and moves, as the nodes of a glTF can. */
export function isPlacement(m: Matrix, tolerance = 1e-7): boolean {
  const [x, y, z] = axesOf(m);
  const cosine = (a: Vector, b: Vector) => dot(a, b) / (Math.hypot(...a) * Math.hypot(...b));
  // An axis of no length gives NaN, which is no placement either.
  return [cosine(x, y), cosine(x, z), cosine(y, z)].every((lean) => Math.abs(lean) < tolerance);
}

/** Whether the matrix shows things as in a mirror, which turns triangles over. */
export function isMirror(m: Matrix): boolean {
  const [x, y, z] = axesOf(m);
  return dot(cross(x, y), z) < 0;
}

export function axesOf(m: Matrix): readonly [x: Vector, y: Vector, z: Vector] {
  return [
    [m[0]!, m[1]!, m[2]!],
    [m[4]!, m[5]!, m[6]!],
    [m[8]!, m[9]!, m[10]!],
  ];
}
