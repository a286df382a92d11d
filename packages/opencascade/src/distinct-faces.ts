import type { TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from './instance.ts';

/** The numbering behind the face indices of interfaces. The caller owns the faces. */
export function listDistinctFaces(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Face[] {
  using faces = new oc.TopTools_IndexedMapOfShape();
  oc.TopExp.MapShapes(shape, oc.TopAbs_ShapeEnum.TopAbs_FACE, faces);
  return Array.from({ length: faces.Extent() }, (_, index) =>
    oc.TopoDS.Face(faces.FindKey(index + 1)),
  );
}
