import { computeMinMax, type Bounds } from '../primitive-checks.ts';
import type { FaceMesh } from './shape-geometry.ts';

interface DrawnSolid {
  readonly faces: FaceMesh;
  readonly bounds?: Bounds | undefined;
  readonly edges?: { readonly lines: Float32Array };
}

/**
 * Gives the mesh of a copy from that of the solid in its own frame. What placing doesn't change is shared. The placement
 * has four rows; its determinant is negative for a mirrored copy.
 */
export function placeMesh<Mesh extends DrawnSolid>(
  mesh: Mesh,
  { placement, determinant = 1 }: { placement: readonly number[]; determinant?: number },
): Mesh {
  const { faces, bounds, edges } = mesh;
  const { vertices, normals, triangles, tangents } = faces;
  return {
    ...mesh,
    ...(bounds && { bounds: placeBounds(bounds, placement) }),
    faces: {
      ...faces,
      vertices: transformPoints(vertices, placement),
      normals: transformNormals(normals, placement),
      triangles: transformTriangles(triangles, determinant),
      ...(tangents && { tangents: transformTangents(tangents, placement, determinant) }),
    },
    ...(edges && { edges: { ...edges, lines: transformPoints(edges.lines, placement) } }),
  };
}

/** A part that is turned by no right angle has another box, which only its exact shape knows. */
function placeBounds({ min, max }: Bounds, placement: readonly number[]): Bounds | undefined {
  const isUpright = linearPartOf(placement).filter((part) => Math.abs(part) > 1e-9).length === 3;
  return isUpright ? computeMinMax(transformPoints([...min, ...max], placement)) : undefined;
}

/** Sums in the order in which OpenCascade does, so that a placed mesh equals one that was made in place. */
function transformPoints(
  points: ArrayLike<number>,
  [
    a = 0,
    b = 0,
    c = 0,
    x0 = 0,
    d = 0,
    e = 0,
    f = 0,
    y0 = 0,
    g = 0,
    h = 0,
    i = 0,
    z0 = 0,
  ]: readonly number[],
): Float32Array {
  const placed = new Float32Array(points.length - (points.length % 3));
  for (let at = 0; at < placed.length; at += 3) {
    const x = points[at]!;
    const y = points[at + 1]!;
    const z = points[at + 2]!;
    placed[at] = a * x + b * y + c * z + x0;
    placed[at + 1] = d * x + e * y + f * z + y0;
    placed[at + 2] = g * x + h * y + i * z + z0;
  }
  return placed;
}

type Matrix3 = readonly [number, number, number, number, number, number, number, number, number];

function transformNormals(normals: ArrayLike<number>, location: readonly number[]): Float32Array {
  const matrix = normalMatrix(location);
  if (matrix.every((value, index) => value === IDENTITY[index])) return Float32Array.from(normals);
  const turned = new Float32Array(normals.length - (normals.length % 3));
  transformDirections(normals, matrix, turned, 3);
  return turned;
}

const IDENTITY: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, 1];
const MIN_DETERMINANT = 1e-12;

/** The inverse transpose of the location's linear part. */
function normalMatrix(location: readonly number[]): Matrix3 {
  const [a, b, c, d, e, f, g, h, i] = linearPartOf(location);
  const determinant = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  if (Math.abs(determinant) < MIN_DETERMINANT) return IDENTITY;
  const cofactors = [
    e * i - f * h,
    f * g - d * i,
    d * h - e * g,
    c * h - b * i,
    a * i - c * g,
    b * g - a * h,
    b * f - c * e,
    c * d - a * f,
    a * e - b * d,
  ];
  return cofactors.map((cofactor) => cofactor / determinant) as unknown as Matrix3;
}

function linearPartOf([
  a = 0,
  b = 0,
  c = 0,
  ,
  d = 0,
  e = 0,
  f = 0,
  ,
  g = 0,
  h = 0,
  i = 0,
]: readonly number[]): Matrix3 {
  return [a, b, c, d, e, f, g, h, i];
}

/** Tangents lie in the surface, so they turn with the location itself. */
function transformTangents(
  tangents: Float64Array,
  location: readonly number[],
  determinant: number,
): Float64Array {
  const turned = new Float64Array(tangents.length);
  transformDirections(tangents, linearPartOf(location), turned, 4);
  for (let at = 3; at < tangents.length; at += 4)
    turned[at] = tangents[at]! * Math.sign(determinant);
  return turned;
}

/** Writes the directions with the length 1; one that vanishes points up. */
function transformDirections(
  directions: ArrayLike<number>,
  [a, b, c, d, e, f, g, h, i]: Matrix3,
  target: Float32Array | Float64Array,
  stride: number,
): void {
  for (let at = 0; at + 2 < target.length; at += stride) {
    const x = directions[at]!;
    const y = directions[at + 1]!;
    const z = directions[at + 2]!;
    const right = a * x + b * y + c * z;
    const back = d * x + e * y + f * z;
    const up = g * x + h * y + i * z;
    const length = Math.sqrt(right * right + back * back + up * up);
    target[at] = length === 0 ? 0 : right / length;
    target[at + 1] = length === 0 ? 0 : back / length;
    target[at + 2] = length === 0 ? 1 : up / length;
  }
}

const mirrored = new WeakMap<Uint32Array, Uint32Array>();

/** Turns the triangles of a mirrored copy round, so that they face outwards again. All such copies share them. */
function transformTriangles(triangles: Uint32Array, determinant: number): Uint32Array {
  if (determinant >= 0) return triangles;
  return mirrored.getOrInsertComputed(triangles, () => {
    const turned = triangles.slice();
    for (let at = 0; at < turned.length; at += 3) {
      turned[at + 1] = triangles[at + 2]!;
      turned[at + 2] = triangles[at + 1]!;
    }
    return turned;
  });
}
