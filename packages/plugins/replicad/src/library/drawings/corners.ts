import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { runQuietly } from '@zorlen/runtime/kernel-services';
import type { Curve2D, Point2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { cutCorner, type CornerCut, type CornerMode } from './corner-cuts.ts';
import { directionAt } from './parallel-lines.ts';
import { cross, dot, lengthOf, minus } from './vectors.ts';

/** Gives what is drawn in place of two curves that follow each other. */
export type Corner = (before: Curve2D, after: Curve2D) => Curve2D[];

export interface CornerOptions {
  readonly radius: number;
  readonly mode?: CornerMode | undefined;
  /** Is told of each corner that stays sharp, because its sides are too short. */
  readonly onMisfit: (corner: Point2D) => void;
}

/** The library takes a shorter piece of a side for none, in mm. */
const SHORTEST_PIECE = 1e-7;

/** How much is left of a side where nothing is, in mm: less than what the library takes for a gap. */
const TRACE = 1e-10;

/** How far the library's corners may be from their places, in mm. */
const NEARNESS = 1e-6;

/** The sine of the largest angle that nobody misses when it isn't rounded. */
const FLATNESS = 1e-3;

/** Draws corners in place of the library, and with its help. */
export function createCorners(library: ReplicadLibrary) {
  const { BaseSketcher2d, BlueprintSketcher, Curve2D } = library;
  const { customCorner } = BaseSketcher2d.prototype;
  const { splitAt } = Curve2D.prototype;
  const traces = new WeakSet<Curve2D>();
  let isAtCorner = false;

  /** At corners, the library counts on two pieces. */
  function splitAlsoAtEnds(this: Curve2D, places: number[] | Point2D[], precision?: number) {
    const pieces = splitAt.call(this, places, precision);
    if (!isAtCorner || pieces.length > 1) return pieces;
    const [place] = places;
    return divide(this, typeof place === 'number' ? place : this.parameter(place!, precision));
  }
  Object.assign(Curve2D.prototype, { splitAt: splitAlsoAtEnds });

  /** Gives the pieces before and after a place. Where it is an end of the curve, one of them is only a trace of it. */
  function divide(curve: Curve2D, place: number): [before: Curve2D, after: Curve2D] {
    const { Geom2d_TrimmedCurve } = library.getOC() as OpenCascadeInstance;
    const pieceOf = (from: number, to: number) =>
      new Curve2D(new Geom2d_TrimmedCurve(curve.innerCurve, from, to, true, true) as never);
    const traceOf = (from: number, to: number) => {
      const trace = pieceOf(from, to);
      traces.add(trace);
      return trace;
    };
    const { firstParameter: first, lastParameter: last } = curve;
    const speed = lengthOf(curve.tangentAt(0.5));
    const [shortest, hair] = [SHORTEST_PIECE / speed, TRACE / speed];
    if (place - first < shortest) return [traceOf(first, first + hair), curve];
    if (last - place < shortest) return [curve, traceOf(last - hair, last)];
    return [pieceOf(first, place), pieceOf(place, last)];
  }

  function createCorner({ radius, mode = 'fillet', onMisfit }: CornerOptions): Corner {
    const size = Math.abs(radius);
    if (isNaN(size)) throw new Error('The size of a corner must be a number, such as 2.');
    const drawByLibrary = cornerOfLibrary(size, mode);
    return (before, after) => {
      const bend = bendBetween(before, after);
      if (bend * size < SHORTEST_PIECE) return [before, after];
      const isSpent = traces.has(before) || traces.has(after);
      const cut = isSpent ? undefined : cutCorner(library, [before, after], { radius: size, mode });
      // Where the library is right, models keep its curves to the last digit.
      const drawn =
        cut &&
        (tryToDraw(() => ifCutAs(cut, drawByLibrary(before, after))) ??
          tryToDraw(() => drawCut(cut, [before, after], mode)));
      if (drawn) return drawn;
      if (isSharp(before, after)) onMisfit(before.lastPoint);
      return [before, after];
    };
  }

  /** The library hands its corners only to pens. */
  function cornerOfLibrary(radius: number, mode: CornerMode): Corner {
    const pen = { pendingCurves: [undefined], _nextCorner: undefined as unknown };
    customCorner.call(pen as never, radius, mode);
    const { _nextCorner: draw } = pen;
    return (before, after) => {
      isAtCorner = true;
      try {
        return runQuietly(() => (draw as Corner)(before, after)); // it says that a corner doesn't fit, also where it does
      } finally {
        isAtCorner = false;
      }
    };
  }

  function drawCut(
    { places, middle }: CornerCut,
    [before, after]: readonly [Curve2D, Curve2D],
    mode: CornerMode,
  ): Curve2D[] {
    const [start] = divide(before, places[0]);
    const [, end] = divide(after, places[1]);
    const pen = new BlueprintSketcher(start.lastPoint);
    if (mode === 'chamfer') pen.lineTo(end.firstPoint);
    else pen.threePointsArcTo(end.firstPoint, middle);
    return [start, ...pen.done().curves, end];
  }

  return {
    createCorner,
    divide,
    withoutTraces: (curves: readonly Curve2D[]) => curves.filter((curve) => !traces.has(curve)),
  };
}

export const isSharp = (before: Curve2D, after: Curve2D) => bendBetween(before, after) > FLATNESS;

/** The sine of the angle between two curves, and 1 where it is a right one or more. */
function bendBetween(before: Curve2D, after: Curve2D): number {
  const [arriving, leaving] = [directionAt(before, 1), directionAt(after, 0)];
  return dot(arriving, leaving) > 0 ? Math.abs(cross(arriving, leaving)) : 1;
}

function tryToDraw(draw: () => Curve2D[] | undefined): Curve2D[] | undefined {
  try {
    return draw();
  } catch {
    return undefined; // such as an arc between three points of a line
  }
}

function ifCutAs({ ends: [end, start], middle }: CornerCut, drawn: Curve2D[]) {
  const isNear = (one: Point2D, other: Point2D) => lengthOf(minus(one, other)) < NEARNESS;
  const [before, line, after] = drawn;
  const isRight =
    after !== undefined &&
    isNear(before!.lastPoint, end) &&
    isNear(after.firstPoint, start) &&
    line!.distanceFrom(middle) < NEARNESS;
  return isRight ? drawn : undefined;
}
