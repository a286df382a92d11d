import type { Vector } from '@zorlen/kinematics/vectors';
import type { OfflineFrame } from './frames.ts';
import type {
  Native,
  OpenCascadeInstance,
  Shape,
  ShapeList,
  Transformation,
} from './native-types.ts';

export function toPoint(oc: OpenCascadeInstance, [x, y, z]: Vector): Native<'gp_Pnt'> {
  return new oc.gp_Pnt(x, y, z);
}

export function toDirection(oc: OpenCascadeInstance, [x, y, z]: Vector): Native<'gp_Dir'> {
  return new oc.gp_Dir(x, y, z);
}

export function toSpan(oc: OpenCascadeInstance, [x, y, z]: Vector): Native<'gp_Vec'> {
  return new oc.gp_Vec(x, y, z);
}

export function toAxis(oc: OpenCascadeInstance, { origin, direction }: Axis): Native<'gp_Ax1'> {
  return new oc.gp_Ax1(toPoint(oc, origin), toDirection(oc, direction));
}

/** A line with a direction. */
export interface Axis {
  readonly origin: Vector;
  readonly direction: Vector;
}

export function toPlane(oc: OpenCascadeInstance, frame: OfflineFrame): Native<'gp_Pln'> {
  const { origin, x, z } = frame;
  return new oc.gp_Pln(new oc.gp_Ax3(toPoint(oc, origin), toDirection(oc, z), toDirection(oc, x)));
}

export function readCoordinates(
  native: Pick<Native<'gp_Pnt' | 'gp_Dir' | 'gp_Vec'>, 'X' | 'Y' | 'Z'>,
): Vector {
  return [native.X(), native.Y(), native.Z()];
}

export function translation(oc: OpenCascadeInstance, span: Vector): Transformation {
  const transformation = new oc.gp_Trsf();
  transformation.SetTranslation(toSpan(oc, span));
  return transformation;
}

export function rotation(oc: OpenCascadeInstance, axis: Axis, radians: number): Transformation {
  const transformation = new oc.gp_Trsf();
  transformation.SetRotation(toAxis(oc, axis), radians);
  return transformation;
}

/**
 * A place to move shapes to. Those that belong together must be moved to the same place object: OpenCascade takes two
 * places for different ones, even if their numbers are equal.
 */
export function toPlace(
  oc: OpenCascadeInstance,
  transformation: Transformation,
): Native<'TopLoc_Location'> {
  return new oc.TopLoc_Location(transformation);
}

/** The shape at another place. It shares its geometry with the original. */
export function moved<Moved extends Shape>(
  oc: OpenCascadeInstance,
  shape: Moved,
  place: Native<'TopLoc_Location'>,
): Moved {
  return typed(oc, shape.Moved(place, false)) as Moved;
}

/** OpenCascade's functions take a face only from a handle of that class. */
export function typed(oc: OpenCascadeInstance, shape: Shape): Shape {
  const { TopoDS } = oc;
  switch (shape.ShapeType()) {
    case 'TopAbs_FACE':
      return TopoDS.Face(shape);
    case 'TopAbs_EDGE':
      return TopoDS.Edge(shape);
    case 'TopAbs_WIRE':
      return TopoDS.Wire(shape);
    case 'TopAbs_VERTEX':
      return TopoDS.Vertex(shape);
    default:
      return shape;
  }
}

export function toShapeList(oc: OpenCascadeInstance, shapes: Iterable<Shape>): ShapeList {
  const list = new oc.NCollection_List_TopoDS_Shape();
  for (const shape of shapes) list.Append(shape);
  return list;
}

/** Empties the list: else it would keep its shapes alive. */
export function takeShapes(list: ShapeList): Shape[] {
  const shapes: Shape[] = [];
  for (; list.Size() > 0; list.RemoveFirst()) shapes.push(list.First());
  return shapes;
}

export function scaling(oc: OpenCascadeInstance, center: Vector, factor: number): Transformation {
  const transformation = new oc.gp_Trsf();
  transformation.SetScale(toPoint(oc, center), factor);
  return transformation;
}

export function planeMirror(
  oc: OpenCascadeInstance,
  origin: Vector,
  normal: Vector,
): Transformation {
  const mirror = new oc.gp_Trsf();
  mirror.SetMirror(new oc.gp_Ax2(toPoint(oc, origin), toDirection(oc, normal)));
  return mirror;
}

/** One transformation that does all steps, the first one first. */
export function compose(oc: OpenCascadeInstance, steps: readonly Transformation[]): Transformation {
  const whole = new oc.gp_Trsf();
  for (const step of steps) whole.PreMultiply(step);
  return whole;
}
