import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import type { Sketch } from '../bodies/sketch.ts';
import { _allSegs, build, sketchLoops } from './bridge.ts';
import { type Complex, fmt } from './complex.ts';
import { extent } from './crossings.ts';
import { _offsetValid } from './offset-valid.ts';
import { insideAny, overlay } from './overlay.ts';
import { type CornerStyle, type Region, cornerPiece, sweepPiece } from './pieces.ts';
import { type Seg, isExact } from './segments.ts';
import { insideOf } from './winding.ts';

/**
 * A sketch's region grown by a distance, or shrunk by a negative one; null where an edge of it is neither a
 * line nor an arc. Lines stay lines and arcs arcs. `otherwise` offsets the sketch in another way, for outlines
 * that fail here.
 */
export function offsetRegion(
  sk: Sketch,
  distance: number,
  corners: CornerStyle,
  otherwise: () => Sketch,
): Sketch | null {
  const [fr, region] = sketchLoops(sk);
  if (!_allSegs(region).every(isExact)) return null;
  const moved = movedRegion(region, distance, corners);
  // The kernel refuses outlines that touch themselves in a point.
  const exact = _offsetValid(moved, region, distance, corners)
    ? _orElse(null, () => build(moved, fr, sk, 'offset'))
    : null;
  if (exact) return exact;
  const other = corners === 'chamfer' ? null : otherwise();
  if (other && _offsetValid(sketchLoops(other)[1], region, distance, corners)) return other;
  const by = fmt(Math.abs(distance));
  throw new ModelingError(
    moved.length === 0
      ? `offset: shrinking by ${by} removes the whole region; use a smaller distance`
      : `offset: the outline can't be moved by ${by}; use another distance`,
  );
}

/** What the outlines sweep as they move is added to the region, or taken away from it. */
export function movedRegion(region: Region, distance: number, corners: CornerStyle): Region {
  const e = -distance; // the region lies on the left
  const swept: Region[] = [];
  const rims: Seg[] = [];
  for (const loop of region.flatMap(([outer, holes]) => [outer, ...holes])) {
    for (const [i, s] of loop.entries()) {
      const moved = s.offset(e);
      if (moved) rims.push(moved);
      const gap = loop.length > 1 ? cornerPiece(loop.at(i - 1)!, s, e, corners) : [];
      swept.push(sweepPiece(s, e), gap);
      // The sides that lead to the corner lie within what was swept.
      rims.push(..._allSegs(gap).filter(({ start, end }) => !isAt(start, s) && !isAt(end, s)));
    }
  }
  const [isInside, isSwept] = [insideOf(region), insideAny(swept)];
  const size = extent(_allSegs(region)) + Math.abs(distance);
  const contains = (p: Complex) =>
    distance > 0 ? isSwept(p) || isInside(p) : !isSwept(p) && isInside(p);
  return overlay(rims, contains, size);
}

const isAt = (point: Complex, { start }: Seg) => point.equals(start);
