import type { PolyHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { type Matrix, cofactorsOf, determinantOf } from '../values/matrices.ts';
import { Placeable } from '../topology/placeable.ts';
import { BoundBox } from '../values/box.ts';
import { Vector } from '../values/vector.ts';

/**
 * Triangles as three flat arrays. A triangle (a, b, c) faces the side of (b − a) × (c − a); a closed
 * mesh faces outward and has a positive volume.
 */
export class Mesh extends Placeable {
  /** x, y and z of each point, in millimetres. */
  readonly vertices: Float64Array;
  /** Three indices of points for each triangle. */
  readonly triangles: Uint32Array;
  /** x, y and z of the normal at each corner of each triangle, or null. */
  normals: Float32Array | null;
  name: string | null = null;
  color: unknown = null;

  /** The kernel's own mesh that this one was read from, as long as somebody needs it. */
  readonly _poly: PolyHandle | null;
  /** What `_fingerprint` gave for the arrays as they were read from `_poly`. */
  readonly _key: string | null;

  constructor(
    vertices: ArrayLike<number>,
    triangles: ArrayLike<number>,
    normals: ArrayLike<number> | null = null,
    poly: PolyHandle | null = null,
  ) {
    super();
    this.vertices = vertices instanceof Float64Array ? vertices : Float64Array.from(vertices);
    this.triangles = triangles instanceof Uint32Array ? triangles : Uint32Array.from(triangles);
    this.normals =
      normals === null || normals instanceof Float32Array ? normals : Float32Array.from(normals);
    checkArrays(this);
    this._poly = poly;
    this._key = poly && this._fingerprint();
  }

  /** The number of triangles. */
  get length(): number {
    return this.triangles.length / 3;
  }

  /** Frees the kernel's own mesh, if it was kept. The arrays stay. */
  dispose(): void {
    this._poly?.dispose();
  }

  [Symbol.dispose](): void {
    this.dispose();
  }

  /** One unit normal for each triangle; zero for one without area. */
  get triangleNormals(): Float64Array {
    return _flatNormals(this.vertices, this.triangles);
  }

  get area(): number {
    const { vertices, triangles } = this;
    let doubled = 0;
    for (let at = 0; at < triangles.length; at += 3) {
      doubled += Math.hypot(...crossOfSides(vertices, triangles, at));
    }
    return doubled / 2;
  }

  /** The volume that a closed mesh encloses, negative where it is inside out. */
  get volume(): number {
    const { vertices, triangles } = this;
    if (triangles.length === 0) return 0;
    // Far from the origin, the products would lose the digits that tell the volume.
    const { x: cx, y: cy, z: cz } = this.bbox().center;
    let sum = 0;
    for (let at = 0; at < triangles.length; at += 3) {
      const a = triangles[at]! * 3;
      const b = triangles[at + 1]! * 3;
      const c = triangles[at + 2]! * 3;
      const ax = vertices[a]! - cx;
      const ay = vertices[a + 1]! - cy;
      const az = vertices[a + 2]! - cz;
      const bx = vertices[b]! - cx;
      const by = vertices[b + 1]! - cy;
      const bz = vertices[b + 2]! - cz;
      const dx = vertices[c]! - cx;
      const dy = vertices[c + 1]! - cy;
      const dz = vertices[c + 2]! - cz;
      sum += ax * (by * dz - bz * dy) + ay * (bz * dx - bx * dz) + az * (bx * dy - by * dx);
    }
    return sum / 6;
  }

  bbox(): BoundBox {
    const { vertices } = this;
    if (vertices.length === 0) throw new RangeError('an empty mesh has no bounding box');
    const low = [Infinity, Infinity, Infinity];
    const high = [-Infinity, -Infinity, -Infinity];
    for (let at = 0; at < vertices.length; at += 1) {
      const value = vertices[at]!;
      const axis = at % 3;
      if (value < low[axis]!) low[axis] = value;
      if (value > high[axis]!) high[axis] = value;
    }
    return new BoundBox(new Vector(...(low as Triple)), new Vector(...(high as Triple)));
  }

  /** Whether each side of a triangle is the side of exactly one other. */
  isClosed(): boolean {
    return this._openEdgeCount() === 0;
  }

  override _transformed(matrix: Matrix): this {
    const vertices = moveVertices(this.vertices, matrix);
    const isMirrored = determinantOf(matrix) < 0;
    const normals = this.normals && turnNormals(this.normals, matrix, isMirrored);
    const triangles = this.triangles.slice();
    if (isMirrored) swapFirstAndThird(triangles, normals);
    const moved = new Mesh(vertices, triangles, normals);
    moved.name = this.name;
    moved.color = this.color;
    return moved as this;
  }

  /** Tells the arrays apart from others, and from what they were before they were written to. */
  _fingerprint(): string {
    const { vertices, triangles } = this;
    const sums = [checksumOf(vertices), checksumOf(triangles)];
    return [vertices.length, triangles.length, ...sums].join(':');
  }

  /** How many sides belong to one triangle alone or to more than two. */
  _openEdgeCount(): number {
    return this.length === 0 ? 0 : ext.mesh_open_edges(this.vertices, this.triangles);
  }
}

type Triple = [number, number, number];

/** All triangles of the meshes in one, as they lie: where they overlap, they go on overlapping. */
export function merge(meshes: readonly Mesh[]): Mesh {
  const vertices = new Float64Array(sumOf(meshes, (mesh) => mesh.vertices.length));
  const triangles = new Uint32Array(sumOf(meshes, (mesh) => mesh.triangles.length));
  const normals = new Float32Array(triangles.length * 3);
  let vertexAt = 0;
  let triangleAt = 0;
  for (const mesh of meshes) {
    const firstPoint = vertexAt / 3;
    vertices.set(mesh.vertices, vertexAt);
    triangles.set(
      mesh.triangles.map((point) => point + firstPoint),
      triangleAt,
    );
    normals.set(mesh.normals ?? atEachCorner(mesh.triangleNormals), triangleAt * 3);
    vertexAt += mesh.vertices.length;
    triangleAt += mesh.triangles.length;
  }
  return new Mesh(vertices, triangles, normals);
}

/** The unit normal of each whole triangle; zero for one without area. */
export function _flatNormals(
  vertices: ArrayLike<number>,
  triangles: ArrayLike<number>,
): Float64Array {
  const count = Math.floor(triangles.length / 3);
  const normals = new Float64Array(count * 3);
  for (let triangle = 0; triangle < count; triangle += 1) {
    const normal = crossOfSides(vertices, triangles, triangle * 3);
    const length = Math.hypot(...normal) || 1;
    normals.set(
      normal.map((part) => part / length),
      triangle * 3,
    );
  }
  return normals;
}

function checkArrays({ vertices, triangles, normals }: Mesh): void {
  if (vertices.length % 3 !== 0) throw new RangeError('a mesh takes three numbers for each point');
  if (triangles.length % 3 !== 0) {
    throw new RangeError('a mesh takes three points for each triangle');
  }
  const pointCount = vertices.length / 3;
  const stray = triangles.find((point) => point >= pointCount);
  if (stray !== undefined) {
    throw new RangeError(`a triangle names the point ${stray}, but the mesh has ${pointCount}`);
  }
  if (normals && normals.length !== triangles.length * 3) {
    throw new RangeError('a mesh takes a normal for each corner of each triangle');
  }
}

/** (b − a) × (c − a) of the triangle whose first corner stands at `at`. */
function crossOfSides(
  vertices: ArrayLike<number>,
  triangles: ArrayLike<number>,
  at: number,
): Triple {
  const a = triangles[at]! * 3;
  const b = triangles[at + 1]! * 3;
  const c = triangles[at + 2]! * 3;
  const ux = vertices[b]! - vertices[a]!;
  const uy = vertices[b + 1]! - vertices[a + 1]!;
  const uz = vertices[b + 2]! - vertices[a + 2]!;
  const vx = vertices[c]! - vertices[a]!;
  const vy = vertices[c + 1]! - vertices[a + 1]!;
  const vz = vertices[c + 2]! - vertices[a + 2]!;
  return [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
}

function moveVertices(vertices: Float64Array, m: Matrix): Float64Array {
  const moved = new Float64Array(vertices.length);
  for (let at = 0; at < vertices.length; at += 3) {
    const x = vertices[at]!;
    const y = vertices[at + 1]!;
    const z = vertices[at + 2]!;
    for (let row = 0; row < 3; row += 1) {
      const from = row * 4;
      moved[at + row] = m[from]! * x + m[from + 1]! * y + m[from + 2]! * z + m[from + 3]!;
    }
  }
  return moved;
}

/** Normals turn with the cofactors of the matrix, which keep them square to scaled surfaces. */
function turnNormals(normals: Float32Array, m: Matrix, isMirrored: boolean): Float32Array {
  const sign = isMirrored ? -1 : 1;
  const cofactors = cofactorsOf(m).map((one) => one * sign);
  const turned = new Float32Array(normals.length);
  for (let at = 0; at < normals.length; at += 3) {
    const [x, y, z] = [normals[at]!, normals[at + 1]!, normals[at + 2]!];
    const normal = [0, 3, 6].map(
      (row) => cofactors[row]! * x + cofactors[row + 1]! * y + cofactors[row + 2]! * z,
    );
    const length = Math.hypot(...normal) || 1;
    turned.set(
      normal.map((part) => part / length),
      at,
    );
  }
  return turned;
}

/** Turns each triangle round, as a mirrored mesh needs to go on facing outward. */
function swapFirstAndThird(triangles: Uint32Array, normals: Float32Array | null): void {
  for (let at = 0; at < triangles.length; at += 3) {
    const first = triangles[at]!;
    triangles[at] = triangles[at + 2]!;
    triangles[at + 2] = first;
    if (!normals) continue;
    const normal = normals.slice(at * 3, at * 3 + 3);
    normals.copyWithin(at * 3, at * 3 + 6, at * 3 + 9);
    normals.set(normal, at * 3 + 6);
  }
}

/** FNV-1a over the 32-bit words of an array's storage. */
function checksumOf(array: Float64Array | Uint32Array): number {
  const words = new Uint32Array(array.buffer, array.byteOffset, array.byteLength / 4);
  let sum = 2166136261;
  for (const word of words) sum = Math.imul(sum ^ word, 16777619);
  return sum >>> 0;
}

function atEachCorner(triangleNormals: Float64Array): Float32Array {
  return Float32Array.from({ length: triangleNormals.length * 3 }, (_, at) => {
    const triangle = Math.floor(at / 9);
    return triangleNormals[triangle * 3 + (at % 3)]!;
  });
}

const sumOf = (meshes: readonly Mesh[], measure: (mesh: Mesh) => number) =>
  meshes.reduce((sum, mesh) => sum + measure(mesh), 0);
