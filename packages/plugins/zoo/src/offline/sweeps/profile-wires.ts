import { badRequest } from '../errors.ts';
import type { Edge, Face, OpenCascadeInstance, Wire } from '../native-types.ts';
import { toShapeList } from '../native-values.ts';
import { connectEdges } from '../sketch/wires.ts';
import { exploredShapes } from '../subshapes.ts';

/** The wire through the edges in their order or, where they don't follow each other so, in any. */
export function wireFromEdges(oc: OpenCascadeInstance, edges: readonly Edge[]): Wire {
  const inOrder = new oc.BRepBuilderAPI_MakeWire();
  const isConnected =
    edges.length > 0 &&
    edges.every((edge) => {
      inOrder.Add(edge);
      return inOrder.IsDone();
    });
  if (isConnected) return inOrder.Wire();
  const inAnyOrder = new oc.BRepBuilderAPI_MakeWire();
  inAnyOrder.Add(toShapeList(oc, edges));
  if (!inAnyOrder.IsDone()) throw badRequest("The curves don't form one connected line.");
  return inAnyOrder.Wire();
}

/** One wire for each run of edges that follow each other. */
export function wiresThrough(oc: OpenCascadeInstance, edges: readonly Edge[]): Wire[] {
  return connectEdges(oc, edges).map(({ wire }) => wire);
}

/** The outlines of a face's holes. */
export function innerWires(oc: OpenCascadeInstance, face: Face): Wire[] {
  const outline = oc.BRepTools.OuterWire(face);
  return exploredShapes(oc, face, 'TopAbs_WIRE').filter((wire) => !wire.IsSame(outline));
}
