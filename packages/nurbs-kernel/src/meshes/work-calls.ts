import type { ManifoldToplevel } from 'manifold-3d';
import { Vector3 } from 'three';
import type { BrepId, PolyId } from '../records.ts';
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

/**
 * What works on meshes as they are, and makes solids of them. Points are given as x, y and z one after the other,
 * triangles as three of their numbers.
 */
export interface MeshWorkCalls {
  poly_copy(poly: PolyId): PolyId;
  /** A new mesh of a member of `PolyBooleanOp`. Both have to be closed, and stay. */
  poly_boolean(a: PolyId, b: PolyId, operation: number): PolyId;
  /** How many edges belong to one triangle alone or to more than two. Points in one place count as one. */
  mesh_open_edges(vertices: Float64Array, triangles: Uint32Array): number;
  /** A normal for each corner of each triangle, smooth save over edges sharper than `angle` degrees. */
  crease_normals(vertices: Float64Array, triangles: Uint32Array, angle: number): Float32Array;
  /** The mesh without a share of its points, with its borders, and with corners of edges sharper than `angle` degrees. */
  decimate_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    fraction: number,
    angle: number,
  ): { readonly vertices: Float64Array; readonly triangles: Uint32Array };
  /** How far each point lies off the mesh. */
  mesh_nearest_points(
    vertices: Float64Array,
    triangles: Uint32Array,
    points: Float64Array,
  ): { readonly distances: Float64Array };
  /** The mesh with its holes closed, and with `isComplete` without what else is wrong with it. */
  repair_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    isComplete: boolean,
  ): {
    /** New points are counted after the old ones. */
    readonly triangles: Uint32Array;
    /** For each triangle the old one that it was, or a number below 0. */
    readonly sources: Int32Array;
    readonly new_vertices: Float64Array;
  };
  /** The solid within a closed mesh. There is none where it would have more than `maxFaces` faces, 0 for no limit. */
  brep_from_triangles(
    vertices: Float64Array,
    triangles: Uint32Array,
    areMerged: boolean,
    maxFaces: number,
  ): { readonly brep: BrepId | null; readonly faces: number };
}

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
