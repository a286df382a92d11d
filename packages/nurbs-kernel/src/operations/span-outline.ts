import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { type Body, createBody } from '../bodies/body.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { boxOfCurve, boxOfPoints } from '../curves/box.ts';
import type { Curve } from '../curves/data.ts';
import { noResult } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';

const ENERGY = 3; // the order of the derivatives that the surface keeps small
const POINTS = 30; // on each curve: with the usual 15, waves were off by thousandths
const ROUNDS = 2;
const CLOSE = 1e-6; // of the outline's size
const HIGHEST_DEGREE = 8;
const MOST_SPANS = 30;

/** How far the face's edges may lie off the outline, for one of that size. */
export const spanGapOf = (size: number): number => 100 * CLOSE * size;

/** A sheet of one face that a closed outline bounds which lies in no plane, as smooth as its surface can be. */
export function spanOutline(oc: OpenCascadeInstance, outline: readonly Curve[]): Body {
  const size = sizeOf(outline);
  const edges = placeEdges(oc, outline);
  try {
    const [anisotropic, tolerance] = [false, CLOSE * size];
    using filling = new oc.BRepOffsetAPI_MakeFilling(
      ENERGY,
      POINTS,
      ROUNDS,
      anisotropic,
      tolerance,
      tolerance,
      0.01,
      0.1,
      HIGHEST_DEGREE,
      MOST_SPANS,
    );
    for (const { nativeIndex } of edges.data.edges) {
      const edge = oc.TopoDS.Edge(edges.prototype.nativeEdges.FindKey(nativeIndex + 1));
      filling.Add(edge, oc.GeomAbs_Shape.GeomAbs_C0, true);
    }
    using progress = new oc.Message_ProgressRange();
    filling.Build(progress);
    if (!filling.IsDone() || filling.G0Error() > spanGapOf(size)) {
      throw noResult('no surface closes an end that lies in no plane: make its outline flatter');
    }
    return createBody(oc, filling.Shape());
  } finally {
    edges.release();
  }
}

export function sizeOf(curves: readonly Curve[]): number {
  return distance(...boxOfPoints(curves.flatMap(boxOfCurve)));
}
