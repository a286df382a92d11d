import { cross, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type { TopoDS_Edge, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { readPoint, type Point } from '../booleans/places.ts';
import { isWholeRing } from '../booleans/rings.ts';
import { runBuilder } from '../booleans/steps.ts';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';

export interface SplitPipes {
  readonly shape: TopoDS_Shape;
  /** What a face has become. Gives nothing for one that is unchanged. */
  imagesOf(face: TopoDS_Shape): readonly TopoDS_Shape[];
}

/**
 * Gives a shape that can be written to files. Where pipes cross, the seam of a pipe's wall often runs through the point
 * where several edges of its rim meet, and OpenCascade's own reader loses its way there. Such walls become two halves.
 */
export function splitPipes(oc: OpenCascadeInstance, shape: TopoDS_Shape): SplitPipes {
  const lines: TopoDS_Edge[] = [];
  for (const part of exploreShapes(oc, shape, 'TopAbs_FACE')) {
    using face = oc.TopoDS.Face(part);
    if (isRound(oc, face) && meetsSeveralEdges(oc, face)) lines.push(lineOppositeToSeam(oc, face));
    if (isWholeRing(oc, face) && meetsSeveralEdges(oc, face)) {
      lines.push(circleOppositeToSeam(oc, face));
    }
  }
  if (lines.length === 0) return { shape, imagesOf: () => [] };
  const split = runBuilder(oc, new oc.BRepAlgoAPI_Splitter(), [shape], lines);
  const pieces = Array.from(exploreShapes(oc, split.shape, 'TopAbs_SOLID'), (solid) =>
    oc.TopoDS.Solid(solid),
  );
  return { shape: pieces.length === 1 ? pieces[0]! : split.shape, imagesOf: split.imagesOf };
}

function isRound(oc: OpenCascadeInstance, face: TopoDS_Face): boolean {
  using surface = new oc.BRepAdaptor_Surface(face, false);
  return surface.GetType() === 'GeomAbs_Cylinder' || surface.GetType() === 'GeomAbs_Cone';
}

/** Whether two or more edges of the rim end at one end of the wall's seam. */
function meetsSeveralEdges(oc: OpenCascadeInstance, face: TopoDS_Face): boolean {
  const edges = Array.from(exploreShapes(oc, face, 'TopAbs_EDGE'), (edge) => oc.TopoDS.Edge(edge));
  const [seams, rim] = [true, false].map((isSeam) =>
    edges.filter((edge) => oc.BRep_Tool.IsClosed(edge, face) === isSeam),
  );
  const endsOf = (edge: TopoDS_Edge) =>
    Array.from(exploreShapes(oc, edge, 'TopAbs_VERTEX'), (end) => end.Oriented('TopAbs_FORWARD'));
  return seams!
    .flatMap(endsOf)
    .some((end) => rim!.filter((edge) => endsOf(edge).some((one) => one.IsSame(end))).length > 1);
}

function lineOppositeToSeam(oc: OpenCascadeInstance, face: TopoDS_Face): TopoDS_Edge {
  using surface = new oc.BRepAdaptor_Surface(face, true);
  const middle = (surface.FirstUParameter() + surface.LastUParameter()) / 2;
  const [start, end] = [surface.FirstVParameter(), surface.LastVParameter()].map((along): Point => {
    using point = surface.Value(middle, along);
    return readPoint(point);
  });
  return new oc.BRepBuilderAPI_MakeEdge(new oc.gp_Pnt(...start!), new oc.gp_Pnt(...end!)).Edge();
}

/** Where a ring can be divided into two halves. */
export function circleOppositeToSeam(oc: OpenCascadeInstance, face: TopoDS_Face): TopoDS_Edge {
  using surface = new oc.BRepAdaptor_Surface(face, true);
  const middle = (surface.FirstUParameter() + surface.LastUParameter()) / 2;
  const [a, b, c] = [0, 1, 2].map((third): Vector => {
    using point = surface.Value(middle, (third * 2 * Math.PI) / 3);
    return readPoint(point);
  }) as [Vector, Vector, Vector];
  const wayFrom = (from: Vector, to: Vector): Vector => [
    to[0] - from[0],
    to[1] - from[1],
    to[2] - from[2],
  ];
  const center: Vector = [
    (a[0] + b[0] + c[0]) / 3,
    (a[1] + b[1] + c[1]) / 3,
    (a[2] + b[2] + c[2]) / 3,
  ];
  const normal = normalize(cross(wayFrom(a, b), wayFrom(a, c)));
  const frame = new oc.gp_Ax2(new oc.gp_Pnt(...center), new oc.gp_Dir(...normal));
  const circle = new oc.gp_Circ(frame, Math.hypot(...wayFrom(center, a)));
  return new oc.BRepBuilderAPI_MakeEdge(circle).Edge();
}
