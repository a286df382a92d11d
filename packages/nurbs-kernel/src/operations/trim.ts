import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { bodyOfPieces } from '../bodies/descent.ts';
import { nearestOf } from '../bodies/distance.ts';
import { descentThrough } from '../bodies/history.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { compoundOf } from '../bodies/native-shapes.ts';
import { withShapeList } from '../bodies/shape-lists.ts';
import type { BrepId, CurveId, Point } from '../records.ts';
import { closestOnCurve } from '../curves/closest.ts';
import type { Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { noResult } from '../runtime/failures.ts';
import type { Vector } from '../vectors.ts';
import { sectionOf } from './section.ts';

const KEEP_BOTH = 2;

/** Dividing faces along curves, and along the surfaces of other bodies. */
export interface TrimCalls {
  /**
   * A new body with its faces divided along curves that lie on them. Kind 0 keeps the side that a point lies on, 2 both.
   * Curves that lie off the faces by more than the tolerance are a `RangeError`.
   */
  trim_with_curves(
    brep: BrepId,
    curves: readonly CurveId[],
    point: Point,
    kind: number,
    tolerance: number,
  ): BrepId;
  /** A new body with its faces divided where the tool's faces cross them. */
  imprint_brep(brep: BrepId, tool: BrepId): BrepId;
}

export function trimCalls({ oc, bodies, curves }: Kernel): TrimCalls {
  return {
    trim_with_curves(id, cutIds, point, kind, tolerance) {
      const body = bodies.get(id);
      const cuts = cutIds.map(curves.get);
      if (!cuts.every((cut) => liesOn(body, cut, tolerance))) {
        throw new RangeError('a curve does not lie on the faces');
      }
      const edges = placeEdges(oc, cuts, tolerance, tolerance);
      try {
        const divided = divide(oc, body, edges.shape);
        if (kind === KEEP_BOTH) return bodies.add(divided);
        try {
          return bodies.add(sideOf(oc, divided, cuts, point, tolerance));
        } finally {
          divided.release();
        }
      } finally {
        edges.release();
      }
    },
    imprint_brep(id, toolId) {
      const [body, tool] = [bodies.get(id), bodies.get(toolId)];
      using edges = sectionOf(oc, body.shape, tool.shape);
      return bodies.add(divide(oc, body, edges));
    },
  };
}

function liesOn({ data }: Body, curve: Curve, tolerance: number): boolean {
  return Array.from({ length: 9 }, (_, at) => at / 8).every((share) => {
    const place = pointOn(curve, curve.from + share * (curve.to - curve.from));
    return nearestOf(data, place).distance <= tolerance;
  });
}

/** The body with its faces divided where edges run across them. */
function divide(oc: OpenCascadeInstance, body: Body, edges: TopoDS_Shape): Body {
  using splitter = new oc.BRepAlgoAPI_Splitter();
  withShapeList(oc, [body.shape], (targets) => splitter.SetArguments(targets));
  withShapeList(oc, [edges], (tools) => splitter.SetTools(tools));
  splitter.SetNonDestructive(true); // copies of a body have their solid in common
  using progress = new oc.Message_ProgressRange();
  splitter.Build(progress);
  if (!splitter.IsDone() || splitter.HasErrors()) throw noResult('the curves divide no face');
  const divided = createBody(oc, splitter.Shape());
  divided.marks = descentThrough(splitter, [body], divided);
  return divided;
}

/** The faces around a point, as far as no cut lies between them. */
function sideOf(
  oc: OpenCascadeInstance,
  divided: Body,
  cuts: readonly Curve[],
  point: Vector,
  tolerance: number,
): Body {
  const { data, prototype } = divided;
  const { facesOfEdge } = adjacencyOf(data);
  const isCut = (curve: Curve) => {
    const middle = pointOn(curve, (curve.from + curve.to) / 2);
    return cuts.some((cut) => closestOnCurve(cut, middle).distance <= 2 * tolerance);
  };
  const found = new Set([nearestOf(data, point).face]);
  for (const face of found) {
    for (const { edge } of data.faces[face]!.loops.flat()) {
      const { curve } = data.edges[edge]!;
      if (curve && !isCut(curve)) for (const next of facesOfEdge[edge]!) found.add(next);
    }
  }
  const faces = [...found].map((face) => prototype.nativeFaces.FindKey(face + 1));
  return bodyOfPieces(divided, compoundOf(oc, faces));
}
