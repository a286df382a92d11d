import type { OpenCascadeInstance } from '@zorlen/opencascade';

export type { OpenCascadeInstance, TopoDS_Shape as Shape } from '@zorlen/opencascade';

/** An object of one of OpenCascade's classes. */
export type Native<Name extends keyof OpenCascadeInstance> =
  OpenCascadeInstance[Name] extends abstract new (...args: never[]) => infer Instance
    ? Instance
    : never;

export type Vertex = Native<'TopoDS_Vertex'>;
export type Edge = Native<'TopoDS_Edge'>;
export type Wire = Native<'TopoDS_Wire'>;
export type Face = Native<'TopoDS_Face'>;
export type Transformation = Native<'gp_Trsf'>;
export type ShapeList = Native<'NCollection_List_TopoDS_Shape'>;
/** An operation that knows what it has made of its arguments. */
export type ShapeMaker = Native<'BRepBuilderAPI_MakeShape'>;

export type ShapeKind = ReturnType<Native<'TopoDS_Shape'>['ShapeType']>;

/** The class of a subshape's handle, by which OpenCascade's functions tell what they are given. */
export interface SubshapeOf {
  readonly TopAbs_FACE: Face;
  readonly TopAbs_WIRE: Wire;
  readonly TopAbs_EDGE: Edge;
  readonly TopAbs_VERTEX: Vertex;
}
