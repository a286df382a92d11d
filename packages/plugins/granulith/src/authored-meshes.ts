/*
 * Checks meshes that a model hands over as lists, and copies them into typed arrays.
 * `isAuthoredMesh` looks only at the kind of value, while `validateMeshArrays` throws for contents
 * that can't be drawn. Its checks build on one another: once the triples, coordinates and indices
 * are known to be sound, `hasArea` and `isLine` can read corners without testing them.
 */
import { isPlainRecord } from '@zorlen/core';
import type { CollectedMesh } from './mesh-sink.ts';

/** A mesh that a model returns in place of a body. It is shown as it is. */
export interface AuthoredMesh {
  readonly vertices: ArrayLike<number>;
  readonly triangles: ArrayLike<number>;
  /** Keeps triangles whose corners are different points of one line: some meshes are closed only with them. */
  readonly keepCollinear?: boolean;
}

export function isAuthoredMesh(value: unknown): value is AuthoredMesh {
  return (
    isPlainRecord(value) && isNumberList(value['vertices']) && isNumberList(value['triangles'])
  );
}

function isNumberList(value: unknown): boolean {
  return Array.isArray(value) || ArrayBuffer.isView(value);
}

/** Copies a mesh that can be drawn, and leaves out triangles without an area. */
export function validateMeshArrays(mesh: AuthoredMesh, label: string): CollectedMesh {
  // Rounding to 32 bits comes first, so a coordinate such as 1e39 turns into Infinity and is
  // refused below.
  const vertices = Float32Array.from(mesh.vertices);
  const count = vertices.length / 3;
  if (vertices.length === 0 || mesh.triangles.length === 0) {
    throw new TypeError(`Granulith ${label} is empty. Return [] for an empty scene.`);
  }
  if (!Number.isInteger(count) || mesh.triangles.length % 3 !== 0) {
    throw new TypeError(`Granulith ${label} must contain vertex and triangle triples.`);
  }
  if (!vertices.every(Number.isFinite)) {
    throw new TypeError(`Granulith ${label} contains a non-finite vertex coordinate.`);
  }
  const triangles = Uint32Array.from(mesh.triangles, (index) => {
    if (Number.isInteger(index) && index >= 0 && index < count) return index;
    throw new TypeError(
      `Granulith ${label} triangle index ${index} is outside its ${count} vertices.`,
    );
  });
  // `kept` is where the next triangle is written. It never passes `at`, so triangles move forward
  // in place and keep their order.
  let kept = 0;
  let hasSurface = false;
  for (let at = 0; at < triangles.length; at += 3) {
    const corners = triangles.subarray(at, at + 3);
    const isSurface = hasArea(vertices, corners);
    if (!isSurface && !(mesh.keepCollinear && isLine(vertices, corners))) continue;
    // Lines alone don't make a mesh: at least one triangle needs an area.
    hasSurface ||= isSurface;
    triangles.copyWithin(kept, at, at + 3);
    kept += 3;
  }
  if (hasSurface) return { vertices, triangles: triangles.slice(0, kept) };
  throw new TypeError(
    `Granulith ${label} is empty: every triangle has zero area. Return [] for an empty scene.`,
  );
}

function hasArea(vertices: Float32Array, corners: Uint32Array): boolean {
  const [a, b, c] = [3 * corners[0]!, 3 * corners[1]!, 3 * corners[2]!];
  const ux = vertices[b]! - vertices[a]!;
  const uy = vertices[b + 1]! - vertices[a + 1]!;
  const uz = vertices[b + 2]! - vertices[a + 2]!;
  const vx = vertices[c]! - vertices[a]!;
  const vy = vertices[c + 1]! - vertices[a + 1]!;
  const vz = vertices[c + 2]! - vertices[a + 2]!;
  // The cross product of two edges is zero only if all three pairs are equal. There is no
  // tolerance.
  return uy * vz !== uz * vy || uz * vx !== ux * vz || ux * vy !== uy * vx;
}

function isLine(vertices: Float32Array, corners: Uint32Array): boolean {
  // Compares coordinates and not indices, so two vertices at one place count once.
  const places = Array.from(corners, (corner) =>
    vertices.subarray(3 * corner, 3 * corner + 3).join(' '),
  );
  return new Set(places).size === 3;
}
