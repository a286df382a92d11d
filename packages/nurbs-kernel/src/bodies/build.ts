import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { boxOfCurve } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { noResult } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';
import { cutOutOfBall } from './balls/piece.ts';
import { createBody, type Body, type Marks } from './body.ts';
import { noTags } from './descent.ts';
import { compoundOf } from './native-shapes.ts';
import { enclose, sew } from './sew.ts';
import { writeShape, type BodyPlan } from './text/write-shape.ts';

export type { BodyPlan } from './text/write-shape.ts';

/**
 * Makes a body from its geometry. Surfaces and edges in space are enough: OpenCascade finds the edges' places on the
 * surfaces, and adds the seams and tips that are missing. The marks are those of the plan's faces and edges.
 */
export function buildBody(
  oc: OpenCascadeInstance,
  plan: BodyPlan,
  marks?: Marks,
  flatFacesAreSound = false,
): Body {
  const raw = createBody(oc, oc.BRepToolsWrapper.Read(writeShape(plan)));
  const isComplete = plan.faces.every(
    ({ surface, loops, isOpen }) =>
      (surface.kind === 'plane' && !isOpen) ||
      (loops.length > 0 && loops.flat().every(({ uv }) => uv)),
  );
  if (isComplete) return marks ? marked(raw, plan, marks) : raw;

  using stack = new DisposableStack();
  const owned = (body: Body) => stack.adopt(body, (made) => made.release());
  const { nativeFaces } = owned(raw).prototype;
  const order = facesInOrder(plan);
  const faces = Array.from({ length: nativeFaces.Extent() }, (_, index) => {
    const face = nativeFaces.FindKey(index + 1);
    // Flat faces need no places on their surface.
    const { surface, loops, isOpen, mayBePierced, piece } = plan.faces[order[index]!]!;
    if (flatFacesAreSound && surface.kind === 'plane' && !isOpen) return face;
    const repair = (from: TopoDS_Shape, pierced?: boolean) =>
      stack.adopt(repairFace(oc, from, pierced), (made) => made.delete());
    if (piece && surface.kind === 'sphere') {
      const cut = cutOutOfBall(oc, face, surface, piece, loops, plan.edges);
      return stack.adopt(cut, (made) => made.delete());
    }
    const repaired = repair(face, mayBePierced);
    // Which side of a free-form seam an edge meets can only be told once all edges have their places.
    const isFreeForm = surface.kind === 'bspline' || surface.kind === 'revolution';
    return isFreeForm && loops.some(hasSeam) ? repair(repaired) : repaired;
  });
  const joined = compoundOf(oc, faces);
  // The edges' places were found with parameters of their own: Booleans then lose bodies without a word.
  oc.BRepLib.SameParameter(joined, 1e-7, true);
  const complete = owned(createBody(oc, joined));
  if (marks) marked(complete, plan, marks);
  return enclose(oc, owned(sew(oc, complete).body));
}

/** Whether a loop runs along an edge both ways. */
const hasSeam = (loop: BodyPlan['faces'][number]['loops'][number]): boolean =>
  new Set(loop.map(({ edge }) => edge)).size < loop.length;

/**
 * The face with its edges placed on its surface, and with seams, tips and orientations put right. Where its loops may be
 * holes in the whole of a closed surface, they are if they run that way.
 */
export function repairFace(
  oc: OpenCascadeInstance,
  face: TopoDS_Shape,
  mayBePierced = false,
): TopoDS_Shape {
  using fixer = new oc.ShapeFix_Face(oc.TopoDS.Face(face));
  using progress = new oc.Message_ProgressRange();
  fixer.Perform(progress);
  // Of a ball with a hole, files tell the rim of the hole alone: the rest is not what lies within that.
  const isTurned = !fixer.FixAddNaturalBound() && fixer.FixOrientation();
  const result = fixer.Result();
  if (result.IsNull()) throw noResult('the edges of a face do not lie on its surface');
  if (result.ShapeType() !== oc.TopAbs_ShapeEnum.TopAbs_FACE) return result; // it fell into several
  // Where a seam was missing, the result is the face without it still.
  result.delete();
  if (!isTurned || !mayBePierced) return fixer.Face();
  using within = fixer.Face();
  return allBut(oc, within);
}

/** All of a closed surface but what the face covers of it. */
function allBut(oc: OpenCascadeInstance, face: TopoDS_Shape): TopoDS_Shape {
  using surface = oc.BRep_Tool.Surface(oc.TopoDS.Face(face));
  using whole = new oc.BRepBuilderAPI_MakeFace(surface, 1e-7);
  using explorer = new oc.TopExp_Explorer(face, oc.TopAbs_ShapeEnum.TopAbs_WIRE);
  for (; explorer.More(); explorer.Next()) {
    using rim = explorer.Current().Reversed();
    whole.Add(oc.TopoDS.Wire(rim));
  }
  return whole.Face();
}

/** Faces are numbered as the plan's shells name them. Edges may have been split or replaced, so their place tells. */
function marked(body: Body, plan: BodyPlan, marks: Marks): Body {
  const { tags, attributes } = marks;
  if (typeof tags === 'number') throw new TypeError('the tags must be told item by item');
  const order = facesInOrder(plan);
  if (tags === noTags) {
    body.marks = { tags, attributes: attributes && order.map((face) => attributes[face]!) };
    return body;
  }
  const curves = body.prototype.data.edges.flatMap(({ curve }) => curve ?? []);
  const edges = matchByPlace(
    curves,
    plan.edges.map(({ curve }) => curve),
  );
  body.marks = {
    tags: {
      faces: order.map((face) => tags.faces[face] ?? []),
      edges: edges.map((edge) => tags.edges[edge] ?? []),
    },
    attributes: attributes && order.map((face) => attributes[face]!),
  };
  return body;
}

const facesInOrder = ({ shells }: BodyPlan): number[] => [
  ...new Set(shells.flatMap((shell) => shell.faces.map(({ face }) => face))),
];

/** For each curve the number of the one in its place, or −1. */
export function matchByPlace(curves: readonly Curve[], among: readonly (Curve | null)[]): number[] {
  const middleOf = (curve: Curve) => pointOn(curve, (curve.from + curve.to) / 2);
  const candidates = among.flatMap((curve, index) =>
    curve ? [{ index, box: boxOfCurve(curve), middle: middleOf(curve) }] : [],
  );
  return curves.map((curve) => {
    const [low, high] = boxOfCurve(curve);
    const middle = middleOf(curve);
    const tolerance = 1e-6 * Math.max(1, distance(low, high));
    // Closed curves may begin elsewhere now, so their middles only choose between equal boxes.
    const fitting = candidates
      .filter(({ box }) => distance(box[0], low) + distance(box[1], high) <= tolerance)
      .toSorted((a, b) => distance(a.middle, middle) - distance(b.middle, middle));
    return fitting[0]?.index ?? -1;
  });
}
