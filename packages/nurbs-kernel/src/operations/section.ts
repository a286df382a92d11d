import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import { buildBody } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import { placesOn } from '../bodies/distance.ts';
import { outwardNormalOf } from '../bodies/outward-normal.ts';
import { Prototype } from '../bodies/prototype.ts';
import { type BrepId, type CurveId, enumerations, type Point } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { reversed } from '../curves/ends.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { noResult } from '../runtime/failures.ts';
import { add, distance, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { combine } from './booleans.ts';
import { planPlanarFaces } from './planar-faces.ts';

/** Where bodies meet each other and planes. */
export interface SectionCalls {
  /** The new curves where the faces of two bodies meet. */
  intersect_breps(a: BrepId, b: BrepId): readonly [curves: readonly CurveId[]];
  /** The new curves where faces cross a plane. */
  intersect_brep_with_plane(brep: BrepId, origin: Point, normal: Point): readonly CurveId[];
  /** A new body of the flat faces that a solid has in common with a plane. They look along the normal. */
  section_brep(brep: BrepId, origin: Point, normal: Point): BrepId;
}

export function sectionCalls({ oc, bodies, curves }: Kernel): SectionCalls {
  const enter = (found: BodyData) =>
    found.edges.flatMap(({ curve }) => (curve ? [curves.add(curve)] : []));
  return {
    intersect_breps(one, other) {
      return [enter(meetingOf(oc, bodies.get(one).shape, bodies.get(other).shape))];
    },
    intersect_brep_with_plane(id, origin, normal) {
      return enter(crossingOf(oc, bodies.get(id), origin, normal));
    },
    section_brep(id, origin, normal) {
      const body = bodies.get(id);
      return bodies.add(
        outlinedSection(oc, body, origin, normal) ?? cutOut(oc, body, origin, normal),
      );
    },
  };
}

function crossingOf(oc: OpenCascadeInstance, body: Body, origin: Vector, normal: Vector): BodyData {
  using point = new oc.gp_Pnt(...origin);
  using direction = new oc.gp_Dir(...normal);
  using plane = new oc.gp_Pln(point, direction);
  using maker = new oc.BRepBuilderAPI_MakeFace(plane);
  using face = maker.Face();
  return meetingOf(oc, body.shape, face);
}

/** The curves that the faces of two shapes have in common, joined where they meet. */
function meetingOf(oc: OpenCascadeInstance, one: TopoDS_Shape, other: TopoDS_Shape): BodyData {
  const found = new Prototype(oc, sectionOf(oc, one, other));
  try {
    return found.data;
  } finally {
    found.release();
  }
}

/** These curves as edges, which belong to the caller. */
export function sectionOf(
  oc: OpenCascadeInstance,
  one: TopoDS_Shape,
  other: TopoDS_Shape,
): TopoDS_Shape {
  using section = new oc.BRepAlgoAPI_Section(one, other, false);
  section.SetNonDestructive(true);
  section.Approximation(true); // else curves that are no conics come as polygons
  using progress = new oc.Message_ProgressRange();
  section.Build(progress);
  if (!section.IsDone() || section.HasErrors()) throw noResult('the faces do not intersect');
  return section.Shape();
}

/** The faces that the curves on a plane bound, or null where these aren't closed outlines that lie apart. */
function outlinedSection(
  oc: OpenCascadeInstance,
  body: Body,
  origin: Vector,
  normal: Vector,
): Body | null {
  const liesInPlane = body.data.faces.some(
    ({ surface }) =>
      surface.kind === 'plane' &&
      Math.abs(dot(surface.frame.z, unit(normal))) > 1 - 1e-9 &&
      Math.abs(dot(subtract(surface.frame.origin, origin), unit(normal))) <= 1e-6,
  );
  if (liesInPlane) return null;
  const outlines = loopsOf(crossingOf(oc, body, origin, normal));
  if (!outlines?.every((curve) => isBorder(body.data, curve, unit(normal)))) return null;
  if (outlines.length === 0) return createBody(oc, emptyShape(oc));
  try {
    return buildBody(oc, planPlanarFaces(outlines, normal));
  } catch {
    return null; // the outlines touch
  }
}

/**
 * Whether a curve on the plane surely has the body on one side and nothing on the other. Where a face only touches the
 * plane, as the top of a ring does, or where an edge lies in it, that isn't told by the curve.
 */
function isBorder(data: BodyData, curve: Curve, normal: Vector): boolean {
  const middle = pointOn(curve, (curve.from + curve.to) / 2);
  const [place, ...others] = placesOn(data, middle, 1e-5);
  if (!place || others.length > 0) return false;
  const slope = dot(outwardNormalOf(data.faces[place.face]!, place.u, place.v), normal);
  return Math.abs(slope) < 1 - 1e-6;
}

function emptyShape(oc: OpenCascadeInstance): TopoDS_Shape {
  const compound = new oc.TopoDS_Compound();
  using builder = new oc.TopoDS_Builder();
  builder.MakeCompound(compound);
  return compound;
}

/** The curves end to end, one loop after the other, or null where one ends alone or more than two meet. */
function loopsOf({ edges }: BodyData): Curve[] | null {
  const curved = edges.filter(({ curve }) => curve);
  const atVertex = new Map<number, number[]>();
  for (const [edge, { start, end }] of curved.entries()) {
    for (const vertex of [start, end]) atVertex.getOrInsertComputed(vertex, () => []).push(edge);
  }
  if (atVertex.values().some((ends) => ends.length !== 2)) return null;
  const loops: Curve[] = [];
  const open = new Set(curved.keys());
  for (const first of open) {
    let edge: number | undefined = first;
    let at = curved[first]!.start;
    while (edge !== undefined && open.delete(edge)) {
      const { curve, start, end }: (typeof curved)[number] = curved[edge]!;
      loops.push(start === at ? curve! : reversed(curve!));
      at = start === at ? end : start;
      const before: number = edge;
      edge = atVertex.get(at)!.find((next) => next !== before);
    }
  }
  return loops;
}

/** What a square of the plane has in common with the body: slower, but it knows faces that lie in the plane. */
function cutOut(oc: OpenCascadeInstance, body: Body, origin: Vector, normal: Vector): Body {
  const [low, high] = boxOfBody(body.data);
  const middle = scaled(add(low, high), 0.5);
  const foot = subtract(middle, scaled(unit(normal), dot(subtract(middle, origin), unit(normal))));
  const reach = distance(low, high) + 1;
  using point = new oc.gp_Pnt(...foot);
  using direction = new oc.gp_Dir(...normal);
  using plane = new oc.gp_Pln(point, direction);
  using maker = new oc.BRepBuilderAPI_MakeFace(plane, -reach, reach, -reach, reach);
  const square = createBody(oc, maker.Face());
  try {
    return combine(oc, square, body, enumerations.BooleanOp.INTERSECTION);
  } finally {
    square.release();
  }
}
