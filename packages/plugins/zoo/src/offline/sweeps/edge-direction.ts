import { cross, normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import { add } from '../frames.ts';
import type { Edge, Face, OpenCascadeInstance, Shape } from '../native-types.ts';
import { readCoordinates } from '../native-values.ts';
import { isReversed } from '../sketch/segments.ts';
import { facesOfEdge } from '../topology/lookups.ts';

/**
 * The direction halfway between the outsides of the faces that meet in the edge; at the rim of a surface, its outside.
 */
export function edgeExtrudeDirection(oc: OpenCascadeInstance, body: Shape, edge: Edge): Vector {
  const normals = facesOfEdge(oc, body, edge).map((face) => normalBeside(oc, face, edge));
  return normalize(normals.reduce(add, [0, 0, 0]));
}

/** The outward normal where the surface has the mean parameters of the edge's ends. */
function normalBeside(oc: OpenCascadeInstance, face: Face, edge: Edge): Vector {
  const [start, end] = [new oc.gp_Pnt2d(), new oc.gp_Pnt2d()];
  oc.BRep_Tool.UVPoints(edge, face, start, end);
  const surface = new oc.BRepAdaptor_Surface(face, false);
  const [point, alongU, alongV] = [new oc.gp_Pnt(), new oc.gp_Vec(), new oc.gp_Vec()];
  surface.D1((start.X() + end.X()) / 2, (start.Y() + end.Y()) / 2, point, alongU, alongV);
  const normal = normalize(cross(readCoordinates(alongU), readCoordinates(alongV)));
  return isReversed(face) ? scaled(normal, -1) : normal;
}
