import { type Complex, J } from './complex.ts';
import { _lineLine, signedArea } from './crossings.ts';
import { GeometryError } from './geometry-error.ts';
import { Arc2, Line2, type Seg, isExact, turn } from './segments.ts';

/*
 * Small exact regions that offsets and strokes are put together from.
 */

export type Loop = readonly Seg[];
/** A face with its holes. The region lies to the left of each loop. */
export type RegionFace = readonly [outer: Loop, holes: readonly Loop[]];
export type Region = readonly RegionFace[];

/** How a corner is closed that an offset pulls apart. */
export type CornerStyle = 'round' | 'sharp' | 'chamfer';

const TURN = 2 * Math.PI;

export const reversedLoop = (loop: Loop): Seg[] => loop.toReversed().map((s) => s.reversed());

export const orientCcw = (loop: Loop): Loop => (signedArea(loop) < 0 ? reversedLoop(loop) : loop);

export const disk = (c: Complex, r: number): Loop => [new Arc2(c, r, 0, TURN)];

export const polygon = (...points: readonly Complex[]): Loop =>
  orientCcw(points.map((point, i) => new Line2(point, points[(i + 1) % points.length]!)));

const faceOf = (loop: Loop): Region => [[loop, []]];

/** What a segment covers as it moves by `e` to its left. */
export function sweepPiece(s: Seg, e: number): Region {
  if (!isExact(s)) throw new GeometryError('only lines and arcs');
  const moved = s.offset(e);
  if (s instanceof Arc2 && s.closed) {
    if (!moved) return faceOf(disk(s.c, s.r));
    const { r } = moved as Arc2;
    return [[disk(s.c, Math.max(s.r, r)), [[new Arc2(s.c, Math.min(s.r, r), 0, -TURN)]]]];
  }
  if (!moved) {
    const { c } = s as Arc2;
    return faceOf(orientCcw([s, new Line2(s.end, c), new Line2(c, s.start)]));
  }
  return faceOf(strip(s, moved));
}

/** What lies within a distance on both sides of a segment, its ends cut square. */
export function bandPiece(s: Line2 | Arc2, half: number): Region {
  if (s instanceof Line2) return faceOf(strip(s.offset(-half), s.offset(half)));
  const { c, r, a0, sweep } = s;
  const outer = new Arc2(c, r + half, a0, sweep);
  const hasInner = r - half > 1e-12 * Math.max(1, r);
  if (s.closed) {
    const hole = hasInner ? [[new Arc2(c, r - half, 0, -TURN)]] : [];
    return [[disk(c, r + half), hole]];
  }
  if (hasInner) return faceOf(strip(new Arc2(c, r - half, a0, sweep), outer));
  return faceOf(orientCcw([new Line2(c, outer.start), outer, new Line2(outer.end, c)]));
}

/** The strip between two segments that run side by side. */
const strip = (s: Seg, beside: Seg): Loop =>
  orientCcw([s, new Line2(s.end, beside.end), beside.reversed(), new Line2(beside.start, s.start)]);

/** The gap that an offset by `e` to the left opens between two segments, closed in a style. */
export function cornerPiece(s1: Seg, s2: Seg, e: number, corners: string): Region {
  const [p, q] = [s1.offset(e), s2.offset(e)];
  return gapAt(s1, s2, e, corners, p && q && [p.end, q.start]);
}

/** The gap between two segments, also where one of them is another curve than a line or an arc. */
export function _cornerWedge(s1: Seg, s2: Seg, e: number, corners: string): Region {
  if (isExact(s1) && isExact(s2)) return cornerPiece(s1, s2, e, corners);
  const beside = (tangent: Complex) => s1.end.add(J.mul(tangent).scale(e));
  return gapAt(s1, s2, e, corners, [beside(s1.t1), beside(s2.t0)]);
}

function gapAt(
  s1: Seg,
  s2: Seg,
  e: number,
  corners: string,
  ends: readonly [Complex, Complex] | null,
): Region {
  const [sn, cs] = turn(s1, s2);
  const isStraight = Math.abs(sn) < 1e-9;
  if (isStraight ? cs > 0 : sn * e >= 0) return [];
  const v = s1.end;
  const whole = () => faceOf(disk(v, Math.abs(e)));
  if (!ends || isStraight) return whole();
  const [pe, qs] = ends;
  if (corners === 'chamfer') return faceOf(polygon(v, pe, qs));
  if (corners === 'sharp') {
    const [tip] = _lineLine(pe, s1.t1, qs, s2.t0);
    return tip ? faceOf(polygon(v, pe, tip, qs)) : whole();
  }
  const from = pe.sub(v);
  const phase = qs.sub(v).div(from).phase();
  const side = sn > 0 ? 1 : -1;
  const sweep = phase * side < 0 ? phase + side * TURN : phase;
  const arc = new Arc2(v, Math.abs(e), from.phase(), sweep);
  return faceOf(orientCcw([new Line2(v, pe), arc, new Line2(qs, v)]));
}
