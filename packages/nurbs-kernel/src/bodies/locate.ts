/*
 * Answers where points lie on faces and edges and in whole bodies. Each call looks up its ids in
 * the kernel afresh, hands the stored geometry to the search or classification that fits, and
 * reshapes the outcome into the tuples that callers get. Nothing is kept here between calls except
 * the kernel itself.
 */
import type { BrepId, KernelEdge, KernelFace, Point, UV } from '../records.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Kernel } from '../objects.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { classifyPoints, type PointPlace } from './classify.ts';
import { closestOnFace } from './closest-on-face.ts';
import { edgeOf, faceOf } from './items.ts';
import { regionOf } from './uv-region.ts';

/** Places on faces and edges, and where points lie in a body. */
export interface LocateCalls {
  face_classify_uv(face: KernelFace, u: number, v: number): 'inside' | 'outside' | 'boundary';
  /** A point well inside the face. */
  face_interior_point(face: KernelFace): Point;
  face_closest_point(
    face: KernelFace,
    point: Point,
  ): readonly [point: Point, parameters: UV, distance: number];
  /** In a cavity, a point is outside. */
  classify_points(brep: BrepId, points: readonly Point[], tolerance: number): readonly PointPlace[];
  edge_closest_point(
    edge: KernelEdge,
    point: Point,
  ): readonly [point: Point, parameter: number, distance: number];
}

export function locateCalls(kernel: Kernel): LocateCalls {
  return {
    // A face number that the body doesn't have throws invalid input instead of giving 'outside'.
    face_classify_uv: (face, u, v) => regionOf(faceOf(kernel, face)).classify(u, v),
    face_interior_point(id) {
      const face = faceOf(kernel, id);
      return pointOnSurface(face.surface, ...regionOf(face).middle);
    },
    face_closest_point(id, target) {
      // The search needs the data of the whole body besides the face, so the body is looked up as
      // well.
      const { data } = kernel.bodies.get(id.body);
      const { point, u, v, distance } = closestOnFace(data, faceOf(kernel, id), target);
      return [point, [u, v], distance];
    },
    classify_points: (id, points, tolerance) =>
      classifyPoints(kernel.bodies.get(id).data, points, tolerance),
    edge_closest_point(edge, target) {
      // An edge without a curve is refused by the lookup, so the search always has one.
      const { point, t, distance } = closestOnCurve(edgeOf(kernel, edge).curve, target);
      return [point, t, distance];
    },
  };
}
