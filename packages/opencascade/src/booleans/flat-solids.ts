import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { readPoint } from './places.ts';

/** Whether solids have no thickness, such as the tool of a slot whose width is set to 0. */
export function areFlat(oc: OpenCascadeInstance, solids: TopoDS_Shape): boolean {
  if (!isWithinPlane(oc, solids)) return false;
  // The ends of a cylinder's seam lie in a plane, too.
  const isPlane = (part: TopoDS_Shape) => {
    using face = oc.TopoDS.Face(part);
    using surface = new oc.BRepAdaptor_Surface(face, false);
    return surface.GetType() === 'GeomAbs_Plane';
  };
  return (
    exploreShapes(oc, solids, 'TopAbs_SOLID').some(() => true) &&
    exploreShapes(oc, solids, 'TopAbs_FACE').every(isPlane)
  );
}

/** Whether all corners lie in one plane. Of most solids, the first five tell. */
function isWithinPlane(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  let start: Vector | undefined;
  let along: Vector | undefined;
  let normal: Vector | undefined;
  for (const vertex of exploreShapes(oc, shape, 'TopAbs_VERTEX')) {
    using point = oc.BRep_Tool.Pnt(oc.TopoDS.Vertex(vertex));
    const [x, y, z] = readPoint(point);
    start ??= [x, y, z];
    const way: Vector = [x - start[0], y - start[1], z - start[2]];
    if (!along) along = directionOf(way);
    else if (!normal) normal = directionOf(cross(along, way));
    else if (Math.abs(dot(normal, way)) > EXACTNESS) return false;
  }
  return true;
}

const directionOf = (way: Vector) => (Math.hypot(...way) > EXACTNESS ? normalize(way) : undefined);

const EXACTNESS = 1e-9; // in mm
