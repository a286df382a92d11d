import { computeNormal, dot, normalize, subtract, vectorAt, type Vector } from './vectors.ts';

// How a picture lies on the sides of a model that face +x, -x, +y, -y, +z and -z, seen from outside. The
// model stands Z up.
const SIDES: readonly { right: Vector; up: Vector }[] = [
  { right: [0, 1, 0], up: [0, 0, 1] },
  { right: [0, -1, 0], up: [0, 0, 1] },
  { right: [-1, 0, 0], up: [0, 0, 1] },
  { right: [1, 0, 0], up: [0, 0, 1] },
  { right: [1, 0, 0], up: [0, 1, 0] },
  { right: [-1, 0, 0], up: [0, 1, 0] },
];
const TIE = 1e-4; // a face at 45 degrees belongs to one side, whatever the rounding of its triangles

export interface ProjectedMesh {
  readonly positions: Float32Array;
  readonly normals: Float32Array;
  readonly indices: Uint32Array;
  /** One set of u, v for each vertex; a picture is one unit of the model wide and high. */
  readonly texCoords: Float32Array;
  readonly tangents: Float32Array;
}

/**
 * Makes the texture coordinates of a mesh that has none: each triangle takes the picture of the side of
 * the model that it faces. Vertices where sides meet are split; triangles keep their order, and so their
 * face groups.
 */
export function projectSurfaceCoordinates(mesh: {
  positions: ArrayLike<number>;
  normals: ArrayLike<number>;
  indices: ArrayLike<number>;
}): ProjectedMesh {
  const { corners, indices } = splitBySide(mesh.positions, mesh.indices);
  const positions = new Float32Array(corners.length * 3);
  const normals = new Float32Array(corners.length * 3);
  const texCoords = new Float32Array(corners.length * 2);
  const tangents = new Float32Array(corners.length * 4);
  for (const [index, { vertex, side }] of corners.entries()) {
    const { right, up } = SIDES[side]!;
    const position = vectorAt(mesh.positions, vertex);
    const normal = vectorAt(mesh.normals, vertex);
    positions.set(position, index * 3);
    normals.set(normal, index * 3);
    texCoords.set([dot(position, right), -dot(position, up)], index * 2); // v counts downwards
    tangents.set([...tangentOf(normal, right), 1], index * 4);
  }
  return { positions, normals, indices, texCoords, tangents };
}

/** Lists every vertex once for each side that its triangles face, and gives the indices into that list. */
function splitBySide(positions: ArrayLike<number>, indices: ArrayLike<number>) {
  const corners: { vertex: number; side: number }[] = [];
  const placeOf = new Map<number, number>();
  const split = new Uint32Array(indices.length);
  for (let first = 0; first < indices.length; first += 3) {
    const triangle = [indices[first]!, indices[first + 1]!, indices[first + 2]!] as const;
    const [a, b, c] = triangle;
    const side = sideOf(
      computeNormal(vectorAt(positions, a), vectorAt(positions, b), vectorAt(positions, c)),
    );
    for (const [offset, vertex] of triangle.entries()) {
      const key = vertex * SIDES.length + side;
      const place = placeOf.get(key) ?? corners.push({ vertex, side }) - 1;
      placeOf.set(key, place);
      split[first + offset] = place;
    }
  }
  return { corners, indices: split };
}

function sideOf(normal: Vector): number {
  const [x, y, z] = [Math.abs(normal[0]), Math.abs(normal[1]), Math.abs(normal[2])];
  const axis = x + TIE > Math.max(y, z) ? 0 : y + TIE > z ? 1 : 2;
  return axis * 2 + (normal[axis] < 0 ? 1 : 0);
}

/** The picture's axis to the right, laid onto the surface. */
function tangentOf(normal: Vector, right: Vector): Vector {
  const lean = dot(normal, right);
  const [x, y, z] = normal;
  const tangent = subtract(right, [x * lean, y * lean, z * lean]);
  return Math.hypot(...tangent) < 1e-6 ? right : normalize(tangent); // the normal points along the axis
}
