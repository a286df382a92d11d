import type { gp_Pnt, TopoDS_Face, TopoDS_Shape } from 'replicad-opencascadejs';
import { exploreShapes } from '../explore-shapes.ts';
import type { IndexedShapeMap, OpenCascadeInstance } from '../instance.ts';

/**
 * Turns the axes of balls without a seam so that they go through the middle of their only rim. If a rim lies beside the
 * axis, older programs take what is inside of it for the ball, and so do new ones where it is made of great circles.
 */
export function turnBalls(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  balls: IndexedShapeMap,
): void {
  using builder = new oc.TopoDS_Builder();
  for (const shell of exploreShapes(oc, shape, 'TopAbs_SHELL')) {
    const faces = Array.from(exploreShapes(oc, shell, 'TopAbs_FACE'), (face) =>
      oc.TopoDS.Face(face),
    );
    if (!faces.some((face) => balls.Contains(face))) continue;
    shell.Free(true); // what belongs to a solid is locked otherwise
    for (const face of faces) builder.Remove(shell, face);
    // Faces are named by their place, so all are added again.
    for (const face of faces) builder.Add(shell, balls.Contains(face) ? turnBall(oc, face) : face);
    shell.Free(false);
  }
}

function turnBall(oc: OpenCascadeInstance, face: TopoDS_Face): TopoDS_Face {
  const forward = oc.TopoDS.Face(face.Oriented('TopAbs_FORWARD'));
  const [rim] = Array.from(exploreShapes(oc, forward, 'TopAbs_WIRE'), (wire) =>
    oc.TopoDS.Wire(wire),
  );
  using adaptor = new oc.BRepAdaptor_Surface(forward, false);
  const ball = adaptor.Sphere();
  const center = ball.Location();
  const middle = middleOf(oc, rim!, center);
  const axis = ball.Position().Direction();
  const angle = middle ? axis.Angle(middle) : 0;
  if (!middle || Math.sin(angle) < 1e-9) return face;
  ball.Rotate(new oc.gp_Ax1(center, axis.Crossed(middle)), angle);
  const turned = new oc.BRepBuilderAPI_MakeFace(new oc.Geom_SphericalSurface(ball), rim!, false);
  // The writer makes damaged files of edges that lie on no surface.
  new oc.ShapeFix_Wire(rim!, turned.Face(), 1e-7).FixEdgeCurves();
  return oc.TopoDS.Face(turned.Face().Oriented(face.Orientation()));
}

const STEPS_OF_EDGE = 16;

/**
 * The direction from the centre of a ball to the middle of what a rim goes around, as to the pole for the equator. The mean
 * of the rim's points wouldn't tell it there, since that is the centre itself.
 */
function middleOf(oc: OpenCascadeInstance, rim: TopoDS_Shape, center: gp_Pnt) {
  const sum = new oc.gp_Vec(0, 0, 0);
  for (const edge of exploreShapes(oc, rim, 'TopAbs_EDGE')) {
    const { returnValue: curve, First, Last } = oc.BRep_Tool.Curve(oc.TopoDS.Edge(edge), 0, 0);
    const radii = Array.from({ length: STEPS_OF_EDGE + 1 }, (_, step) => {
      const place = First + ((Last - First) * step) / STEPS_OF_EDGE;
      return new oc.gp_Vec(center, curve.EvalD0(place));
    });
    if (edge.Orientation() === 'TopAbs_REVERSED') radii.reverse();
    for (const [index, radius] of radii.slice(1).entries()) sum.Add(radii[index]!.Crossed(radius));
  }
  return sum.Magnitude() > 1e-6 ? new oc.gp_Dir(sum) : undefined;
}
