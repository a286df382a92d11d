import { _orElse } from '../kernel/fallback.ts';
import { _allSegs, build, sketchLoops } from '../planar/bridge.ts';
import type { Complex } from '../planar/complex.ts';
import { extent } from '../planar/crossings.ts';
import { overlay } from '../planar/overlay.ts';
import type { Region } from '../planar/pieces.ts';
import { isExact } from '../planar/segments.ts';
import type { Sketch } from '../bodies/sketch.ts';

/**
 * Sketches of one plane in one, or null where nothing is left or they have other curves than lines and arcs. `covers` makes the test for
 * what belongs to it. Booleans would take the square of the time for outlines that cross a hundred others.
 */
export function overlaid(
  sketches: readonly Sketch[],
  covers: (regions: readonly Region[]) => (p: Complex) => boolean,
  what: string,
): Sketch | null {
  const read = sketches.map(sketchLoops);
  const regions = read.map(([, region]) => region);
  const segs = regions.flatMap(_allSegs);
  if (!segs.every(isExact)) return null;
  const region = overlay(segs, covers(regions), extent(segs));
  // The kernel refuses outlines that touch themselves in a point, which Booleans get right.
  return region.length > 0 ? _orElse(null, () => build(region, read[0]![0], null, what)) : null;
}
