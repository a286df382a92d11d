import type { TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { OpenCascadeInstance } from '../instance.ts';

/** Whether a face goes all the way around a ring, both along it and about it. */
export function isWholeRing(oc: OpenCascadeInstance, face: TopoDS_Face): boolean {
  using surface = new oc.BRepAdaptor_Surface(face, false);
  if (surface.GetType() !== 'GeomAbs_Torus') return false;
  using bounded = new oc.BRepAdaptor_Surface(face, true); // takes longer
  const turns = [
    bounded.LastUParameter() - bounded.FirstUParameter(),
    bounded.LastVParameter() - bounded.FirstVParameter(),
  ];
  return turns.every((turn) => turn > 2 * Math.PI - 1e-6);
}

/** Whether an edge on a whole ring goes on in a single other one, so that the two can be joined. */
export function hasDividedRing(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  using edges = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_EDGE, edges);
  using corners = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_VERTEX, corners);
  const endsOf = (edge: TopoDS_Shape) =>
    Array.from(exploreShapes(oc, edge, 'TopAbs_VERTEX'), (end) => corners.FindIndex(end));
  const counts = new Map<number, number>();
  for (let number = 1; number <= edges.Extent(); number += 1) {
    for (const end of endsOf(edges.FindKey(number))) counts.set(end, (counts.get(end) ?? 0) + 1);
  }
  return exploreShapes(oc, shape, 'TopAbs_FACE').some((part) => {
    using face = oc.TopoDS.Face(part);
    if (!isWholeRing(oc, face)) return false;
    return exploreShapes(oc, face, 'TopAbs_EDGE').some((edge) => {
      const ends = new Set(endsOf(edge));
      return ends.size === 2 && [...ends].some((end) => counts.get(end) === 2);
    });
  });
}
