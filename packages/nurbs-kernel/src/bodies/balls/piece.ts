import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { closestOnCurve } from '../../curves/closest.ts';
import type { Curve } from '../../curves/data.ts';
import { derivativesOn } from '../../curves/evaluate.ts';
import { noResult } from '../../runtime/failures.ts';
import type { Sphere } from '../../surfaces/data.ts';
import { dot } from '../../vectors.ts';
import type { BallPiece } from './face.ts';
import { createBody } from '../body.ts';
import type { BodyData } from '../data.ts';
import { integrateFace } from '../face-integral.ts';
import type { Rim } from '../rims.ts';
import { withShapeList } from '../shape-lists.ts';

interface PlacedEdge {
  readonly curve: Curve;
  readonly forward: boolean;
}

/** Cuts the whole ball along the edges of a face, and returns the face that lies to the left of its rims. */
export function cutOutOfBall(
  oc: OpenCascadeInstance,
  face: TopoDS_Shape,
  ball: Sphere,
  piece: BallPiece,
  rims: readonly Rim[],
  edges: readonly { readonly curve: Curve | null }[],
): TopoDS_Shape {
  const told = rims.flat().map(({ edge, forward }) => ({ curve: edges[edge]!.curve!, forward }));
  for (const frame of piece.turns()) {
    const divided = createBody(oc, divide(oc, { ...ball, frame }, face, piece.gap));
    try {
      const { data, nativeFaces } = divided.prototype;
      const left = [...data.faces.keys()].filter((at) => runsLike(data, at, told, piece.gap));
      if (left.length !== 1) continue; // the seam took a piece off the face
      const area = integrateFace(data.faces[left[0]!]!, ball.frame.origin, () => true).sums[0]!;
      if (Math.abs(area - piece.area) > AREA_ERROR * piece.area) continue;
      const found = nativeFaces.FindKey(left[0]! + 1);
      return found.Oriented(found.Orientation());
    } finally {
      divided.release();
    }
  }
  throw noResult('the edges of a face on a ball do not divide it');
}

const TOLERANCE = 1e-7;
/** Millimetres. With less, a seam that ends in a corner cuts splinters off the edges there, which tear the mesh. */
const LEAST_REACH = 1e-5;
const AREA_ERROR = 0.01; // what the rims enclose is only known roughly

function divide(
  oc: OpenCascadeInstance,
  { frame, radius }: Sphere,
  face: TopoDS_Shape,
  gap: number,
): TopoDS_Shape {
  using stack = new DisposableStack();
  using origin = new oc.gp_Pnt(...frame.origin);
  using z = new oc.gp_Dir(...frame.z);
  using x = new oc.gp_Dir(...frame.x);
  using axes = new oc.gp_Ax3(origin, z, x);
  using ball = new oc.gp_Sphere(axes, radius);
  using maker = new oc.BRepBuilderAPI_MakeFace(ball);
  using whole = maker.Face();
  const edges: TopoDS_Shape[] = [];
  using explorer = new oc.TopExp_Explorer(face, oc.TopAbs_ShapeEnum.TopAbs_EDGE);
  for (; explorer.More(); explorer.Next()) {
    edges.push(stack.adopt(explorer.Current(), (edge) => edge.delete()));
  }
  using splitter = new oc.BRepAlgoAPI_Splitter();
  withShapeList(oc, [whole], (targets) => splitter.SetArguments(targets));
  withShapeList(oc, edges, (tools) => splitter.SetTools(tools));
  splitter.SetNonDestructive(true); // the faces beyond have the same edges
  splitter.SetFuzzyValue(Math.max(2 * gap, LEAST_REACH)); // edges further off the ball don't divide it
  using progress = new oc.Message_ProgressRange();
  splitter.Build(progress);
  return splitter.Shape();
}

/** Whether a piece of the ball runs along its edges in the same way as the rims do. */
function runsLike(
  { faces, edges }: BodyData,
  face: number,
  told: readonly PlacedEdge[],
  gap: number,
): boolean {
  return faces[face]!.loops.flat().every(({ edge, forward }) => {
    const { curve } = edges[edge]!;
    if (!curve) return true; // a pole
    const [middle, direction] = derivativesOn(curve, (curve.from + curve.to) / 2, 1);
    const [nearest] = told
      .map((rim) => ({ rim, ...closestOnCurve(rim.curve, middle!) }))
      .toSorted((a, b) => a.distance - b.distance);
    if (nearest!.distance > 4 * gap + 100 * TOLERANCE) return true; // the seam
    const [, along] = derivativesOn(nearest!.rim.curve, nearest!.t, 1);
    return dot(direction!, along!) > 0 === (forward === nearest!.rim.forward);
  });
}
