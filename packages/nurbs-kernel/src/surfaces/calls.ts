import { faceOf } from '../bodies/items.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import { projectOnFace } from '../bodies/projection.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { KernelFace, SurfaceCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { closestOnSurface } from './closest.ts';
import { curvatureOf } from './curvature.ts';
import { normalOfSurface, pointOnSurface } from './evaluate.ts';
import { isoCurveOf } from './iso-curve.ts';
import { nurbsSurfaceOf } from './nurbs-form.ts';
import { surfaceRecordOf } from './record.ts';

type Calls = Pick<
  SurfaceCalls,
  | 'delete_surface'
  | 'surface_data'
  | 'surface_closest_point'
  | 'face_curvature'
  | 'face_iso_curves'
  | 'normal_project'
  | 'face_point_at_uv'
  | 'face_normal_at_uv'
  | 'face_outward_normal_at_uv'
>;

export function surfaceCalls(kernel: Kernel): Calls {
  const { surfaces } = kernel;
  const outwardNormal = (id: KernelFace, u: number, v: number) =>
    outwardNormalOf(faceOf(kernel, id), u, v);
  return {
    delete_surface: (id) => void surfaces.delete(id),
    surface_data: ((id: number, nurbs = false) => {
      const surface = surfaces.get(id);
      if (!nurbs) return surfaceRecordOf(surface);
      return { kind: surface.kind, ...nurbsSurfaceOf(surface) };
    }) as SurfaceCalls['surface_data'],
    surface_closest_point(id, target) {
      const { point, u, v, distance } = closestOnSurface(surfaces.get(id), target);
      return [point, [[u, v]], distance];
    },
    face_iso_curves(id, constantU, parameter) {
      const face = faceOf(kernel, id);
      return regionOf(face)
        .spans(constantU ? 1 : 0, parameter)
        .map((span) => kernel.curves.add(isoCurveOf(face.surface, constantU, parameter, span)));
    },
    normal_project: (faces, id, tolerance) =>
      faces
        .flatMap((face) => projectOnFace(kernel.curves.get(id), faceOf(kernel, face), tolerance))
        .map((curve) => [kernel.curves.add(curve)]),
    face_point_at_uv: (face, u, v) => pointOnSurface(faceOf(kernel, face).surface, u, v),
    face_normal_at_uv: (face, u, v) => normalOfSurface(faceOf(kernel, face).surface, u, v),
    face_outward_normal_at_uv: outwardNormal,
    face_curvature(id, u, v) {
      const { surface, natural } = faceOf(kernel, id);
      return { ...curvatureOf(surface, u, v, natural), normal: outwardNormal(id, u, v) };
    },
  };
}
