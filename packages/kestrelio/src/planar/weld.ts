import { type Complex, dot } from './complex.ts';
import { boxOf } from './crossings.ts';
import { Arc2, Line2, type Seg } from './segments.ts';
import { boxAround } from './winding.ts';

/** How close ends must lie to be one place. The kernel takes outlines within as much for closed. */
export function weldTolerance(segs: readonly Seg[]): number {
  const [left, bottom, right, top] = boxAround(segs.map(boxOf));
  return 1e-6 * Math.max(1, right - left, top - bottom);
}

// The cosine of 8°.
const NEARLY_ONE = 0.99;

/**
 * A chain of lines and arcs whose pieces meet exactly, without the slivers of joints that are nearly smooth, as
 * drawings with rounded coordinates have them: pieces shorter than the tolerance between sides that all but go on.
 */
export function welded(segs: readonly Seg[], closed: boolean, tol: number): Seg[] {
  const isSliver = (s: Seg, i: number) => {
    const [before, after] = [segs.at(i - 1)!, segs[(i + 1) % segs.length]!];
    const isWithin = closed || (i > 0 && i < segs.length - 1);
    return isWithin && s.length <= tol && dot(before.t1, after.t0) > NEARLY_ONE;
  };
  const kept = segs.filter((s, i) => !isSliver(s, i));
  if (kept.length < 2) return kept.length === 1 && closed === isRing(kept[0]!) ? kept : [...segs];
  const ends = kept.map((s) => ({ s, start: s.start, end: s.end }));
  const bridges: Seg[][] = kept.map(() => []);
  for (const [i, one] of ends.entries()) {
    const next = ends[i + 1] ?? (closed ? ends[0]! : null);
    if (!next) break;
    if (one.end.sub(next.start).abs() > 2 * tol) {
      bridges[i] = [new Line2(one.end, next.start)]; // many short pieces in a row lead somewhere
    } else {
      one.end = next.start = one.end.add(next.start).scale(0.5);
    }
  }
  return ends.flatMap(({ s, start, end }, i) => [between(s, start, end), ...bridges[i]!]);
}

const isRing = (s: Seg) => s instanceof Arc2 && s.closed;

/** The segment with its ends moved a little. */
function between(s: Seg, start: Complex, end: Complex): Seg {
  if (s.start.equals(start) && s.end.equals(end)) return s;
  if (!(s instanceof Arc2)) return new Line2(start, end);
  const chord = s.end.sub(s.start);
  if (chord.abs() < 0.01 * s.r && s.length > s.r) return s; // nearly a circle, which would change its size
  const turn = end.sub(start).div(chord);
  const c = start.add(s.c.sub(s.start).mul(turn));
  return new Arc2(c, s.r * turn.abs(), s.a0 + turn.phase(), s.sweep);
}
