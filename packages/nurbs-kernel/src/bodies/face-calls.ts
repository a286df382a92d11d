import type { CurveId, KernelFace, Point } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { curvatureOf, type SurfaceCurvature } from '../surfaces/curvature.ts';
import { normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { isoCurveOf } from '../surfaces/iso-curve.ts';
import { type SeamlessBall, seamlessBall } from './balls/seamless.ts';
import { faceOf } from './items.ts';
import { outwardNormalOf } from './outward-normal.ts';
import { projectOnFace } from './projection.ts';
import { regionOf } from './uv-region.ts';

/** Calls that take a face where those of `SurfaceCalls` take a surface. */
export interface FaceCalls {
  face_curvature(face: KernelFace, u: number, v: number): FaceCurvatureRecord;
  /** One new curve for each piece that lies inside the face. */
  face_iso_curves(face: KernelFace, constantU: boolean, parameter: number): readonly CurveId[];
  /** The curve along the normals onto the faces: of each result the first entry is a new curve. */
  normal_project(
    faces: readonly KernelFace[],
    curve: CurveId,
    tolerance: number,
  ): readonly (readonly [CurveId])[];
  face_point_at_uv(face: KernelFace, u: number, v: number): Point;
  /** The surface's own normal. */
  face_normal_at_uv(face: KernelFace, u: number, v: number): Point;
  face_outward_normal_at_uv(face: KernelFace, u: number, v: number): Point;
  /** How files should tell a face on a ball that has a seam beside its rims; null for all others. */
  seamless_ball(face: KernelFace): SeamlessBall | null;
}

/** Seen from outside: curvatures are positive where the face curves away from its outward normal. */
interface FaceCurvatureRecord extends SurfaceCurvature {
  readonly normal: Point;
}

export function faceCalls(kernel: Kernel): FaceCalls {
  const outwardNormal = (id: KernelFace, u: number, v: number) =>
    outwardNormalOf(faceOf(kernel, id), u, v);
  return {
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
    seamless_ball: ({ body, index }) => seamlessBall(kernel.bodies.get(body).data, index),
    face_curvature(id, u, v) {
      const { surface, natural } = faceOf(kernel, id);
      return { ...curvatureOf(surface, u, v, natural), normal: outwardNormal(id, u, v) };
    },
  };
}
