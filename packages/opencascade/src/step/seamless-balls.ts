import type { TopoDS_Edge, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { turnBalls } from './turned-balls.ts';

/**
 * Gives a shape that can be written to files. OpenCascade closes a ball by a seam from pole to pole. Where a bore meets
 * that, its own reader often takes the bore's core for the ball. Files need no seam, so such balls keep only their rims.
 */
export function withSeamlessBalls(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape {
  if (!listFaces(oc, shape).some((face) => findRims(oc, face))) return shape;
  const copy = new oc.BRepBuilderAPI_Transform(shape, new oc.gp_Trsf(), true, false).Shape();
  using withOneRim = new oc.TopTools_IndexedMapOfShape();
  for (const part of listFaces(oc, copy)) {
    const rims = findRims(oc, part);
    if (!rims) continue;
    replaceWires(oc, part.Oriented('TopAbs_FORWARD'), rims);
    if (rims.length === 1) withOneRim.Add(part);
  }
  turnBalls(oc, copy, withOneRim);
  return copy;
}

/** Leaves out solids with cavities: the writer drops them whole if it can't tell the outer shell, for which it needs seams. */
function* listFaces(oc: OpenCascadeInstance, shape: TopoDS_Shape): Generator<TopoDS_Shape> {
  for (const solid of exploreShapes(oc, shape, 'TopAbs_SOLID')) {
    const shells = exploreShapes(oc, solid, 'TopAbs_SHELL').reduce((count) => count + 1, 0);
    if (shells === 1) yield* exploreShapes(oc, solid, 'TopAbs_FACE');
  }
  yield* exploreShapes(oc, shape, 'TopAbs_FACE', 'TopAbs_SOLID');
}

/** The closed rows of edges around a ball's surface, if it has a seam besides. */
function findRims(oc: OpenCascadeInstance, part: TopoDS_Shape): TopoDS_Edge[][] | undefined {
  const face = oc.TopoDS.Face(part.Oriented('TopAbs_FORWARD'));
  using surface = new oc.BRepAdaptor_Surface(face, false);
  if (surface.GetType() !== 'GeomAbs_Sphere') return undefined;
  const all = Array.from(exploreShapes(oc, face, 'TopAbs_EDGE'), (edge) => oc.TopoDS.Edge(edge));
  const edges = all.filter((edge) => !isSeam(oc, edge, face));
  return edges.length > 0 && edges.length < all.length ? joinEdges(oc, edges) : undefined;
}

/** The poles are edges without a length. */
function isSeam(oc: OpenCascadeInstance, edge: TopoDS_Edge, face: TopoDS_Face): boolean {
  return oc.BRep_Tool.Degenerated(edge) || oc.BRep_Tool.IsClosed(edge, face);
}

/** Answers nothing where rims touch each other, since it isn't clear then which edge follows. */
function joinEdges(
  oc: OpenCascadeInstance,
  edges: readonly TopoDS_Edge[],
): TopoDS_Edge[][] | undefined {
  using vertices = new oc.TopTools_IndexedMapOfShape();
  const byStart = new Map<number, { edge: TopoDS_Edge; end: number }>();
  for (const edge of edges) {
    let [start, end] = [0, 0];
    for (const vertex of exploreShapes(oc, edge, 'TopAbs_VERTEX')) {
      if (vertex.Orientation() === 'TopAbs_FORWARD') start = vertices.Add(vertex);
      else end = vertices.Add(vertex);
    }
    byStart.set(start, { edge, end });
  }
  if (byStart.size < edges.length) return undefined;
  const rims: TopoDS_Edge[][] = [];
  for (const first of byStart.keys()) {
    const rim: TopoDS_Edge[] = [];
    let at = first;
    do {
      const next = byStart.get(at);
      if (!next) return undefined;
      byStart.delete(at);
      rim.push(next.edge);
      at = next.end;
    } while (at !== first);
    rims.push(rim);
  }
  return rims;
}

function replaceWires(
  oc: OpenCascadeInstance,
  face: TopoDS_Shape,
  rims: readonly (readonly TopoDS_Edge[])[],
): void {
  using builder = new oc.TopoDS_Builder();
  const old = Array.from(exploreShapes(oc, face, 'TopAbs_WIRE'), (wire) => oc.TopoDS.Wire(wire));
  face.Free(true); // what belongs to a solid is locked otherwise
  for (const wire of old) builder.Remove(face, wire);
  for (const rim of rims) {
    const wire = new oc.TopoDS_Wire();
    builder.MakeWire(wire);
    for (const edge of rim) builder.Add(wire, edge);
    wire.Closed(true);
    builder.Add(face, wire);
  }
  face.Free(false);
}
