import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Blueprint, Curve2D, Drawing, Point2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { turnsBack } from './cusps.ts';
import { closeGaps } from './gaps.ts';
import { cross, directionOf, dot, lengthOf, minus, plus } from './vectors.ts';

type JoinType = NonNullable<Parameters<Drawing['offset']>[1]>['lineJoinType'];

/** How near two points are one, in mm. Across a shorter line, OpenCascade joins its neighbours to the wrong end. */
const NEARNESS = 1e-5;

/** How far a curve that is only approached may be from its place, in mm. */
const EXACTNESS = 1e-4;

/**
 * Draws a line beside an outline, at a distance to the right of its pen. It goes on past inner corners, and through the
 * corner itself to the next side, so that it goes around the overlap in the other direction.
 */
export function drawBeside(
  library: ReplicadLibrary,
  { curves }: Blueprint,
  distance: number,
  joinType: JoinType = 'round',
): Blueprint | undefined {
  const besidePoint = (curve: Curve2D, part: number): Point2D => {
    const [x, y] = directionAt(curve, part);
    return plus(curve.value(parameterAt(curve, part)), [distance * y, -distance * x]);
  };

  /** Leaves out lines without a length, and goes on along curves that it is given. */
  class Pen extends library.BlueprintSketcher {
    goTo(end: Point2D): void {
      if (lengthOf(minus(end, this.pointer)) > NEARNESS) this.lineTo(end);
    }

    /** Leaves a gap, to be closed later. */
    skipTo(end: Point2D): void {
      this.pointer = end;
    }

    follow(curve: Curve2D): void {
      this.saveCurve(curve);
      this.pointer = curve.lastPoint;
    }

    get isUsed(): boolean {
      return this.pendingCurves.length > 0;
    }
  }

  function drawSide(pen: Pen, curve: Curve2D): void {
    const end = besidePoint(curve, 1);
    if (isStraight(curve)) {
      pen.goTo(end);
    } else if (curve.geomType === 'CIRCLE') {
      const center = centerOf(curve);
      const middle = besidePoint(curve, 0.5);
      const outwards = minus(curve.value(parameterAt(curve, 0.5)), center);
      if (dot(minus(middle, center), outwards) > NEARNESS * lengthOf(outwards)) {
        pen.threePointsArcTo(end, middle);
      } else {
        pen.goTo(center); // the arc is narrower than the distance, so it is like a corner
        pen.goTo(end);
      }
    } else {
      const parts = splitAtFolds(library, curve, besidePoint);
      for (const part of parts) pen.follow(moveCurve(library, part, distance));
    }
  }

  function drawCorner(pen: Pen, curve: Curve2D, next: Curve2D, end: Point2D): void {
    const start = pen.penPosition;
    if (lengthOf(minus(end, start)) <= NEARNESS) return;
    const corner = next.firstPoint;
    const [before, after] = [directionAt(curve, 1), directionAt(next, 0)];
    const bend = cross(before, after);
    const isSharp = turnsBack(curve, next);
    const turnsLeft = (isSharp ? cross(before, gapBeforeCusp(curve, next)) : bend) > 0;
    if (turnsLeft !== distance > 0) {
      // Sides that overlap by less than they are exact may not cross, and the way through the corner would stay as a spike.
      const overlap = (lengthOf(minus(end, start)) * Math.abs(bend)) / 4;
      if (!isSharp && overlap < EXACTNESS) return pen.skipTo(end);
      pen.goTo(corner);
    } else if (joinType === 'round') {
      const [x, y] = isSharp ? before : directionOf(minus(plus(start, end), plus(corner, corner)));
      const reach = Math.abs(distance);
      pen.threePointsArcTo(end, plus(corner, [reach * x, reach * y]));
    } else if (joinType === 'miter' && !isSharp) {
      const reach = cross(minus(end, start), after) / bend;
      pen.goTo(plus(start, [before[0] * reach, before[1] * reach]));
    }
    pen.goTo(end);
  }

  const start = besidePoint(curves[0]!, 0);
  const pen = new Pen(start);
  for (const [index, curve] of curves.entries()) {
    drawSide(pen, curve);
    const next = curves[index + 1];
    drawCorner(pen, curve, next ?? curves[0]!, next ? besidePoint(next, 0) : start);
  }
  return pen.isUsed ? new library.Blueprint([...closeGaps(library, pen.done().curves)]) : undefined;
}

/** The way from one side of a cusp to the other, as far from its end on both: they may bend to the same side. */
function gapBeforeCusp(curve: Curve2D, next: Curve2D): Point2D {
  const [speed, nextSpeed] = [lengthOf(curve.tangentAt(1)), lengthOf(next.tangentAt(0))];
  const lengths = [
    speed * (curve.lastParameter - curve.firstParameter),
    nextSpeed * (next.lastParameter - next.firstParameter),
  ];
  const distance = Math.min(...lengths) / 100;
  return minus(
    next.value(next.firstParameter + distance / nextSpeed),
    curve.value(curve.lastParameter - distance / speed),
  );
}

/** Whether a curve is so short that its ends are one point. */
export function isPoint(curve: Curve2D): boolean {
  const start = curve.firstPoint;
  const places = [curve.value(parameterAt(curve, 0.5)), curve.lastPoint];
  return places.every((place) => lengthOf(minus(place, start)) < NEARNESS);
}

