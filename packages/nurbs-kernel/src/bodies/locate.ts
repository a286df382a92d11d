import type { MeasureCalls, SurfaceCalls } from '../contract.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Kernel } from '../objects.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { classifyPoints } from './classify.ts';
import { closestOnFace } from './closest-on-face.ts';
import { edgeOf, faceOf } from './items.ts';
import { regionOf } from './uv-region.ts';

type LocateCalls = Pick<
  SurfaceCalls & MeasureCalls,
  | 'face_classify_uv'
  | 'face_interior_point'
  | 'face_closest_point'
  | 'edge_closest_point'
  | 'classify_points'
>;

/** Places on faces and edges. */
export function locateCalls(kernel: Kernel): LocateCalls {
  return {
    face_classify_uv: (face, u, v) => regionOf(faceOf(kernel, face)).classify(u, v),
    face_interior_point(id) {
      const face = faceOf(kernel, id);
      return pointOnSurface(face.surface, ...regionOf(face).middle);
    },
    face_closest_point(id, target) {
      const { data } = kernel.bodies.get(id.body);
      const { point, u, v, distance } = closestOnFace(data, faceOf(kernel, id), target);
      return [point, [u, v], distance];
    },
    classify_points: (id, points, tolerance) =>
      classifyPoints(kernel.bodies.get(id).data, points, tolerance),
    edge_closest_point(edge, target) {
      const { point, t, distance } = closestOnCurve(edgeOf(kernel, edge).curve, target);
      return [point, t, distance];
    },
  };
}
