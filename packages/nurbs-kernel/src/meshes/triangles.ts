import { cross, norm, scaled, subtract, type Vector } from '../vectors.ts';

/*
 * Triangles as flat arrays: x, y and z of each point, and three numbers of points for each triangle.
 */

export const pointOf = (vertices: Float64Array, point: number): Vector => [
  vertices[3 * point]!,
  vertices[3 * point + 1]!,
  vertices[3 * point + 2]!,
];

/** A normal of the triangle, as long as twice its area. */
export function crossOf(vertices: Float64Array, triangles: Uint32Array, triangle: number): Vector {
  const [a, b, c] = [0, 1, 2].map((corner) =>
    pointOf(vertices, triangles[3 * triangle + corner]!),
  ) as [Vector, Vector, Vector];
  return cross(subtract(b, a), subtract(c, a));
}

/** The unit normal of each triangle; zero for one without area. */
export function normalsOf(vertices: Float64Array, triangles: Uint32Array): Float64Array {
  const normals = new Float64Array(triangles.length);
  for (let triangle = 0; triangle < triangles.length / 3; triangle += 1) {
    const normal = crossOf(vertices, triangles, triangle);
    normals.set(scaled(normal, 1 / (norm(normal) || 1)), 3 * triangle);
  }
  return normals;
}

/** For each point where its triangles' corners begin in `corners`; the last entry is their count. */
function cornersAround(
  pointCount: number,
  triangles: Uint32Array,
): { starts: Uint32Array; corners: Uint32Array } {
  const starts = new Uint32Array(pointCount + 1);
  for (const point of triangles) starts[point + 1]! += 1;
  for (let point = 0; point < pointCount; point += 1) starts[point + 1]! += starts[point]!;
  const next = starts.slice();
  const corners = new Uint32Array(triangles.length);
  for (const [corner, point] of triangles.entries()) corners[next[point]!++] = corner;
  return { starts, corners };
}

/**
 * The normal at each corner of each triangle: the mean of the triangles around the point that lean by at most `angle`
 * (degrees) from the corner's own, larger ones counting more.
 */
export function creaseNormals(
  vertices: Float64Array,
  triangles: Uint32Array,
  merged: Uint32Array,
  angle: number,
): Float32Array {
  const least = Math.cos((angle * Math.PI) / 180);
  const points = triangles.map((point) => merged[point]!);
  const { starts, corners } = cornersAround(vertices.length / 3, points);
  const normals = new Float64Array(triangles.length);
  for (let triangle = 0; triangle < triangles.length / 3; triangle += 1) {
    normals.set(crossOf(vertices, triangles, triangle), 3 * triangle);
  }
  const lengths = Float64Array.from({ length: triangles.length / 3 }, (_, at) =>
    Math.sqrt(normals[3 * at]! ** 2 + normals[3 * at + 1]! ** 2 + normals[3 * at + 2]! ** 2),
  );
  const creased = new Float32Array(3 * triangles.length);
  for (let corner = 0; corner < triangles.length; corner += 1) {
    const own = Math.floor(corner / 3);
    const [nx, ny, nz] = [normals[3 * own]!, normals[3 * own + 1]!, normals[3 * own + 2]!];
    let [x, y, z] = [0, 0, 0];
    for (let at = starts[points[corner]!]!; at < starts[points[corner]! + 1]!; at += 1) {
      const other = Math.floor(corners[at]! / 3);
      const [ox, oy, oz] = [normals[3 * other]!, normals[3 * other + 1]!, normals[3 * other + 2]!];
      const product = nx * ox + ny * oy + nz * oz;
      if (product < least * lengths[own]! * lengths[other]!) continue;
      x += ox;
      y += oy;
      z += oz;
    }
    const length = Math.sqrt(x * x + y * y + z * z) || 1;
    creased[3 * corner] = x / length;
    creased[3 * corner + 1] = y / length;
    creased[3 * corner + 2] = z / length;
  }
  return creased;
}
