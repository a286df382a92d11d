import { dot, subtract, type Vector } from './vectors.ts';

/** Points of which each is joined to the next. A closed polyline repeats its first point at its end. */
export interface Polyline {
  readonly points: readonly Vector[];
  readonly isClosed: boolean;
}

const SHARPEST_BEND = Math.cos((32 * Math.PI) / 180); // circles of fewer than twelve sides have corners

/** Tells at which points a polyline has corners. */
export function findCorners(polyline: Polyline, millimetre: number): number[] {
  const stretches = stretchesOf(polyline, millimetre);
  return stretches
    .filter(({ way }, index) => {
      const before = stretches[index - 1] ?? (polyline.isClosed ? stretches.at(-1) : undefined);
      return before && dot(before.way, way) < SHARPEST_BEND;
    })
    .map(({ start }) => start);
}

const MUCH_LONGER = 3.3; // three lines of a gentle wave may look like one straight one

/**
 * Tells at which points of a polyline without corners a straight side goes over into a round. A side is much longer than
 * the lines beside it. It may also be just longer, if these are clearly those of a circle.
 */
export function findSideEnds({ points, isClosed }: Polyline, millimetre: number): number[] {
  const stretches = stretchesOf({ points, isClosed }, millimetre);
  const count = stretches.length;
  if (count < 2) return [];
  if (isClosed && isRound(stretches.map(({ start }) => points[start]!))) return [];

  const stretchAt = (index: number) => stretches[isClosed ? (index + count) % count : index];
  const endsTowards = (index: number, step: 1 | -1): boolean => {
    const { length } = stretches[index]!;
    const [next, second, third] = [1, 2, 3].map((steps) => stretchAt(index + steps * step));
    if (!next || length > MUCH_LONGER * next.length) return true;
    return length > 1.1 * next.length && areAlike(next, second, third);
  };
  const isSide = stretches.map((_, index) => endsTowards(index, -1) && endsTowards(index, 1));
  return stretches
    .filter((_, index) => {
      const before = isClosed ? isSide.at(index - 1) : isSide[index - 1];
      return before !== undefined && (before || isSide[index]);
    })
    .map(({ start }) => start);
}

/** A straight part of a polyline. */
interface Stretch {
  /** The place of its first point. */
  readonly start: number;
  readonly way: Vector;
  readonly length: number;
}

const SHORTEST_MILLIMETRES = 0.002; // what is shorter may point anywhere

function stretchesOf({ points, isClosed }: Polyline, millimetre: number): Stretch[] {
  const stretches: Stretch[] = [];
  let from = 0;
  for (let to = 1; to < points.length; to += 1) {
    const line = stretchBetween(points, from, to);
    if (line.length < SHORTEST_MILLIMETRES * millimetre) continue;
    const last = stretches.at(-1);
    if (last && isStraight(last, line, millimetre)) {
      stretches[stretches.length - 1] = stretchBetween(points, last.start, to);
    } else {
      stretches.push(line);
    }
    from = to;
  }
  const [first] = stretches;
  const last = stretches.at(-1);
  const beginsWithin = isClosed && first && last !== first && isStraight(last!, first, millimetre);
  if (!beginsWithin) return stretches;
  return [...stretches.slice(1, -1), { ...last!, length: last!.length + first.length }];
}

function stretchBetween(points: readonly Vector[], start: number, end: number): Stretch {
  const [x, y, z] = subtract(points[end]!, points[start]!);
  const length = Math.hypot(x, y, z);
  return { start, way: [x / length, y / length, z / length], length };
}

const ROUNDING_MILLIMETRES = 1e-4; // how far a point of a straight side may lie beside it

function isStraight(one: Stretch, other: Stretch, millimetre: number): boolean {
  const bend = bendBetween(one, other);
  const beside = Math.sin(bend) * Math.min(one.length, other.length);
  return bend < 1 && beside < ROUNDING_MILLIMETRES * millimetre;
}

function bendBetween(one: Stretch, other: Stretch): number {
  return Math.acos(Math.min(1, dot(one.way, other.way)));
}

/** Whether three stretches are as long as each other and bend equally, as those of a circle. */
function areAlike(one: Stretch, other?: Stretch, third?: Stretch): boolean {
  if (!other || !third) return false;
  const isNear = (a: number, b: number, share: number) => Math.abs(a - b) < share * Math.max(a, b);
  return (
    isNear(one.length, other.length, 0.05) &&
    isNear(other.length, third.length, 0.05) &&
    isNear(bendBetween(one, other), bendBetween(other, third), 0.1)
  );
}

const ROUND = 1.06; // a circle of twelve sides reaches 1.035 times as far at its corners as at their middles

/** Whether a ring hardly leaves one circle. Where a ball was cut, such a ring has lines of all lengths. */
function isRound(corners: readonly Vector[]): boolean {
  const lines = corners.map((corner, index) => {
    const next = corners[(index + 1) % corners.length]!;
    const middle = corner.map((value, axis) => (value + next[axis]!) / 2) as unknown as Vector;
    return { middle, length: Math.hypot(...subtract(next, corner)) };
  });
  const whole = lines.reduce((sum, { length }) => sum + length, 0);
  const center = [0, 1, 2].map((axis) =>
    lines.reduce((sum, { middle, length }) => sum + (middle[axis]! * length) / whole, 0),
  ) as unknown as Vector;
  const armTo = (point: Vector) => Math.hypot(...subtract(point, center));
  const farthest = corners.reduce((most, corner) => Math.max(most, armTo(corner)), 0);
  const nearest = lines.reduce((least, { middle }) => Math.min(least, armTo(middle)), Infinity);
  return farthest < ROUND * nearest;
}
