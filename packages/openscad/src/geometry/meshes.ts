import {
  partBodies,
  signedVolumeOf,
  turnFacesAlike,
  weld,
  weldTriangles,
  withoutBacks,
  type Vector,
} from '@zorlen/gltf';
import type { Manifold, Mesh } from 'manifold-3d';
import {
  moveCorners,
  withoutNoise,
  type GeometryKernel,
  type Point2,
  type Point3,
  type TriangleMesh,
} from './kernel.ts';
import { fillTinyHoles } from './open-meshes.ts';

export const leavesGaps = 'Its faces leave gaps or overlap, so they enclose no solid.';

/** Faces that enclose no volume. Whoever catches it says first whose they are. */
export class OpenMeshError extends Error {
  readonly mesh: TriangleMesh | undefined;

  constructor(message: string, mesh?: TriangleMesh) {
    super(message);
    this.mesh = mesh;
  }
}

const CALCULATION_NOISE = 1e-12; // models calculate points, and get 4.449999999999999 for 4.45

/** A solid from its faces, which are wound counter-clockwise as seen from outside. */
export function createMesh(
  kernel: GeometryKernel,
  points: readonly Point3[],
  faces: readonly (readonly number[])[],
): Manifold {
  const triangles = faces.flatMap((face) => triangulateFace(kernel, points, face));
  return createExactMesh(kernel, points, triangles);
}

/**
 * A solid whose corners keep all their digits. The library takes seven, and what is smaller than the last of them counts
 * as nothing from then on, also in what the solid is cut with. So it gets a small mesh, and then the exact places.
 */
export function createExactMesh(
  kernel: GeometryKernel,
  points: readonly Point3[],
  triangles: readonly number[],
): Manifold {
  const coordinates = Float64Array.from(points.flat(), (value) =>
    withoutNoise(value, CALCULATION_NOISE),
  );
  const size = coordinates.reduce((most, value) => Math.max(most, Math.abs(value)), 1);
  const positions = Float32Array.from(coordinates, (value) => value / size + 0); // no negative zeros
  let small: Manifold;
  try {
    const mesh = { positions, triangles: Uint32Array.from(triangles) };
    small = createTriangleMesh(kernel, partAtCommonEdges(mesh));
  } catch (error) {
    if (!(error instanceof OpenMeshError && error.mesh)) throw error;
    const mesh = { ...error.mesh, positions: Float32Array.from(coordinates) };
    throw new OpenMeshError(error.message, mesh);
  }
  return moveCorners(small, (corners) => {
    // The library has sorted them. Equal places have equal ids.
    const [given, sorted] = weld([positions, corners]).ids as [Uint32Array, Uint32Array];
    const exact = new Float64Array(coordinates.length);
    for (const [corner, id] of given.entries()) {
      exact.set(coordinates.subarray(corner * 3, corner * 3 + 3), id * 3);
    }
    for (const [corner, id] of sorted.entries()) {
      corners.set(exact.subarray(id * 3, id * 3 + 3), corner * 3);
    }
  });
}

/** The same for triangles of a file, which are sure to enclose something. */
export function createFileMesh(kernel: GeometryKernel, mesh: TriangleMesh): Manifold {
  const solid = createTriangleMesh(kernel, partAtCommonEdges(mesh));
  if (!solid.isEmpty()) return solid;
  solid.delete();
  throw new OpenMeshError(leavesGaps, mesh);
}

/**
 * Where bodies touch, such as the layers of a circuit board, or where two holes of one meet, more than two triangles have an
 * edge in common. The library may join the wrong ones there, and loses most of the solid at once or in a later operation.
 */
function partAtCommonEdges({ positions, triangles }: TriangleMesh): TriangleMesh {
  const { positions: points, corners } = weldTriangles([{ positions, indices: triangles }]);
  return partBodies({ positions: points, triangles: corners }) ?? { positions, triangles };
}

