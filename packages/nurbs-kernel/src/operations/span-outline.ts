import type { OpenCascadeInstance, TopoDS_Shape } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { usesOf } from '../bodies/edge-angles.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { boxOfCurve, boxOfPoints } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { noResult } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';

const ENERGY = 3; // the order of the derivatives that the surface keeps small
const POINTS = 30; // on each curve: with the usual 15, waves were off by thousandths
const ROUNDS = 2;
const CLOSE = 1e-6; // of the outline's size
const SMOOTH = 1e-4; // radians
const HIGHEST_DEGREE = 8;
const MOST_SPANS = 30;

/** How far the face's edges may lie off the outline, for one of that size. */
export const spanGapOf = (size: number): number => 100 * CLOSE * size;

/** A sheet of one face that a closed outline bounds which lies in no plane, as smooth as its surface can be. */
export function spanOutline(oc: OpenCascadeInstance, outline: readonly Curve[]): Body {
  const edges = placeEdges(oc, outline);
  try {
    const sides = edges.data.edges.map(({ nativeIndex }) => {
      return { edge: edges.prototype.nativeEdges.FindKey(nativeIndex + 1), face: null };
    });
    const face = span(oc, sides, sizeOf(outline));
    if (face) return face;
    throw noResult('no surface closes an end that lies in no plane: make its outline flatter');
  } finally {
    edges.release();
  }
}

/** A sheet of one face that closes a hole of another sheet, whose edges are told, and goes on smoothly from it. Null where none does. */
export function spanHole(
  oc: OpenCascadeInstance,
  { data, prototype }: Body,
  hole: readonly number[],
): Body | null {
  const sides = hole.map((edge) => {
    const face = data.faces.indexOf(usesOf(data)[edge]![0]!.face);
    return {
      edge: prototype.nativeEdges.FindKey(data.edges[edge]!.nativeIndex + 1),
      face: prototype.nativeFaces.FindKey(face + 1),
    };
  });
  return span(oc, sides, sizeOf(hole.map((edge) => data.edges[edge]!.curve!)));
}

interface Side {
  readonly edge: TopoDS_Shape;
  /** The face that the surface continues there. */
  readonly face: TopoDS_Shape | null;
}

function span(oc: OpenCascadeInstance, sides: readonly Side[], size: number): Body | null {
  const [anisotropic, bend] = [false, 0.1];
  using filling = new oc.BRepOffsetAPI_MakeFilling(
    ENERGY,
    POINTS,
    ROUNDS,
    anisotropic,
    CLOSE * size,
    CLOSE * size,
    SMOOTH,
    bend,
    HIGHEST_DEGREE,
    MOST_SPANS,
  );
  const { GeomAbs_C0: meets, GeomAbs_G1: continues } = oc.GeomAbs_Shape;
  for (const { edge, face } of sides) {
    if (face) filling.Add(oc.TopoDS.Edge(edge), oc.TopoDS.Face(face), continues, true);
    else filling.Add(oc.TopoDS.Edge(edge), meets, true);
  }
  using progress = new oc.Message_ProgressRange();
  filling.Build(progress);
  const isClose =
    filling.IsDone() &&
    filling.G0Error() <= spanGapOf(size) &&
    (sides.every(({ face }) => !face) || filling.G1Error() <= 100 * SMOOTH);
  return isClose ? createBody(oc, filling.Shape()) : null;
}

export function sizeOf(curves: readonly Curve[]): number {
  return distance(...boxOfPoints(curves.flatMap(boxOfCurve)));
}
