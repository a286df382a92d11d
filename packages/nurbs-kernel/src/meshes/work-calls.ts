import type { ManifoldToplevel } from 'manifold-3d';
import { Vector3 } from 'three';
import type { MeshWorkCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { checkTime } from '../runtime/deadline.ts';
import { meshBoolean } from './booleans.ts';
import { createTree } from './bvh.ts';
import { decimate, type Simplifier } from './decimate.ts';
import { bodyOfTriangles } from './facets.ts';
import { repair } from './repair.ts';
import { countOpenEdges } from './sides.ts';
import { creaseNormals } from './triangles.ts';
import { mergedPoints } from './weld.ts';

const ROUNDS_BETWEEN_CHECKS = 4096;

/** What works on meshes as they are, and makes solids of them. */
export function meshWorkCalls(
  { oc, bodies, polys }: Kernel,
  manifold: ManifoldToplevel,
  simplifier: Simplifier,
): MeshWorkCalls {
  return {
    poly_copy: (poly) => polys.add(polys.get(poly)),
    poly_boolean: (a, b, operation) =>
      polys.add(meshBoolean(manifold, polys.get(a), polys.get(b), operation)),
    mesh_open_edges(vertices, triangles) {
      const merged = mergedPoints(vertices);
      return countOpenEdges(triangles.map((point) => merged[point]!));
    },
    crease_normals: (vertices, triangles, angle) =>
      creaseNormals(vertices, triangles, mergedPoints(vertices), angle),
    decimate_triangles: (vertices, triangles, fraction, angle) =>
      decimate(simplifier, vertices, triangles, fraction, angle),
    mesh_nearest_points(vertices, triangles, points) {
      const tree = createTree(vertices, triangles);
      const point = new Vector3();
      const distances = new Float64Array(points.length / 3);
      for (let at = 0; at < distances.length; at += 1) {
        if (at % ROUNDS_BETWEEN_CHECKS === 0) checkTime();
        distances[at] = tree.closestPointToPoint(point.fromArray(points, 3 * at))!.distance;
      }
      return { distances };
    },
    repair_triangles: repair,
    brep_from_triangles(vertices, triangles, areMerged, maxFaces) {
      const { body, faces } = bodyOfTriangles(oc, vertices, triangles, areMerged, maxFaces);
      return { brep: body && bodies.add(body), faces };
    },
  };
}
