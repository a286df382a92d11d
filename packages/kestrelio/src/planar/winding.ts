import { type Complex, cross } from './complex.ts';
import { type Box2, boxOf } from './crossings.ts';
import type { Loop, Region } from './pieces.ts';
import { Arc2 } from './segments.ts';

/**
 * Tells for any point whether it lies in a region: how often the outlines run around it. Each arc counts as
 * its chord, and the points between the two are put right.
 */
export function insideOf(region: Region): (p: Complex) => boolean {
  const loops = region.flatMap(([outer, holes]) => [outer, ...holes]);
  const [left, bottom, right, top] = boxAround(loops.flat().map(boxOf));
  return (p) => {
    if (p.re < left || p.re > right || p.im < bottom || p.im > top) return false;
    let winding = 0;
    for (const loop of loops) winding += windingOf(loop, p);
    return winding > 0;
  };
}

export function boxAround(boxes: readonly Box2[]): Box2 {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const box of boxes) {
    minX = Math.min(minX, box[0]);
    minY = Math.min(minY, box[1]);
    maxX = Math.max(maxX, box[2]);
    maxY = Math.max(maxY, box[3]);
  }
  return [minX, minY, maxX, maxY];
}

function windingOf(loop: Loop, p: Complex): number {
  let winding = 0;
  let last = loop.at(-1)!.end;
  for (const s of loop) {
    if (s instanceof Arc2 && s.closed) {
      if (p.sub(s.c).abs() < s.r) winding += s.sign;
      continue;
    }
    // Segments meet within a rounding error: a point as high as that would count one side and not the other.
    const points = [last, ...(s.kind === 'curve' ? s.sample(32).slice(1) : [s.end])];
    last = points.at(-1)!;
    for (let i = 1; i < points.length; i += 1) winding += passing(points[i - 1]!, points[i]!, p);
    if (s instanceof Arc2) winding += bulge(s, points[0]!, points[1]!, p);
  }
  return winding;
}

/** Whether a line passes to the right of the point, upwards (1) or downwards (−1). */
function passing(a: Complex, b: Complex, p: Complex): number {
  if (a.im <= p.im === b.im <= p.im) return 0;
  const side = cross(b.sub(a), p.sub(a));
  if (b.im > a.im) return side > 0 ? 1 : 0;
  return side < 0 ? -1 : 0;
}

/** What an arc adds to its chord for a point between the two. */
function bulge(arc: Arc2, a: Complex, b: Complex, p: Complex): number {
  if (p.sub(arc.c).abs() >= arc.r) return 0;
  const side = cross(b.sub(a), p.sub(a));
  // A point on the chord is on the side where `passing` has put it.
  const isRight = side < 0 || (side === 0 && (b.im === a.im ? b.re < a.re : b.im > a.im));
  return isRight === arc.sign > 0 ? arc.sign : 0;
}
