import { breaksBetween } from '../curves/breaks.ts';
import { boxOfCurve, type Box } from '../curves/box.ts';
import type { Curve, Line } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { intersectCurves, selfIntersections } from '../curves/intersect.ts';
import { gaussRule } from '../quadrature.ts';
import { invalidInput } from '../runtime/failures.ts';
import { distance, type Vector } from '../vectors.ts';

/*
 * Closed outlines in the xy plane: curves in order, each starting where the last one ends.
 */

export interface PlanarLoop {
  readonly curves: readonly Curve[];
  /** Positive where the loop runs counterclockwise. */
  readonly area: number;
  readonly box: Box;
}

/**
 * Curves in loop order, one loop after the other, taken apart. Outlines may have pieces that are shorter than the
 * tolerance. These close no loop by themselves, and the last ones belong to the loop before them.
 */
export function splitIntoLoops(curves: readonly Curve[], tolerance: number): PlanarLoop[] {
  const loops: Curve[][] = [];
  let open: Curve[] = [];
  let hasLeft = false;
  for (const curve of curves) {
    const start = pointOn(curve, curve.from);
    const closed = loops.at(-1);
    if (closed && open.length === 0 && !leaves(curve, closed[0]!, tolerance)) {
      closed.push(curve);
      continue;
    }
    const last = open.at(-1);
    const gap = last ? distance(pointOn(last, last.to), start) : 0;
    if (gap > tolerance) throw invalidInput(`the outline is open: it has a gap of ${gap}`);
    open.push(curve);
    hasLeft ||= leaves(curve, open[0]!, tolerance);
    const end = pointOn(curve, curve.to);
    if (!hasLeft || distance(pointOn(open[0]!, open[0]!.from), end) > tolerance) continue;
    loops.push(open);
    open = [];
    hasLeft = false;
  }
  if (open.length > 0) throw invalidInput('the outline is open: it does not return to its start');
  return loops.map((loop) => ({ curves: loop, area: areaOf(loop), box: boxAround(loop) }));
}

/** Whether a curve goes farther from the start of a loop than the tolerance. */
function leaves(curve: Curve, first: Curve, tolerance: number): boolean {
  const start = pointOn(first, first.from);
  return [0, 0.5, 1].some((share) => {
    const point = pointOn(curve, curve.from + share * (curve.to - curve.from));
    return distance(point, start) > tolerance;
  });
}

function areaOf(curves: readonly Curve[]): number {
  return curves.reduce((sum, curve) => sum + areaTerm(curve), 0);
}

/** ½ ∫ (x dy − y dx) along the curve. */
function areaTerm(curve: Curve): number {
  const [start, end] = [pointOn(curve, curve.from), pointOn(curve, curve.to)];
  if (curve.kind === 'line') return (start[0] * end[1] - start[1] * end[0]) / 2;
  if (curve.kind === 'circle') {
    const { centre, x, y, radius, from, to } = curve;
    const handedness = Math.sign(x[0] * y[1] - x[1] * y[0]);
    const aside = centre[0] * (end[1] - start[1]) - centre[1] * (end[0] - start[0]);
    return (aside + handedness * radius * radius * (to - from)) / 2;
  }
  const { places, weights } = gaussRule(16);
  const breaks = breaksBetween(curve, curve.from, curve.to);
  return breaks.slice(1).reduce((sum, to, i) => {
    const from = breaks[i]!;
    const values = places.map((place) => {
      const [point, speed] = derivativesOn(curve, from + place * (to - from), 1);
      return point![0] * speed![1] - point![1] * speed![0];
    });
    return sum + ((to - from) * values.reduce((s, value, at) => s + value * weights[at]!, 0)) / 2;
  }, 0);
}

function boxAround(curves: readonly Curve[]): Box {
  const boxes = curves.map(boxOfCurve);
  const extreme = (pick: typeof Math.min, side: 0 | 1): Vector => [
    boxes.reduce((value, box) => pick(value, box[side][0]), boxes[0]![side][0]),
    boxes.reduce((value, box) => pick(value, box[side][1]), boxes[0]![side][1]),
    0,
  ];
  return [extreme(Math.min, 0), extreme(Math.max, 1)];
}

