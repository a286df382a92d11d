import type { ManifoldToplevel } from 'manifold-3d';
import type { Prototype } from '../bodies/prototype.ts';
import type { BrepId, KernelFace, PolyId } from '../records.ts';
import { polylineOf } from '../curves/polyline.ts';
import type { Kernel } from '../objects.ts';
import { identity, movePoint, moveVector, type Matrix } from '../placements.ts';
import { invalidInput, notSupported } from '../runtime/failures.ts';
import { curvaturesOf, type MeshCurvatures } from './curvatures.ts';
import { withCounts, type PolygonMesh } from './data.ts';
import { overlapVolume } from './overlap.ts';
import { type SolidView, viewSolid } from './solid-view.ts';
import { tessellate } from './tessellate.ts';
import { mergedPoints } from './weld.ts';

export interface MeshCalls {
  delete_polybrep(poly: PolyId): void;
  tessellate(brep: BrepId, options: TessellationOptions): PolyId;
  /**
   * What is to be seen of the body's solid, in the solid's own frame; null where only `tessellate` shows it well. It is
   * quicker, but in single precision. Nobody may change it, as it serves the solid's copies too.
   */
  solid_view(brep: BrepId, chordHeight: number, angle: number): SolidView | null;
  tessellation_algorithm(brep: BrepId, options: TessellationOptions): string;
  /** How far the grid that `max_edge_length` forces lies off the face. */
  grid_deviation(face: KernelFace, options: TessellationOptions): number;
  /** The points of all edges' polylines, x, y and z each, and how many each edge has. */
  tessellate_boundaries(
    brep: BrepId,
    options: { readonly angle_tolerance_deg: number },
  ): readonly [points: Float64Array, counts: readonly number[]];
  poly_arrays(poly: PolyId, normals: boolean, brep?: BrepId | null): PolyArrays;
  /** For each polygon its face in the body. */
  poly_face_indices(poly: PolyId, brep: BrepId): Int32Array;
  /** How the exact faces bend at each corner of each polygon, or null for a mesh that was made of no body. */
  poly_curvatures(poly: PolyId): MeshCurvatures | null;
  /**
   * The volume that a mesh of triangles has in common with the others, or with `isOutside` what it has outside of them;
   * null where one isn't closed.
   */
  poly_overlap(poly: PolyId, others: readonly PolyId[], isOutside: boolean): number | null;
  poly_from_triangles(points: Float64Array, triangles: Uint32Array): PolyId;
}

interface PolyArrays {
  readonly points: Float64Array;
  /** For each polygon its count of corners, then the numbers of its points. */
  readonly faces: Uint32Array;
  /** x, y and z for each corner of each polygon, when asked for. */
  readonly normals: Float32Array | null;
}

export interface TessellationOptions {
  /** The farthest that a triangle may lie off its face. */
  readonly chord_height_tolerance: number;
  readonly curve_angle_tolerance_deg?: number;
  readonly surface_angle_tolerance_deg?: number;
  /** The longest side of a triangle; 0 for no limit. */
  readonly max_edge_length?: number;
}

/** The calls that take keywords, as this file writes them: with all arguments in the order of `signatures`. */
export interface PositionalMeshCalls {
  tessellate(
    brep: BrepId,
    chordHeight: number,
    curveAngle: number,
    surfaceAngle: number,
    maxEdge: number,
  ): PolyId;
  tessellation_algorithm(
    brep: BrepId,
    chordHeight: number,
    surfaceAngle: number,
    maxEdge: number,
  ): string;
  grid_deviation(
    face: KernelFace,
    chordHeight: number,
    surfaceAngle: number,
    maxEdge: number,
  ): number;
  tessellate_boundaries(
    brep: BrepId,
    angle: number,
  ): readonly [points: Float64Array, counts: readonly number[]];
}

