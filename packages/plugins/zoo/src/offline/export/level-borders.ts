import { weld } from '@zorlen/gltf';
import { dot, type Vector } from '@zorlen/kinematics/vectors';

interface FaceMesh {
  readonly vertices: Float32Array;
  readonly normals: Float32Array;
  /** The triangles of each face. */
  readonly faces: readonly Uint32Array[];
}

/**
 * Leaves out the lines that run across a flat side. Unions keep the faces of their solids apart, since programs go on naming
 * them, and where these are level, the solids would look as if they weren't joined.
 */
export function withoutLevelBorders(
  lines: Float32Array,
  { vertices, normals, faces }: FaceMesh,
): Float32Array {
  const [corners, ends] = weld([vertices, lines]).ids as [Uint32Array, Uint32Array];
  const sidesOf = new Map<number, (Vector | undefined)[]>(); // the faces at each segment, by where they look if they are flat
  const segments = Float64Array.from({ length: ends.length / 2 }, (_, index) =>
    numberOf(ends[index * 2]!, ends[index * 2 + 1]!),
  );
  for (const segment of segments) sidesOf.set(segment, []);
  for (const face of faces) {
    const direction = directionOf(face, normals);
    for (const [at, vertex] of face.entries()) {
      const next = face[at % 3 === 2 ? at - 2 : at + 1]!;
      sidesOf.get(numberOf(corners[vertex]!, corners[next]!))?.push(direction);
    }
  }
  const isLevel = (segment: number) => {
    const [one, other, ...more] = sidesOf.get(segment)!;
    return one && other && more.length === 0 && dot(one, other) > LEVEL;
  };
  const left = segments.map((segment) => (isLevel(segment) ? 1 : 0));
  return left.includes(1) ? lines.filter((_, at) => left[Math.floor(at / 6)] === 0) : lines;
}

const LEVEL = 1 - 1e-6;

/** Gives a segment the same number from both of its ends. */
const numberOf = (one: number, other: number) =>
  Math.min(one, other) * 2 ** 26 + Math.max(one, other);

/** Where a flat face looks. */
function directionOf(face: Uint32Array, normals: Float32Array): Vector | undefined {
  const normalAt = (vertex: number) => normals.subarray(vertex * 3, vertex * 3 + 3);
  const [x, y, z] = normalAt(face[0]!) as unknown as Vector;
  const isFlat = face.every((vertex) => {
    const [a, b, c] = normalAt(vertex) as unknown as Vector;
    return x * a + y * b + z * c > LEVEL;
  });
  return isFlat ? [x, y, z] : undefined;
}
