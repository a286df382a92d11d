import type { Point2 } from '../geometry/kernel.ts';

export interface Stroke {
  readonly width: number;
  /** How the line ends: "square", "round", or where its last point is. */
  readonly cap: string | undefined;
  /** Its corners: "round", "bevel", or pointed. */
  readonly join: string | undefined;
}

/** Each straight part as a rectangle, the corners between them, and the ends. */
export function strokesOf(
  line: readonly Point2[],
  { width, cap, join }: Stroke,
  roundSides: number,
): Point2[][] {
  const parts = line.slice(1).flatMap((end, index) => {
    const start = line[index]!;
    const length = Math.hypot(end[0] - start[0], end[1] - start[1]);
    if (length === 0) return [];
    const half = width / 2 / length;
    const side: Point2 = [(end[1] - start[1]) * half, (start[0] - end[0]) * half];
    return [{ start, end, side }];
  });
  const rectangles = parts.map(({ start, end, side }): Point2[] => [
    moved(start, side, 1),
    moved(end, side, 1),
    moved(end, side, -1),
    moved(start, side, -1),
  ]);
  const corners = parts.slice(1).map(({ start, side }, index) => {
    const before = parts[index]!.side;
    if (join === 'round') return capAt(start, side, roundSides);
    return join === 'bevel' ? cutCornerAt(start, before, side) : cornerAt(start, before, side);
  });
  const [first, last] = [parts[0], parts.at(-1)];
  if (!first || !last || (cap !== 'square' && cap !== 'round')) return [...rectangles, ...corners];
  const sides = cap === 'square' ? 4 : roundSides;
  const ends = [capAt(first.start, first.side, sides), capAt(last.end, last.side, sides)];
  return [...rectangles, ...corners, ...ends];
}

/** A polygon around the end of a line, as wide as the line. */
function capAt(end: Point2, [x, y]: Point2, sides: number): Point2[] {
  const size = 1 / Math.cos(Math.PI / sides); // its sides are what touches the line
  return Array.from({ length: sides }, (_, corner) => {
    const angle = (2 * Math.PI * (corner + 0.5)) / sides;
    const [cosine, sine] = [Math.cos(angle) * size, Math.sin(angle) * size];
    return moved(end, [x * cosine - y * sine, x * sine + y * cosine], 1);
  });
}

const MITER_LIMIT = 2; // times the width: sharper corners are cut off

/** What two parts of a line leave open on the outer side of their corner, given their sides to the right. */
function cornerAt(corner: Point2, before: Point2, after: Point2): Point2[] {
  const turn = before[0] * after[1] - before[1] * after[0];
  const outer = turn < 0 ? -1 : 1;
  const [from, to] = [moved(corner, before, outer), moved(corner, after, outer)];
  const size = before[0] ** 2 + before[1] ** 2;
  const spread = 1 + (before[0] * after[0] + before[1] * after[1]) / size;
  if (spread < 2 / MITER_LIMIT ** 2) return [corner, from, to];
  const tip: Point2 = [(before[0] + after[0]) / spread, (before[1] + after[1]) / spread];
  return [corner, from, moved(corner, tip, outer), to];
}

/** A corner that ends as far from the line as its sides do. */
function cutCornerAt(corner: Point2, before: Point2, after: Point2): Point2[] {
  const outer = before[0] * after[1] - before[1] * after[0] < 0 ? -1 : 1;
  const product = before[0] * after[0] + before[1] * after[1];
  const turn = Math.acos(Math.max(-1, Math.min(1, product / (before[0] ** 2 + before[1] ** 2))));
  const share = Math.tan(turn / 4);
  const along = ([x, y]: Point2): Point2 => [-y * share, x * share];
  const [from, to] = [moved(corner, before, outer), moved(corner, after, outer)];
  return [corner, from, moved(from, along(before), 1), moved(to, along(after), -1), to];
}

function moved([x, y]: Point2, [u, v]: Point2, times: number): Point2 {
  return [x + u * times, y + v * times];
}
