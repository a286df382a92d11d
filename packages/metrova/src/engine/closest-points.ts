import type {
  Bnd_Box,
  gp_Pnt,
  TopoDS_Shape,
} from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import type { SecondOcctBuild } from '@zorlen/opencascade';

export interface ClosestPoints {
  readonly distance: number;
  readonly points: readonly [gp_Pnt, gp_Pnt];
}

/** Where two shapes come closest. Shapes that share room have no distance. */
export function findClosestPoints(
  oc: SecondOcctBuild,
  one: TopoDS_Shape,
  other: TopoDS_Shape,
): ClosestPoints | undefined {
  const others = piecesOf(oc, other);
  const pairs = piecesOf(oc, one)
    .flatMap((a) => others.map((b) => ({ a, b, least: a.box.Distance(b.box) })))
    .toSorted((x, y) => x.least - y.least);
  let closest: ClosestPoints | undefined;
  for (const { a, b, least } of pairs) {
    if (closest && least >= closest.distance) break;
    const measured = new oc.BRepExtrema_DistShapeShape_1();
    measured.LoadS1(a.shape);
    measured.LoadS2(b.shape);
    measured.Perform(new oc.Message_ProgressRange_1());
    if (!measured.IsDone()) return undefined;
    const distance = measured.InnerSolution() ? 0 : measured.Value();
    if (closest && distance >= closest.distance) continue;
    closest = { distance, points: [measured.PointOnShape1(1), measured.PointOnShape2(1)] };
  }
  return closest;
}

interface Piece {
  readonly shape: TopoDS_Shape;
  readonly box: Bnd_Box;
}

/**
 * The solids of a shape, and its faces and edges that belong to none. OpenCascade looks only into single solids for what lies
 * within them. This build of it also measures one in ten shapes wrongly that have a location, so the geometry itself is moved.
 */
function piecesOf(oc: SecondOcctBuild, shape: TopoDS_Shape): Piece[] {
  const { TopAbs_SHAPE, TopAbs_SOLID, TopAbs_FACE, TopAbs_EDGE } = oc.TopAbs_ShapeEnum;
  const pieces: Piece[] = [];
  for (const [kind, owner] of [
    [TopAbs_SOLID, TopAbs_SHAPE],
    [TopAbs_FACE, TopAbs_SOLID],
    [TopAbs_EDGE, TopAbs_FACE],
  ]) {
    const explorer = new oc.TopExp_Explorer_2(shape, kind as never, owner as never);
    for (; explorer.More(); explorer.Next()) {
      const placed = explorer.Current();
      const place = placed.Location_1().Transformation();
      const bare = placed.Located(new oc.TopLoc_Location_1(), false);
      const piece = new oc.BRepBuilderAPI_Transform_2(bare, place, true).Shape();
      const box = new oc.Bnd_Box_1();
      oc.BRepBndLib.Add(piece, box, false);
      pieces.push({ shape: piece, box });
    }
  }
  return pieces;
}
