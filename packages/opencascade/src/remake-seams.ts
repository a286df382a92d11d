import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings } from './instance.ts';

/**
 * Has OpenCascade compute anew where edges lie on their surfaces. Cones of STEP files whose seam is off by a hair get no
 * triangles else, such as the countersinks of some programs. Doubling and halving changes no number.
 */
export function remakeSeams(oc: Bindings, shape: TopoDS_Shape): TopoDS_Shape {
  using doubled = scale(oc, shape, 2);
  return scale(oc, doubled, 0.5);
}

function scale(oc: Bindings, shape: TopoDS_Shape, factor: number): TopoDS_Shape {
  using origin = new oc.gp_Pnt(0, 0, 0);
  using scaling = new oc.gp_Trsf();
  scaling.SetScale(origin, factor);
  using maker = new oc.BRepBuilderAPI_Transform(shape, scaling, true, false);
  return maker.Shape();
}