/** Fonts also draw lines as curves, whose ends may have no direction. */
export function isStraight(curve: Curve2D, end = curve.lastPoint): boolean {
  if (curve.geomType === 'LINE') return true;
  const [start, line] = [curve.firstPoint, directionOf(minus(end, curve.firstPoint))];
  return partsAcross(curve).every((part) => {
    const place = minus(curve.value(parameterAt(curve, part)), start);
    return Math.abs(cross(line, place)) < NEARNESS;
  });
}

/** Evenly spread parts of a curve's way, as many as its poles: each of its waves is met, not only where it crosses a line. */
export function partsAcross(curve: Curve2D): readonly number[] {
  using adaptor = curve.adaptor();
  const isSpline = ['BSPLINE_CURVE', 'BEZIER_CURVE'].includes(curve.geomType);
  const count = Math.max(3, isSpline ? adaptor.NbPoles() : 0);
  return Array.from({ length: count }, (_, index) => (index + 0.5) / count);
}

function centerOf(circle: Curve2D): Point2D {
  using adaptor = circle.adaptor();
  using shape = adaptor.Circle();
  using place = shape.Location();
  return [place.X(), place.Y()];
}

/** A bend that is narrower than the distance folds the line. Its parts are told apart, so that they can cross. */
function splitAtFolds(
  library: ReplicadLibrary,
  curve: Curve2D,
  besidePoint: (curve: Curve2D, part: number) => Point2D,
): readonly Curve2D[] {
  /** Below zero where the line runs back. */
  const advanceAt = (part: number) => {
    const way = minus(besidePoint(curve, part + 1e-5), besidePoint(curve, part - 1e-5));
    return dot(way, directionAt(curve, part));
  };
  const measure = (part: number) => ({ part, advance: advanceAt(part) });
  const steps = 16;
  const evenly = Array.from({ length: steps }, (_, step) => measure((step + 0.5) / steps));
  // A short fold may lie between two of these places.
  const slowest = evenly.flatMap(({ part, advance }, index) => {
    const [before = 0, after = 0] = [evenly[index - 1]?.advance, evenly[index + 1]?.advance];
    return advance > 0 && before > advance && after >= advance
      ? [measure(findLowest(advanceAt, part - 1 / steps, part + 1 / steps))]
      : [];
  });
  const folds: number[] = [];
  const places = [...evenly, ...slowest].toSorted((one, other) => one.part - other.part);
  for (const [index, end] of places.entries()) {
    const start = places[index - 1] ?? end;
    const runsOn = start.advance > 0;
    if (end.advance > 0 === runsOn) continue;
    let [low, high] = [start.part, end.part];
    // A part that still had a bit of the fold would cross itself, which OpenCascade doesn't see.
    while (high - low > 1e-5) {
      const middle = (low + high) / 2;
      if (advanceAt(middle) > 0 === runsOn) low = middle;
      else high = middle;
    }
    folds.push(parameterAt(curve, low));
  }
  if (folds.length === 0) return [curve];
  // The library's "splitAt" forgets the weights of a spline that was an ellipse.
  const { Geom2d_TrimmedCurve } = library.getOC() as OpenCascadeInstance;
  const starts = [curve.firstParameter, ...folds];
  return starts.map((start, index) => {
    const end = folds[index] ?? curve.lastParameter;
    return new library.Curve2D(new Geom2d_TrimmedCurve(curve.wrapped, start, end, true, true));
  });
}

/** Gives the place between two others at which a value that falls and rises again is lowest. */
export function findLowest(
  valueAt: (place: number) => number,
  low: number,
  high: number,
  exactness = 1e-3,
): number {
  while (high - low > exactness) {
    const third = (high - low) / 3;
    if (valueAt(low + third) < valueAt(high - third)) high -= third;
    else low += third;
  }
  return (low + high) / 2;
}

function moveCurve(library: ReplicadLibrary, curve: Curve2D, distance: number): Curve2D {
  const oc = library.getOC() as OpenCascadeInstance;
  using moved = new oc.Geom2d_OffsetCurve(curve.wrapped, distance, true);
  using adaptor = new oc.Geom2dAdaptor_Curve(moved);
  using copy = adaptor.ShallowCopy();
  using approximation = new oc.Geom2dConvert_ApproxCurve(
    copy,
    EXACTNESS,
    oc.GeomAbs_Shape.GeomAbs_C0,
    200,
    3,
  );
  return new library.Curve2D(approximation.Curve());
}

export const parameterAt = ({ firstParameter, lastParameter }: Curve2D, part: number) =>
  firstParameter + part * (lastParameter - firstParameter);

/** Curves of letters may have no direction of their own at an end. */
export function directionAt(curve: Curve2D, part: number): Point2D {
  const tangent = curve.tangentAt(part);
  if (lengthOf(tangent) > 1e-9) return directionOf(tangent);
  const [before, after] = part > 0.5 ? [part - 1e-3, part] : [part, part + 1e-3];
  return directionOf(
    minus(curve.value(parameterAt(curve, after)), curve.value(parameterAt(curve, before))),
  );
}
