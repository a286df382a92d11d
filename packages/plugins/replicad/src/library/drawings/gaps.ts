import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve2D, Point2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';

/** How far apart the ends of two curves may be, in mm: OpenCascade joins them up to ten times as much. */
const NEARNESS = 1e-8;

/** Lets each curve begin where the one before it ends. Where two cross at a flat angle, OpenCascade is less exact. */
export function closeGaps(
  library: ReplicadLibrary,
  curves: readonly Curve2D[],
): readonly Curve2D[] {
  const corners = curves.map((curve, index) => {
    const before = curves.at(index - 1)!;
    const [end, start] = [before.lastPoint, curve.firstPoint];
    const gap = Math.hypot(end[0] - start[0], end[1] - start[1]);
    return gap > NEARNESS
      ? ([(end[0] + start[0]) / 2, (end[1] + start[1]) / 2] as Point2D)
      : undefined;
  });
  return curves.map((curve, index) => {
    const [start, end] = [corners[index], corners[(index + 1) % corners.length]];
    return start || end
      ? drawBetween(library, curve, start ?? curve.firstPoint, end ?? curve.lastPoint)
      : curve;
  });
}

function drawBetween(
  library: ReplicadLibrary,
  curve: Curve2D,
  start: Point2D,
  end: Point2D,
): Curve2D {
  const pen = new library.BlueprintSketcher(start);
  if (curve.geomType === 'LINE') return pen.lineTo(end).done().curves[0]!;
  if (curve.geomType === 'CIRCLE') {
    const middle = curve.value((curve.firstParameter + curve.lastParameter) / 2);
    return pen.threePointsArcTo(end, middle).done().curves[0]!;
  }
  const oc = library.getOC() as OpenCascadeInstance;
  const spline = oc.Geom2dConvert.CurveToBSplineCurve(
    curve.wrapped,
    oc.Convert_ParameterisationType.Convert_TgtThetaOver2,
  );
  using first = new oc.gp_Pnt2d(...start);
  using last = new oc.gp_Pnt2d(...end);
  spline.SetPole(1, first);
  spline.SetPole(spline.NbPoles(), last);
  return new library.Curve2D(spline);
}
