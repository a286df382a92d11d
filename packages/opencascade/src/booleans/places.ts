import type { gp_Pnt, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import { adopt } from '../scope.ts';
import { exploreShapes } from '../explore-shapes.ts';

export type Point = readonly [x: number, y: number, z: number];

/** Tells in how many solids of a shape a point lies, or nothing for one on their skin. */
export function countAround(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  [x, y, z]: Point,
): number | undefined {
  const { nearest, range } = toolsFor(oc);
  using point = new oc.gp_Pnt(x, y, z);
  using maker = new oc.BRepBuilderAPI_MakeVertex(point);
  using vertex = maker.Vertex();
  nearest.LoadS1(vertex);
  let count = 0;
  for (const solid of exploreShapes(oc, shape, 'TopAbs_SOLID')) {
    nearest.LoadS2(solid);
    nearest.Perform(range);
    if (nearest.InnerSolution()) count += 1;
    else if (nearest.Value() < SKIN) return undefined;
  }
  return count;
}

/** OpenCascade takes points for inside from this depth on, in millimetres. */
const SKIN = 1e-3;

const tools = new WeakMap<OpenCascadeInstance, ReturnType<typeof createTools>>();
const toolsFor = (oc: OpenCascadeInstance) => tools.getOrInsertComputed(oc, () => createTools(oc));

/** They are kept for good: deleted ones leave what they found in native memory. */
function createTools(oc: OpenCascadeInstance) {
  return {
    nearest: adopt(new oc.BRepExtrema_DistShapeShape()),
    range: adopt(new oc.Message_ProgressRange()),
  };
}

/** Places on an edge from its start to its end, at even steps of its curve. */
export function placesAlong(
  oc: OpenCascadeInstance,
  edge: TopoDS_Shape,
  count: number,
): readonly Point[] {
  using typed = oc.TopoDS.Edge(edge);
  using curve = new oc.BRepAdaptor_Curve(typed);
  const [from, to] = [curve.FirstParameter(), curve.LastParameter()];
  return Array.from({ length: count }, (_, index) => {
    using point = curve.Value(from + ((to - from) * index) / (count - 1));
    return readPoint(point);
  });
}

export function readPoint(point: gp_Pnt): Point {
  return [point.X(), point.Y(), point.Z()];
}
