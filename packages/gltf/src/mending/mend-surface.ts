import { fillHoles, type FilledSurface, type FillRim } from './fill-holes.ts';
import { joinOpenCorners, splitOpenEdges } from './join-corners.ts';
import { withoutLoneTriangles, withoutLooseTriangles } from './loose-triangles.ts';
import { openCornersOf } from './open-edges.ts';
import { withoutRepeats } from './repeated-faces.ts';
import { sizeOf, type Surface } from './surface.ts';
import { turnFacesAlike } from './turned-faces.ts';

// Programs calculate where faces meet for each of them, and round it: 0.0001 mm, 0.001 mm, 0.01 mm or 0.03 mm on a part of 100 mm.
const GAPS = [1e-6, 1e-5, 1e-4, 3e-4];

/**
 * The closed surface that triangles of a file were meant to be, where some are missing, doubled, loose or wound the wrong
 * way round, or don't quite meet. Undefined where no hole can be closed.
 */
export function mendSurface(surface: Surface, fillLongRim?: FillRim): FilledSurface | undefined {
  const size = sizeOf(surface);
  const once = withoutRepeats(joinOpenCorners(surface, 0)); // backs hide where faces don't meet
  const whole = tidy(once);
  let best = whole;
  let least = openCornersOf(whole).length;
  const take = (next: Surface) => {
    const open = openCornersOf(next).length;
    if (open < least) [best, least] = [next, open];
  };
  for (const gap of GAPS) {
    if (least === 0) break;
    const joined = joinOpenCorners(once, gap * size);
    const faces = joined === once ? whole : tidy(withoutRepeats(joined));
    take(faces);
    if (least === 0) break;
    const divided = splitOpenEdges(faces, gap * size);
    if (divided !== faces) take(tidy(withoutRepeats(divided)));
  }
  if (least === 0) return { ...best, fillings: [] };
  return fillHoles(withoutLoneTriangles(best), fillLongRim);
}

function tidy(surface: Surface): Surface {
  const faces = withoutLooseTriangles(surface);
  return turnFacesAlike(faces, { mayHaveGaps: true }) ?? faces;
}
