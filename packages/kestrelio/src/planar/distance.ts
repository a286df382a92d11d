import { type Complex, minBy } from './complex.ts';
import { Arc2, Line2, type Seg } from './segments.ts';

/** The distance from a point to a segment: exact for lines and arcs, to the nearest sample of other curves. */
export function distance(s: Seg, p: Complex): number {
  const to = (point: Complex) => point.sub(p).abs();
  if (s instanceof Line2) return to(s.at(Math.min(Math.max(s.position(p), 0), s.length)));
  if (s instanceof Arc2) {
    if (!p.equals(s.c)) {
      const along = s.position(p);
      if (along >= 0 && along <= s.length) return Math.abs(to(s.c) - s.r);
    }
    return Math.min(to(s.start), to(s.end));
  }
  return to(minBy(s.sample(64), to));
}