/** A curve of an outline, with its neighbours there. */
interface Side {
  readonly curve: Curve;
  readonly low: Vector;
  readonly high: Vector;
  readonly loop: PlanarLoop;
  readonly index: number;
}

/** Where outlines cross or touch themselves or each other, but for where their curves join. */
export function crossingOf(loops: readonly PlanarLoop[], size: number): Vector | null {
  const tolerance = 1e-9 * size;
  // Curves that join smoothly stay within the tolerance of each other for a while.
  const near = 1e-4 * size;
  const sides = loops
    .flatMap((loop) =>
      loop.curves.map((curve, index): Side => {
        const [low, high] = boxOfCurve(curve);
        return { curve, low, high, loop, index };
      }),
    )
    .toSorted((a, b) => a.low[0] - b.low[0]);
  for (const [at, side] of sides.entries()) {
    const { curve } = side;
    if (curve.kind === 'bspline') {
      const ends = [pointOn(curve, curve.from), pointOn(curve, curve.to)];
      const found = selfIntersections(curve, tolerance).find(({ point }) =>
        ends.every((end) => distance(end, point) > tolerance * 1e3),
      );
      if (found) return found.point;
    }
    for (let next = at + 1; next < sides.length; next += 1) {
      const other = sides[next]!;
      if (other.low[0] > side.high[0] + tolerance) break;
      if (other.low[1] > side.high[1] + tolerance || side.low[1] > other.high[1] + tolerance)
        continue;
      const joints = jointsOf(side, other);
      const found = meetingsOf(curve, other.curve, tolerance).find(
        ({ point, isStretch }) =>
          isStretch || joints.every((joint) => distance(joint, point) > near),
      );
      if (found) return found.point;
    }
  }
  return null;
}

/** Where two sides of one loop join. */
function jointsOf(a: Side, b: Side): Vector[] {
  if (a.loop !== b.loop) return [];
  const count = a.loop.curves.length;
  return [
    ...((a.index + 1) % count === b.index ? [pointOn(a.curve, a.curve.to)] : []),
    ...((b.index + 1) % count === a.index ? [pointOn(b.curve, b.curve.to)] : []),
  ];
}

interface PlanarMeeting {
  readonly point: Vector;
  /** Whether both run along each other from there. */
  readonly isStretch: boolean;
}

function meetingsOf(a: Curve, b: Curve, tolerance: number): PlanarMeeting[] {
  if (a.kind === 'line' && b.kind === 'line') return meetingsOfLines(a, b, tolerance);
  return intersectCurves(a, b, tolerance).map(({ point, end }) => ({
    point,
    isStretch: end !== undefined,
  }));
}

/** The plain formula: most outlines consist of lines, and the general search takes a hundred times as long. */
function meetingsOfLines(a: Line, b: Line, tolerance: number): PlanarMeeting[] {
  const [start, end] = [pointOn(b, b.from), pointOn(b, b.to)];
  const [p, d] = [pointOn(a, a.from), a.direction];
  const length = a.to - a.from;
  const heightOf = (point: Vector) => d[0] * (point[1] - p[1]) - d[1] * (point[0] - p[0]);
  const placeOf = (point: Vector) => d[0] * (point[0] - p[0]) + d[1] * (point[1] - p[1]);
  const at = (place: number): Vector => [p[0] + place * d[0], p[1] + place * d[1], 0];
  const [h0, h1] = [heightOf(start), heightOf(end)];
  const [s0, s1] = [placeOf(start), placeOf(end)];
  if (Math.abs(h0) <= tolerance && Math.abs(h1) <= tolerance) {
    const [from, to] = [Math.max(0, Math.min(s0, s1)), Math.min(length, Math.max(s0, s1))];
    if (to < from - tolerance) return [];
    return [{ point: at(from), isStretch: to - from > tolerance }];
  }
  if (Math.min(h0, h1) > tolerance || Math.max(h0, h1) < -tolerance) return [];
  const share = Math.min(1, Math.max(0, h0 / (h0 - h1)));
  const place = s0 + share * (s1 - s0);
  return place < -tolerance || place > length + tolerance
    ? []
    : [{ point: at(place), isStretch: false }];
}
