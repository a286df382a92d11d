import type { Bounds } from '@zorlen/gltf';
import type { gp_Pnt, TopoDS_Shape } from 'replicad-opencascadejs';
import type { OpenCascadeInstance } from '../instance.ts';
import { adopt } from '../scope.ts';
import { roughBoundsOf } from '../exact-bounds.ts';
import { exploreShapes } from '../explore-shapes.ts';

export type Point = readonly [x: number, y: number, z: number];

/** Solids with the boxes around them, which tell of most places at once that they lie outside. */
export interface BoxedSolids {
  readonly shape: TopoDS_Shape;
  /** In the order of the solids. */
  readonly boxes: readonly SolidBox[];
}

interface SolidBox extends Bounds {
  /** Whether a place beside the box was found outside of the solid. One that is inside out has all that is around it. */
  isAroundEmpty: boolean;
}

export function boxSolidsOf(oc: OpenCascadeInstance, shape: TopoDS_Shape): BoxedSolids {
  const solids = exploreShapes(oc, shape, 'TopAbs_SOLID');
  const boxOf = (solid: TopoDS_Shape) => ({ ...roughBoundsOf(oc, solid), isAroundEmpty: false });
  return { shape, boxes: Array.from(solids, boxOf) };
}

/** Tells in how many of the solids a point lies, or nothing for one on their skin. */
export function countAround(
  oc: OpenCascadeInstance,
  { shape, boxes }: BoxedSolids,
  place: Point,
): number | undefined {
  const isOutside = boxes.map((box) => box.isAroundEmpty && isBeside(box, place));
  if (!isOutside.includes(false)) return 0;
  const { nearest, range } = toolsFor(oc);
  using point = new oc.gp_Pnt(...place);
  using maker = new oc.BRepBuilderAPI_MakeVertex(point);
  using vertex = maker.Vertex();
  nearest.LoadS1(vertex);
  let count = 0;
  let index = 0;
  for (const solid of exploreShapes(oc, shape, 'TopAbs_SOLID')) {
    const at = index++;
    if (isOutside[at]) continue;
    nearest.LoadS2(solid);
    nearest.Perform(range);
    if (nearest.InnerSolution()) count += 1;
    else if (nearest.Value() < SKIN) return undefined;
    else if (isBeside(boxes[at]!, place)) boxes[at]!.isAroundEmpty = true;
  }
  return count;
}

/** Finds the place on a shape that is nearest to another place. For some cones, OpenCascade finds none. */
export function nearestPlaceOn(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  place: Point,
): { readonly place: Point; readonly distance: number } | undefined {
  const { nearest, range } = toolsFor(oc);
  using point = new oc.gp_Pnt(...place);
  using maker = new oc.BRepBuilderAPI_MakeVertex(point);
  using vertex = maker.Vertex();
  nearest.LoadS1(vertex);
  nearest.LoadS2(shape);
  if (!nearest.Perform(range)) return undefined;
  using found = nearest.PointOnShape2(1);
  return { place: readPoint(found), distance: nearest.Value() };
}

const isBeside = ({ min, max }: Bounds, place: Point) =>
  place.some((value, axis) => value <= min[axis]! - SKIN || value >= max[axis]! + SKIN);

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

export function readPoint(point: Pick<gp_Pnt, 'X' | 'Y' | 'Z'>): Point {
  return [point.X(), point.Y(), point.Z()];
}
