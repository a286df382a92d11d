import type {
  BRepCheck_Analyzer,
  BRepExtrema_DistShapeShape,
  gp_Trsf,
  OpenCascadeInstance,
  TopLoc_Location,
  TopoDS_Shape,
} from '@zorlen/opencascade';
import { identity, type Matrix } from '../placements.ts';
import type { Vector } from '../vectors.ts';

/** Faces joined in one compound, or a single shape as it is. The caller owns the result. */
export function compoundOf(oc: OpenCascadeInstance, shapes: readonly TopoDS_Shape[]): TopoDS_Shape {
  const compound = new oc.TopoDS_Compound();
  using builder = new oc.TopoDS_Builder();
  builder.MakeCompound(compound);
  for (const shape of shapes) builder.Add(compound, shape);
  return compound;
}

/** Faces that share their edges as one shell. */
export function shellOf(oc: OpenCascadeInstance, faces: readonly TopoDS_Shape[]): TopoDS_Shape {
  const shell = new oc.TopoDS_Shell();
  using builder = new oc.TopoDS_Builder();
  builder.MakeShell(shell);
  for (const face of faces) builder.Add(shell, face);
  return shell;
}

/**
 * What closed shells enclose: the first from outside, the others as walls of cavities. `sides` tells of a shell whether
 * its faces look outward, where that is known.
 */
export function solidOf(
  oc: OpenCascadeInstance,
  shells: readonly TopoDS_Shape[],
  sides: readonly (boolean | null)[] = [],
): TopoDS_Shape {
  const solid = new oc.TopoDS_Solid();
  using builder = new oc.TopoDS_Builder();
  builder.MakeSolid(solid);
  for (const [index, shell] of shells.entries()) {
    using outward = turnedOutward(oc, shell, sides[index] ?? null);
    if (index > 0) outward.Reverse();
    builder.Add(solid, outward);
  }
  return solid;
}

/** The shell with its faces turned away from what it encloses. */
function turnedOutward(
  oc: OpenCascadeInstance,
  shell: TopoDS_Shape,
  looksOutward: boolean | null,
): TopoDS_Shape {
  if (looksOutward !== null) {
    return looksOutward ? shell.Oriented(shell.Orientation()) : shell.Reversed();
  }
  const solid = new oc.TopoDS_Solid();
  using builder = new oc.TopoDS_Builder();
  builder.MakeSolid(solid);
  builder.Add(solid, shell);
  oc.BRepLib.OrientClosedSolid(solid); // turns the shell inside, where it is the wrong way round
  using explorer = new oc.TopExp_Explorer(solid, oc.TopAbs_ShapeEnum.TopAbs_SHELL);
  const outward = explorer.Current();
  solid.delete();
  return outward;
}

/** Whether a point lies inside a solid, off its faces. */
export function isInside(oc: OpenCascadeInstance, solid: TopoDS_Shape, place: Vector): boolean {
  using point = new oc.gp_Pnt(...place);
  using maker = new oc.BRepBuilderAPI_MakeVertex(point);
  using vertex = maker.Vertex();
  using progress = new oc.Message_ProgressRange();
  const nearest = extremaOf(oc);
  nearest.LoadS1(solid);
  nearest.LoadS2(vertex);
  nearest.Perform(progress);
  return nearest.InnerSolution();
}

/** A similarity as OpenCascade has it. */
export function nativeMap(oc: OpenCascadeInstance, matrix: Matrix): gp_Trsf {
  const map = new oc.gp_Trsf();
  map.SetValues(...(matrix.slice(0, 12) as Parameters<typeof map.SetValues>));
  return map;
}

/** Where a rigid placement puts things. */
export function nativeLocation(oc: OpenCascadeInstance, placement: Matrix): TopLoc_Location {
  if (placement === identity) return new oc.TopLoc_Location(); // one with a map is never taken for none
  using map = nativeMap(oc, placement);
  return new oc.TopLoc_Location(map);
}

const extrema = new WeakMap<OpenCascadeInstance, BRepExtrema_DistShapeShape>();

/** What finds the nearest places of two shapes: one for all, since deleting it frees next to nothing. */
export function extremaOf(oc: OpenCascadeInstance): BRepExtrema_DistShapeShape {
  return extrema.getOrInsertComputed(oc, () => new oc.BRepExtrema_DistShapeShape());
}

const analyzers = new WeakMap<OpenCascadeInstance, BRepCheck_Analyzer>();

/** What tells whether the shape, or one of its items, is valid. It holds until the next shape is looked at. */
export function analyzerOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  withGeometry = true,
): BRepCheck_Analyzer {
  const analyzer = analyzers.getOrInsertComputed(
    oc,
    () => new oc.BRepCheck_Analyzer(shape, true, false, false), // deleting one leaves 60 KB behind
  );
  analyzer.Init(shape, withGeometry);
  return analyzer;
}

/** Whether OpenCascade finds nothing wrong with the shape. */
export const isSound = (oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean =>
  analyzerOf(oc, shape).IsValid();
