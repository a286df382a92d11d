/*
 * Turns an arc command into straight pieces. `cutArc` finds the centre with `arcCenter`, takes the
 * signed angle from `sweepOf`, and then spaces points evenly along it, with z rising in step. Arcs
 * that cannot exist are thrown as invalid records before any point is made.
 */
import { invalidRecord, type Words } from './records.ts';

export interface Position {
  readonly x: number;
  readonly y: number;
  readonly z: number;
}

export interface ArcEnds {
  readonly start: Position;
  readonly end: Position;
  readonly isClockwise: boolean;
}

/** How far a piece may stray from its arc. */
const arcChordTolerance = 0.02;
const maximumArcSteps = 512;

export function arcCenter(
  { start, end, isClockwise }: ArcEnds,
  { I = 0, J = 0, R }: Words,
  record: number,
): { x: number; y: number } {
  if (R === undefined) return { x: start.x + I, y: start.y + J };
  const [cx, cy] = [end.x - start.x, end.y - start.y];
  const chord = Math.hypot(cx, cy);
  if (chord === 0 || Math.abs(R) < chord / 2) {
    throw invalidRecord(record, 'describes an impossible arc radius.');
  }
  // The centre's distance from the middle of the chord. A negative R puts it on the other side,
  // which gives the longer arc. Clockwise from (0, 0) to (2, 0) with R2, the centre is (1, -1.73).
  const height = Math.sqrt(Math.max(R ** 2 - chord ** 2 / 4, 0));
  const side = (isClockwise ? -1 : 1) * Math.sign(R);
  return {
    x: start.x + cx / 2 - (side * height * cy) / chord,
    y: start.y + cy / 2 + (side * height * cx) / chord,
  };
}

/** The ends of the straight pieces that stand for the arc. */
export function cutArc(ends: ArcEnds, words: Words, record: number): Position[] {
  const { start, end } = ends;
  const center = arcCenter(ends, words, record);
  const radius = Math.hypot(start.x - center.x, start.y - center.y);
  if (radius === 0) throw invalidRecord(record, 'describes an arc without a radius.');
  const startAngle = Math.atan2(start.y - center.y, start.x - center.x);
  const total = sweepOf(ends, center, startAngle, Math.max(0, Math.floor(words['P'] ?? 0)));
  // A piece over this angle strays from the arc by just the tolerance. At a radius of 10 mm it is
  // 0.127, so a full circle takes 50 pieces.
  const largest =
    radius > arcChordTolerance ? 2 * Math.acos(1 - arcChordTolerance / radius) : Math.PI / 2;
  const pieces = Math.ceil(Math.abs(total) / largest);
  const count = Math.min(maximumArcSteps, Math.max(4, pieces));
  return Array.from({ length: count }, (_, index) => {
    // The commanded end itself, so that rounding does not carry over into the next move.
    if (index === count - 1) return end;
    const share = (index + 1) / count;
    const angle = startAngle + total * share;
    return {
      x: center.x + radius * Math.cos(angle),
      y: center.y + radius * Math.sin(angle),
      z: start.z + (end.z - start.z) * share,
    };
  });
}

/** The arc's angle, with its direction. Where the ends are one point, the arc is whole circles. */
function sweepOf(
  { start, end, isClockwise }: ArcEnds,
  center: { readonly x: number; readonly y: number },
  startAngle: number,
  turns: number,
): number {
  const circle = isClockwise ? -2 * Math.PI : 2 * Math.PI;
  if (start.x === end.x && start.y === end.y) return Math.max(turns, 1) * circle;
  const sweep = Math.atan2(end.y - center.y, end.x - center.x) - startAngle;
  // A difference of angles may point the wrong way round: -90 degrees for a counterclockwise arc
  // becomes 270.
  const isBackwards = isClockwise ? sweep >= 0 : sweep <= 0;
  return sweep + (isBackwards ? circle : 0) + turns * circle;
}
