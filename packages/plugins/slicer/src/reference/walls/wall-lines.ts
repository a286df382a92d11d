import { Clipper } from 'clipper2-ts';
import { distance, middleOf, PER_MM, type Point } from '../region.ts';
import { pointOf, type Samples } from './samples.ts';
import type { Stretch } from './stretches.ts';

/** A line of a wall, as the nozzle draws it. */
export interface WallLine {
  readonly points: readonly LinePoint[];
  /** The line goes on from its last point to its first one. */
  readonly isClosed: boolean;
}

export interface LinePoint extends Point {
  /** How wide the line that leads to this point is, in millimetres. */
  readonly width: number;
}

/** The line in the middle of a strip. */
export function middleLineOf(
  samples: Samples,
  { strip, from, to, lineCount, thicknesses }: Stretch,
): WallLine {
  const { crossings, crossroads, pieces } = strip;
  const middles = crossings
    .slice(from, to + 1)
    .map(({ left, right }) => middleOf(pointOf(samples, left), pointOf(samples, right)));
  // The crossings lean to one side and the other in turn, so the line leads through the middles between them.
  const points = thicknesses.map((thickness, index): LinePoint => {
    return { ...middleOf(middles[index]!, middles[index + 1]!), width: thickness / lineCount };
  });
  if (strip.isClosed && points.length === pieces.length) {
    return { points: joinSteps(points, true), isClosed: true };
  }
  const start = (from === 0 && crossroads[0]) || middles[0]!;
  const end = (to === pieces.length && crossroads[1]) || middles.at(-1)!;
  const { width: firstWidth } = points[0]!;
  const { width: lastWidth } = points.at(-1)!;
  const whole = [{ ...start, width: firstWidth }, ...points, { ...end, width: lastWidth }];
  return { points: joinSteps(whole, false), isClosed: false };
}

/**
 * The lines along the contours. Each side of a contour may have a width of its own; wider lines move inwards, so that
 * all reach as far out.
 */
export function loopsAlong(
  samples: Samples,
  widths: ReadonlyMap<number, number>,
  lineWidth: number,
): WallLine[] {
  const { next, previous } = samples;
  const loops: WallLine[] = [];
  for (let first = 0; first < next.length;) {
    const last = previous[first]!;
    const ofSides = fillCorners(
      Array.from({ length: last + 1 - first }, (_, index) => widths.get(first + index)),
      (index) => isInnerCorner(samples, first + index),
      lineWidth,
    );
    const points = ofSides.map((width, index): LinePoint => {
      const before = ofSides.at(index - 1)!;
      const inwards = ((width + before) / 2 - lineWidth) / 2;
      return { ...moveInwards(samples, first + index, inwards * PER_MM), width: before };
    });
    loops.push({ points: joinSteps(points, true), isClosed: true });
    first = last + 1;
  }
  return loops;
}

/** So many sides next to a corner have no other side that faces them, and take their neighbours' width. */
const CORNER_SIDES = 5;

/**
 * No width is handed on around an inner corner: between two teeth of a gear, the thin lines of the teeth would come off
 * its body.
 */
function fillCorners(
  widths: readonly (number | undefined)[],
  /** Whether there is one where a side begins. */
  isInnerCornerAt: (side: number) => boolean,
  lineWidth: number,
): number[] {
  const count = widths.length;
  const placeOf = (side: number) => ((side % count) + count) % count;
  return widths.map((_, index) => {
    let [isOpenBefore, isOpenAfter] = [true, true];
    for (let away = 0; away <= CORNER_SIDES; away += 1) {
      const [before, after] = [placeOf(index - away), placeOf(index + away)];
      const width =
        (isOpenBefore ? widths[before] : undefined) ?? (isOpenAfter ? widths[after] : undefined);
      if (width !== undefined) return width;
      isOpenBefore &&= !isInnerCornerAt(before);
      isOpenAfter &&= !isInnerCornerAt(placeOf(after + 1));
    }
    return lineWidth;
  });
}

/** Contours that turn by less than 30° at once are those of round holes. */
const LEAST_TURN = Math.PI / 6;

/** Whether the contour, which has the region at its left, turns to the right. */
function isInnerCorner({ coords, next, previous }: Samples, sample: number): boolean {
  const [x, y] = [coords[sample * 2]!, coords[sample * 2 + 1]!];
  const [before, after] = [previous[sample]! * 2, next[sample]! * 2];
  const [fromX, fromY] = [x - coords[before]!, y - coords[before + 1]!];
  const [toX, toY] = [coords[after]! - x, coords[after + 1]! - y];
  return Math.atan2(fromX * toY - fromY * toX, fromX * toX + fromY * toY) < -LEAST_TURN;
}

/** Contours have the region at their left. */
function moveInwards(samples: Samples, sample: number, by: number): Point {
  const at = pointOf(samples, sample);
  if (by === 0) return at;
  const before = pointOf(samples, samples.previous[sample]!);
  const after = pointOf(samples, samples.next[sample]!);
  const [one, other] = [distance(before, at), distance(at, after)];
  const normals = [
    { x: (before.y - at.y) / one, y: (at.x - before.x) / one },
    { x: (at.y - after.y) / other, y: (after.x - at.x) / other },
  ] as const;
  const cosine = normals[0].x * normals[1].x + normals[0].y * normals[1].y;
  const share = by / Math.max(0.5, 1 + cosine); // at sharp corners, the point would move far away
  return {
    x: at.x + (normals[0].x + normals[1].x) * share,
    y: at.y + (normals[0].y + normals[1].y) * share,
  };
}

/** Less than printers show, in millimetres. */
const SAME_WIDTH = 0.03;
/** How far a joined line may stray, in micrometres. */
const STRAYING = 5;

/** Joins what is as good as one straight line of one width. */
function joinSteps(points: readonly LinePoint[], isClosed: boolean): LinePoint[] {
  const path = isClosed ? [points.at(-1)!, ...points] : points;
  const joined: LinePoint[] = isClosed ? [] : [path[0]!];
  const most = Math.ceil(path.length / 2); // a whole loop, which ends where it began, would lose its last point
  for (let from = 0; from + 1 < path.length;) {
    let to = from + 1;
    let sum = path[to]!.width;
    while (
      to + 1 < path.length &&
      to - from < most &&
      Math.abs(path[to + 1]!.width - path[from + 1]!.width) < SAME_WIDTH
    ) {
      to += 1;
      sum += path[to]!.width;
    }
    const width = Number((sum / (to - from)).toFixed(3));
    const steps = Clipper.ramerDouglasPeucker(path.slice(from, to + 1), STRAYING);
    joined.push(...steps.slice(1).map(({ x, y }) => ({ x, y, width })));
    from = to;
  }
  return joined;
}
