import type { Prototype } from '../bodies/prototype.ts';
import { type PointOfSurface, closestOnSurface, refineOnSurface } from '../surfaces/closest.ts';
import { curvatureOf } from '../surfaces/curvature.ts';
import type { Surface } from '../surfaces/data.ts';
import { norm, type Vector } from '../vectors.ts';
import type { PolygonMesh } from './data.ts';

/** The principal curvatures, positive where a face curves away from its outward normal: `k1` is the larger one. */
export interface MeshCurvatures {
  readonly k1: Float64Array;
  readonly k2: Float64Array;
}

/** How a solid's faces bend at the corners of its mesh, which lies in the solid's own frame. */
export function curvaturesOf(
  { data }: Prototype,
  { points, polygons, faces }: PolygonMesh,
): MeshCurvatures {
  const corners = polygons.length - faces.length;
  const k1 = new Float64Array(corners);
  const k2 = new Float64Array(corners);
  const known = new Map<number, readonly [k1: number, k2: number]>();
  const searches = data.faces.map(({ surface }) => searchOn(surface));
  const at = (face: number, point: number): readonly [number, number] => {
    const { surface, natural } = data.faces[face]!;
    if (surface.kind === 'plane') return FLAT;
    return known.getOrInsertComputed(face * POINTS + point, () => {
      const place: Vector = [points[3 * point]!, points[3 * point + 1]!, points[3 * point + 2]!];
      const { u, v } = searches[face]!(place);
      const found = curvatureOf(surface, u, v, natural);
      return [found.k1, found.k2];
    });
  };
  let corner = 0;
  let from = 0;
  for (const face of faces) {
    const count = polygons[from]!;
    const own = Array.from({ length: count }, (_, next) => at(face, polygons[from + 1 + next]!));
    // A surface has no curvature at its poles, so they take that of their neighbours.
    const usual = own.find(isFinitePair);
    for (const pair of own) {
      [k1[corner], k2[corner]] = isFinitePair(pair) ? pair : (usual ?? pair);
      corner += 1;
    }
    from += count + 1;
  }
  return { k1, k2 };
}

/** Finds places of points on a surface, the faster the nearer they are to the last one. */
function searchOn(surface: Surface): (point: Vector) => PointOfSurface {
  if ('frame' in surface) return (point) => closestOnSurface(surface, point);
  let last: PointOfSurface | undefined;
  return (point) => {
    const near = last && refineOnSurface(surface, point, last.u, last.v);
    // Meshes have single precision.
    last = near && near.distance <= 1e-6 * norm(point) ? near : closestOnSurface(surface, point);
    return last;
  };
}

const FLAT = [0, 0] as const;
const POINTS = 2 ** 32; // more than a mesh can number

const isFinitePair = ([k1, k2]: readonly [number, number]) =>
  Number.isFinite(k1) && Number.isFinite(k2);