export function meshCalls(
  { bodies, polys }: Kernel,
  manifold: ManifoldToplevel,
): Omit<MeshCalls, keyof PositionalMeshCalls> & PositionalMeshCalls {
  /** What each mesh was made from, with the mesh in the solid's own frame. */
  const origins = new WeakMap<PolygonMesh, readonly [Prototype, PolygonMesh]>();
  return {
    delete_polybrep: (poly) => void polys.delete(poly),
    tessellate(brep, chordHeight, _curveAngle, angle, maxEdge): PolyId {
      if (!(chordHeight > 0 && angle > 0)) {
        throw invalidInput('a mesh needs a chord height and an angle above 0');
      }
      const { prototype, placement } = bodies.get(brep);
      const mesh = tessellate(prototype, { chordHeight, angle, maxEdge });
      const moved = moveMesh(mesh, placement);
      origins.set(moved, [prototype, mesh]);
      return polys.add(moved);
    },
    solid_view: (brep, chordHeight, angle) =>
      viewSolid(bodies.get(brep).prototype, { chordHeight, angle }),
    tessellation_algorithm: () => 'triangles',
    grid_deviation() {
      throw notSupported('no face is meshed by a grid', 'measure the mesh itself');
    },
    tessellate_boundaries(brep, angle) {
      if (!(angle > 0)) throw invalidInput('polylines need an angle above 0');
      const polylines = bodies
        .get(brep)
        .data.edges.flatMap(({ curve }) =>
          curve ? [polylineOf(curve, (angle * Math.PI) / 180)] : [],
        );
      return [Float64Array.from(polylines.flat(2)), polylines.map((points) => points.length)];
    },
    poly_arrays(poly, wantsNormals) {
      const { points, polygons, normals } = polys.get(poly);
      // These are copies, since callers change theirs, and the mesh may serve other bodies too.
      return {
        points: points.slice(),
        faces: polygons.slice(),
        normals: wantsNormals ? (normals?.slice() ?? null) : null,
      };
    },
    poly_face_indices: (poly) => polys.get(poly).faces,
    poly_curvatures(poly) {
      const origin = origins.get(polys.get(poly));
      return origin ? curvaturesOf(...origin) : null;
    },
    poly_overlap: (poly, others, isOutside) =>
      overlapVolume(manifold, polys.get(poly), others.map(polys.get), isOutside),
    poly_from_triangles: (points, triangles) => polys.add(stitched(points, triangles)),
  };
}

/** Points and normals at the place of a copy. */
function moveMesh(mesh: PolygonMesh, placement: Matrix): PolygonMesh {
  if (placement === identity) return mesh;
  const moveAll = <Numbers extends Float64Array | Float32Array>(
    numbers: Numbers,
    move: typeof movePoint,
  ): Numbers => {
    const moved = numbers.slice() as Numbers;
    for (let at = 0; at < moved.length; at += 3) {
      moved.set(move(placement, [moved[at]!, moved[at + 1]!, moved[at + 2]!]), at);
    }
    return moved;
  };
  return {
    ...mesh,
    points: moveAll(mesh.points, movePoint),
    normals: mesh.normals && moveAll(mesh.normals, moveVector),
  };
}

/** Triangles that share their points where these lie in one place. Those that have no area then are left out. */
function stitched(points: Float64Array, triangles: Uint32Array): PolygonMesh {
  const merged = mergedPoints(points);
  const corners = triangles.map((point) => merged[point]!);
  const hasArea = (triangle: number) => {
    const [a, b, c] = corners.subarray(3 * triangle, 3 * triangle + 3);
    return a !== b && b !== c && c !== a;
  };
  const kept = corners.filter((_, at) => hasArea(Math.floor(at / 3)));
  if (kept.length === 0) throw invalidInput('no triangle has an area');
  return {
    points,
    polygons: withCounts(kept),
    normals: null,
    faces: new Int32Array(kept.length / 3).fill(-1),
  };
}
