import type { ManifoldToplevel } from 'manifold-3d';
import type { Prototype } from '../bodies/prototype.ts';
import type { RawCalls, MeshCalls, PolyId } from '../contract.ts';
import { polylineOf } from '../curves/polyline.ts';
import type { Kernel } from '../objects.ts';
import { identity, movePoint, moveVector, type Matrix } from '../placements.ts';
import { invalidInput, notSupported } from '../runtime/failures.ts';
import { curvaturesOf } from './curvatures.ts';
import { withCounts, type PolygonMesh } from './data.ts';
import { overlapVolume } from './overlap.ts';
import { viewSolid } from './solid-view.ts';
import { tessellate } from './tessellate.ts';
import { mergedPoints } from './weld.ts';

export function meshCalls(
  { bodies, polys }: Kernel,
  manifold: ManifoldToplevel,
): Pick<RawCalls, keyof MeshCalls> {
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
