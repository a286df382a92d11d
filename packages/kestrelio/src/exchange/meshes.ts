import type { _Body } from '../topology/body.ts';
import { Mesh } from '../meshes/mesh.ts';
import { tessellate } from '../meshes/tessellation.ts';
import { _items } from './items.ts';

export interface MeshFileOptions {
  /** How far the triangles may lie off the shape, in millimetres; by default a thousandth of its size. */
  tolerance?: number | null;
  /** How far the surface may turn from one triangle to the next, in degrees. */
  angle?: number;
  /** The longest side of a triangle, in millimetres. */
  maxEdge?: number | null;
}
export const MESH_OPTIONS = ['tolerance', 'angle', 'maxEdge'] as const;

export interface _Meshed {
  readonly item: _Body | Mesh;
  readonly mesh: Mesh;
}

/** The triangles of each item to write. */
export function _meshes(
  shapes: unknown,
  { tolerance = null, angle = 15, maxEdge = null }: MeshFileOptions,
  what: string,
): _Meshed[] {
  const meshes = _items(shapes, false, what).map((item) => ({
    item,
    mesh: item instanceof Mesh ? item : tessellate(item, tolerance, angle, { maxEdge }),
  }));
  if (meshes.length === 0) throw new RangeError(`${what}: nothing to write`);
  return meshes;
}
