import type { _Body } from '../topology/body.ts';
import { ext } from '../kernel/module.ts';
import { Mesh } from '../meshes/mesh.ts';
import { _triangulate } from '../meshes/tessellation.ts';
import type { Color } from './bitmap-text.ts';
import { type _Camera, _dot } from './camera.ts';
import { type Adjacency, type Triple, _adjacency } from './mesh-cuts.ts';
import type { CurvatureKind } from './options.ts';

/** A body as pictures draw it. Triangles share no corners, and have nine numbers each. */
export class SceneBody {
  readonly tris: Float64Array;
  /** The normal at each corner. */
  readonly norms: Float32Array;
  readonly rgb: Color;
  /** Whether it encloses a volume, so that nobody sees its faces from behind. */
  readonly closed: boolean;
  /** Its edges, six numbers for each straight piece. */
  readonly segs: Float64Array;
  /** The edges between faces that continue each other, likewise. */
  readonly smoothSegs: Float64Array;
  readonly mesh: Mesh | null;
  readonly source: _Body | null;
  /** The own colour of each triangle's face; no numbers where it has none. */
  readonly faceRgb: Float64Array | null;
  #curvatures: readonly [k1: Float64Array, k2: Float64Array] | undefined;
  #adjacency: Adjacency | undefined;

  constructor(fields: Omit<SceneBody, 'count' | 'curvature' | 'adjacency'>) {
    this.tris = fields.tris;
    this.norms = fields.norms;
    this.rgb = fields.rgb;
    this.closed = fields.closed;
    this.segs = fields.segs;
    this.smoothSegs = fields.smoothSegs;
    this.mesh = fields.mesh;
    this.source = fields.source;
    this.faceRgb = fields.faceRgb;
  }

  /** The number of triangles. */
  get count(): number {
    return this.tris.length / 9;
  }

  /** How its surface bends at each corner; no numbers where there is no exact surface. */
  curvature(kind: CurvatureKind): Float64Array {
    const [k1, k2] = (this.#curvatures ??= _cornerCurvatures(this.mesh, this.source, this.count));
    if (kind === 'max') return k1;
    if (kind === 'min') return k2;
    const join =
      kind === 'mean' ? (a: number, b: number) => (a + b) / 2 : (a: number, b: number) => a * b;
    return k1.map((one, at) => join(one, k2[at]!));
  }

  adjacency(): Adjacency {
    return (this.#adjacency ??= _adjacency(this.tris));
  }
}

/** The principal curvatures at the corners of a mesh that keeps the kernel's own, the larger one first. */
export function _cornerCurvatures(
  mesh: Mesh | null,
  source: _Body | null,
  count: number,
): readonly [k1: Float64Array, k2: Float64Array] {
  const none = () => new Float64Array(3 * count).fill(Number.NaN);
  const poly = source && mesh?._poly?.pointer;
  const found = poly ? ext.poly_curvatures(poly) : null;
  if (!poly || !found) return [none(), none()];
  const { faces } = ext.poly_arrays(poly, false);
  const [, corners] = _triangulate(faces);
  const last = corners.reduce((most, corner) => Math.max(most, corner), -1);
  if (corners.length !== 3 * count || found.k1.length !== last + 1) return [none(), none()];
  return [
    Float64Array.from(corners, (corner) => found.k1[corner]!),
    Float64Array.from(corners, (corner) => found.k2[corner]!),
  ];
}

/** The corners and normals of a mesh, nine numbers for each triangle. */
export function _meshArrays({
  vertices,
  triangles,
  normals,
  triangleNormals,
}: Mesh): readonly [corners: Float64Array, normals: Float32Array] {
  const corners = new Float64Array(3 * triangles.length);
  for (const [at, vertex] of triangles.entries()) {
    corners[3 * at] = vertices[3 * vertex]!;
    corners[3 * at + 1] = vertices[3 * vertex + 1]!;
    corners[3 * at + 2] = vertices[3 * vertex + 2]!;
  }
  if (normals) return [corners, normals];
  const flat = triangleNormals;
  return [corners, Float32Array.from(corners, (_, at) => flat[3 * Math.floor(at / 9) + (at % 3)]!)];
}

/**
 * The outline of curved faces: the edges between triangles that face the viewer and others that don't. Where the two meet
 * at an angle, an edge of the body is drawn already.
 */
export function _silhouettes(body: SceneBody, { back }: _Camera): Float64Array {
  const [t0, t1, ends] = body.adjacency();
  const normals = Array.from({ length: body.count }, (_, triangle) => meanNormal(body, triangle));
  const isSeen = normals.map((normal) => _dot(normal, back) > 1e-9);
  const found: number[] = [];
  for (let edge = 0; edge < t0.length; edge += 1) {
    const [one, other] = [t0[edge]!, t1[edge]!];
    if (isSeen[one] === isSeen[other]) continue;
    if (_dot(normals[one]!, normals[other]!) < CREASE) continue;
    for (let at = 6 * edge; at < 6 * edge + 6; at += 1) found.push(ends[at]!);
  }
  return Float64Array.from(found);
}

const CREASE = Math.cos(Math.PI / 6);

function meanNormal({ norms }: SceneBody, triangle: number): Triple {
  const at = 9 * triangle;
  const x = norms[at]! + norms[at + 3]! + norms[at + 6]!;
  const y = norms[at + 1]! + norms[at + 4]! + norms[at + 7]!;
  const z = norms[at + 2]! + norms[at + 5]! + norms[at + 8]!;
  const length = Math.sqrt(x * x + y * y + z * z) || 1;
  return [x / length, y / length, z / length];
}
