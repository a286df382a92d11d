import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { createBody, type Body } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import { descentThrough } from '../bodies/history.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import type { Point, RawCalls, SweepCalls } from '../contract.ts';
import { lineBetween } from '../curves/make.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput, noResult, notSupported } from '../runtime/failures.ts';
import { norm } from '../vectors.ts';
import { planPlanarFaces } from './planar-faces.ts';

/** Flat faces, and the solids that they sweep. */
export function sweepCalls({ oc, bodies, curves }: Kernel): Pick<RawCalls, keyof SweepCalls> {
  const planarFaces = (ids: readonly number[], normal?: Point) =>
    buildBody(oc, planPlanarFaces(ids.map(curves.get), normal));
  return {
    create_rectangle([x, y, z], width, height) {
      const corners: Point[] = [
        [x, y, z],
        [x + width, y, z],
        [x + width, y + height, z],
        [x, y + height, z],
      ];
      return corners.map((corner, i) => curves.add(lineBetween(corner, corners[(i + 1) % 4]!)));
    },
    create_planar_faces(ids, normal) {
      const body = planarFaces(ids, normal);
      for (const id of ids) curves.delete(id);
      return bodies.add(body);
    },
    extrude_faces(id, vector) {
      if (!(norm(vector) > 0 && vector.every(Number.isFinite))) {
        throw invalidInput('an extrusion needs a length');
      }
      return bodies.add(extrude(oc, bodies.get(id), vector));
    },
    rotational_sweep(ids, origin, direction, angle, cap) {
      if (!cap) throw notSupported('open curves do not revolve', 'close them to a region');
      const section = planarFaces(ids);
      try {
        return bodies.add(createBody(oc, revolve(oc, section.shape, origin, direction, angle)));
      } finally {
        section.release();
      }
    },
  };
}

/** The solids that flat faces sweep along a vector. Each keeps the tag of its face at its foot. */
function extrude(oc: OpenCascadeInstance, body: Body, vector: Point): Body {
  const { prototype } = body;
  using stack = new DisposableStack();
  const owned = (shape: TopoDS_Shape) => stack.adopt(shape, (item) => item.delete());
  const faces = prototype.data.faces.map((_, face) =>
    owned(body.placeItem(prototype.nativeFaces.FindKey(face + 1))),
  );
  const section = faces.length === 1 ? faces[0]! : owned(compoundOf(oc, faces));
  using along = new oc.gp_Vec(...vector);
  using maker = new oc.BRepPrimAPI_MakePrism(section, along);
  if (!maker.IsDone()) throw noResult('the faces do not sweep a solid');
  const solid = createBody(oc, maker.Shape());
  solid.marks = descentThrough(maker, [body], solid);
  return solid;
}

function revolve(
  oc: OpenCascadeInstance,
  section: TopoDS_Shape,
  origin: Point,
  direction: Point,
  angle: number,
): TopoDS_Shape {
  using point = new oc.gp_Pnt(...origin);
  using along = new oc.gp_Dir(...direction);
  using axis = new oc.gp_Ax1(point, along);
  using maker =
    angle >= 360
      ? new oc.BRepPrimAPI_MakeRevol(section, axis)
      : new oc.BRepPrimAPI_MakeRevol(section, axis, (angle * Math.PI) / 180, false);
  if (!maker.IsDone()) throw noResult('the outline does not sweep a solid');
  return maker.Shape();
}