/** Triangles may have corners of their own where they meet: those are joined. */
export function createTriangleMesh(
  kernel: GeometryKernel,
  { positions, triangles }: TriangleMesh,
): Manifold {
  const { Manifold, Mesh } = kernel;
  if (triangles.length === 0) throw new OpenMeshError('Its faces enclose nothing.');
  const { triangles: triVerts } = turnOutward({ positions, triangles });
  const mesh = new Mesh({ numProp: 3, vertProperties: positions, triVerts });
  for (const isJoined of [false, true]) {
    if (isJoined) mesh.merge(); // takes long, and most meshes don't need it
    let solid: Manifold;
    try {
      solid = Manifold.ofMesh(mesh);
    } catch {
      continue; // It is told below.
    }
    const front = solid.isEmpty()
      ? withoutBacks({ positions, triangles: joinedTriangles(mesh) })
      : undefined;
    if (!front) return solid;
    solid.delete();
    return createTriangleMesh(kernel, front);
  }
  // Only what encloses a solid has an outside: open faces stay as the file has them.
  const joined = { positions, triangles: joinedTriangles({ ...mesh, triVerts: triangles }) };
  const mended = turnFacesAlike(joined) ?? fillTinyHoles(joined);
  if (mended) return createTriangleMesh(kernel, mended);
  throw new OpenMeshError(leavesGaps, joined);
}

function turnOutward({ positions, triangles }: TriangleMesh): TriangleMesh {
  const isOutward = signedVolumeOf(positions, triangles) >= 0;
  return { positions, triangles: isOutward ? triangles : triangles.toReversed() };
}

/** The triangles with one corner in place of those that the library found to be one. */
export function joinedTriangles({
  triVerts,
  mergeFromVert,
  mergeToVert,
}: Pick<Mesh, 'triVerts' | 'mergeFromVert' | 'mergeToVert'>): Uint32Array {
  const joined = new Map([...(mergeFromVert ?? [])].map((from, at) => [from, mergeToVert![at]!]));
  return triVerts.map((corner) => joined.get(corner) ?? corner);
}

export function triangulateFace(
  kernel: GeometryKernel,
  points: readonly Point3[],
  face: readonly number[],
): readonly number[] {
  if (face.length <= 3) return face.length === 3 ? face : [];
  const flat = flatten(face.map((index) => points[index]!));
  if (isConvex(flat)) {
    return face.slice(2).flatMap((third, index) => [face[0]!, face[index + 1]!, third]);
  }
  return kernel.triangulate([flat]).flatMap((corners) => corners.map((corner) => face[corner]!));
}

/** Looks at a face along that axis that it faces most, so that it stays counter-clockwise. */
function flatten(corners: readonly Point3[]): Point2[] {
  const normal = normalOf(corners);
  const sizes = normal.map(Math.abs);
  const axis = sizes.indexOf(Math.max(...sizes));
  const [first, second] = [(axis + 1) % 3, (axis + 2) % 3];
  const isSeenFromBehind = normal[axis]! < 0;
  return corners.map((corner) =>
    isSeenFromBehind ? [corner[second]!, corner[first]!] : [corner[first]!, corner[second]!],
  );
}

/** Where a face of these corners looks, twice as long as its area. */
export function normalOf(corners: readonly Vector[]): Vector {
  const normal: Point3 = [0, 0, 0];
  for (const [index, [x, y, z]] of corners.entries()) {
    const [u, v, w] = corners[(index + 1) % corners.length]!;
    normal[0] += (y - v) * (z + w);
    normal[1] += (z - w) * (x + u);
    normal[2] += (x - u) * (y + v);
  }
  return normal;
}

function isConvex(corners: readonly Point2[]): boolean {
  for (const [index, [x, y]] of corners.entries()) {
    const [u, v] = corners[(index + 1) % corners.length]!;
    const [s, t] = corners[(index + 2) % corners.length]!;
    if ((u - x) * (t - v) - (v - y) * (s - u) < 0) return false;
  }
  return turnsOnce(corners);
}

/** A star turns left at each corner too, but several times around. */
function turnsOnce(corners: readonly Point2[]): boolean {
  let changes = 0;
  let last = 0;
  for (const [index, [x]] of [...corners, corners[0]!].entries()) {
    const next = corners[(index + 1) % corners.length]![0];
    const direction = Math.sign(next - x);
    if (direction === 0) continue;
    if (last !== 0 && direction !== last) changes += 1;
    last = direction;
  }
  return changes <= 2;
}
