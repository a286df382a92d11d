import type { ManifoldToplevel } from 'manifold-3d';
import type { RawCalls, MeshCalls, PolyId } from '../contract.ts';
import { polylineOf } from '../curves/polyline.ts';
import type { Kernel } from '../objects.ts';
import { identity, movePoint, moveVector, type Matrix } from '../placements.ts';
import { invalidInput, notSupported } from '../runtime/failures.ts';
import type { PolygonMesh } from './data.ts';
import { overlapVolume } from './overlap.ts';
import { tessellate } from './tessellate.ts';

export function meshCalls(
  { bodies, polys }: Kernel,
  manifold: ManifoldToplevel,
): Pick<RawCalls, keyof MeshCalls> {
  return {
    delete_polybrep: (poly) => void polys.delete(poly),
    tessellate(brep, chordHeight, _curveAngle, angle, maxEdge): PolyId {
      if (!(chordHeight > 0 && angle > 0)) {
        throw invalidInput('a mesh needs a chord height and an angle above 0');
      }
      const { prototype, placement } = bodies.get(brep);
      return polys.add(moveMesh(tessellate(prototype, { chordHeight, angle, maxEdge }), placement));
    },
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
      // Copies, as callers change theirs, and the mesh may serve other bodies too.
      return {
        points: points.slice(),
        faces: polygons.slice(),
        normals: wantsNormals ? (normals?.slice() ?? null) : null,
      };
    },
    poly_face_indices: (poly) => polys.get(poly).faces,
    poly_overlap: (poly, others, isOutside) =>
      overlapVolume(manifold, polys.get(poly), others.map(polys.get), isOutside),
    poly_from_triangles: (points, triangles) =>
      polys.add({
        points,
        polygons: withCounts(triangles),
        normals: null,
        faces: new Int32Array(triangles.length / 3).fill(-1),
      }),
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

function withCounts(triangles: Uint32Array): Uint32Array {
  const polygons = new Uint32Array((triangles.length / 3) * 4);
  for (let at = 0; at < triangles.length / 3; at += 1) {
    polygons[4 * at] = 3;
    polygons.set(triangles.subarray(3 * at, 3 * at + 3), 4 * at + 1);
  }
  return polygons;
}
