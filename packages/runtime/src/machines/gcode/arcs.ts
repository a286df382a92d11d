// Arcs as Grbl reads them, in whichever plane they lie.

import type { LinearAxis, Position } from './positions.ts';

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Arc {
  readonly start: Point;
  readonly end: Point;
  readonly centre: Point;
  readonly isClockwise: boolean;
}

interface Plane {
  readonly axes: readonly [LinearAxis, LinearAxis];
  /** The words of the centre. */
  readonly words: readonly [string, string];
}

const planes: Readonly<Record<string, Plane>> = {
  G17: { axes: ['x', 'y'], words: ['I', 'J'] },
  G18: { axes: ['z', 'x'], words: ['K', 'I'] },
  G19: { axes: ['y', 'z'], words: ['J', 'K'] },
};

export const axesOfPlane = (plane: string) => planes[plane]!.axes;

export interface ArcInput {
  readonly start: Position;
  readonly end: Position;
  readonly plane: string;
  readonly isClockwise: boolean;
  /** The words I, J, K and R, in the units of the positions. */
  readonly values: ReadonlyMap<string, number>;
  /** How much too short the radius of a half circle may be: rounding does that. Grbl allows nothing. */
  readonly slack?: number;
}

/** The arc in its plane, or the error that Grbl gives. Lengths are in millimetres. */
export function readArc(input: ArcInput): Arc | { readonly error: number } {
  const { plane, isClockwise, values, slack = 0 } = input;
  const { axes, words } = planes[plane]!;
  const inPlane = (position: Position) => ({ x: position[axes[0]], y: position[axes[1]] });
  const start = inPlane(input.start);
  const end = inPlane(input.end);
  const radius = values.get('R');
  if (radius !== undefined) {
    const centre = centreByRadius({ start, end, radius, isClockwise, slack });
    return 'error' in centre ? centre : { start, end, centre, isClockwise };
  }
  if (!words.some((word) => values.has(word))) return { error: 35 };
  const centre = {
    x: start.x + (values.get(words[0]) ?? 0),
    y: start.y + (values.get(words[1]) ?? 0),
  };
  const reach = distanceOf(centre, start);
  const missed = Math.abs(distanceOf(centre, end) - reach);
  const isOff = missed > 0.5 || (missed > 0.005 && missed > 0.001 * reach);
  return isOff ? { error: 33 } : { start, end, centre, isClockwise };
}

/** A negative radius means the longer of the two arcs. */
function centreByRadius({
  start,
  end,
  radius,
  isClockwise,
  slack,
}: Omit<Arc, 'centre'> & { readonly radius: number; readonly slack: number }):
  | Point
  | { readonly error: number } {
  const chord = distanceOf(start, end);
  if (chord === 0) return { error: 33 };
  const height = 4 * radius * radius - chord * chord;
  if (height < 0 && chord / 2 - Math.abs(radius) > slack) return { error: 34 };
  const side = isClockwise === radius > 0 ? -1 : 1;
  const aside = (side * Math.sqrt(Math.max(0, height))) / chord / 2;
  return {
    x: (start.x + end.x) / 2 - (end.y - start.y) * aside,
    y: (start.y + end.y) / 2 + (end.x - start.x) * aside,
  };
}

export const distanceOf = (one: Point, other: Point) =>
  Math.hypot(one.x - other.x, one.y - other.y);

const angleOf = (centre: Point, point: Point) => Math.atan2(point.y - centre.y, point.x - centre.x);

/** Where the arc begins, and how far it turns: negative is clockwise. Ends that meet make a full circle. */
export function sweepOf({ start, end, centre, isClockwise }: Arc) {
  const from = angleOf(centre, start);
  const sweep = angleOf(centre, end) - from;
  if (isClockwise) return { from, sweep: sweep >= 0 ? sweep - 2 * Math.PI : sweep };
  return { from, sweep: sweep <= 0 ? sweep + 2 * Math.PI : sweep };
}

/** The points between its ends at which an arc reaches farthest in x or y. */
export function arcExtremes(arc: Arc): Point[] {
  const { centre, start } = arc;
  const radius = distanceOf(centre, start);
  const { from, sweep } = sweepOf(arc);
  const low = Math.min(from, from + sweep);
  const high = Math.max(from, from + sweep);
  const quarters = Array.from({ length: 17 }, (_, index) => ((index - 8) * Math.PI) / 2);
  return quarters
    .filter((angle) => angle > low && angle < high)
    .map((angle) => ({
      x: centre.x + radius * Math.cos(angle),
      y: centre.y + radius * Math.sin(angle),
    }));
}
