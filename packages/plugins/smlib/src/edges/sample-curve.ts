import { evaluateNurbs, type NurbsCurve, type Point } from './nurbs-curve.ts';

export interface Tolerances {
  /** Millimetres between a line and the curve. */
  readonly linearTolerance: number;
  /** Degrees that the curve may turn along one line. */
  readonly angularTolerance: number;
}

/** How many segments a curve begins with, so that none with a bend looks straight by chance. */
export const minimumCurveSegments = 4;
const maximumCurveDepth = 12; // at a cusp, the turn never becomes small

/** Points along a curve between two parameters, which may run downwards. */
export function sampleCurve(
  evaluate: (parameter: number) => Point,
  [first, last]: readonly [number, number],
  { linearTolerance, angularTolerance }: Tolerances,
): Point[] {
  const largestTurn = (angularTolerance * Math.PI) / 180;
  const points = [evaluate(first)];

  /** Adds what lies behind `from`, up to and with `to`. */
  function addPiece(start: number, from: Point, end: number, to: Point, depth: number): void {
    const middle = (start + end) / 2;
    const point = evaluate(middle);
    const halfChord = distance(from, to) / 2;
    const sagitta = distance(point, [
      (from[0] + to[0]) / 2,
      (from[1] + to[1]) / 2,
      (from[2] + to[2]) / 2,
    ]);
    const turn = halfChord === 0 ? 0 : 4 * Math.atan2(sagitta, halfChord); // of an arc
    const isCoarse = sagitta > linearTolerance || turn > largestTurn;
    if (!isCoarse || depth === maximumCurveDepth) {
      points.push(to);
      return;
    }
    addPiece(start, from, middle, point, depth + 1);
    addPiece(middle, point, end, to, depth + 1);
  }

  const end = evaluate(last);
  for (let step = 1; step <= minimumCurveSegments; step += 1) {
    const isLast = step === minimumCurveSegments;
    const parameterAt = (index: number) => first + ((last - first) * index) / minimumCurveSegments;
    const to = isLast ? last : parameterAt(step);
    addPiece(parameterAt(step - 1), points.at(-1)!, to, isLast ? end : evaluate(to), 0);
  }
  return points;
}

/** Points along a stretch of a NURBS curve. Between two knots it has no sudden bends that sampling could miss. */
export function sampleNurbs(
  curve: NurbsCurve,
  [first, last]: readonly [number, number],
  tolerances: Tolerances,
): Point[] {
  const [low, high] = first < last ? [first, last] : [last, first];
  const inner = [...new Set(curve.knots)].filter((knot) => knot > low && knot < high);
  const bounds = [low, ...inner, high];
  if (first > last) bounds.reverse();
  return bounds.slice(1).flatMap((end, index) => {
    const points = sampleCurve(
      (parameter) => evaluateNurbs(curve, parameter),
      [bounds[index]!, end],
      tolerances,
    );
    return index === 0 ? points : points.slice(1);
  });
}

function distance(a: Point, b: Point): number {
  return Math.hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}
