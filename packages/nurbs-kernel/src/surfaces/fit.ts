import { fitCurve } from '../curves/fit.ts';
import { grevillePlaces, interpolate } from '../curves/interpolate.ts';
import { distance, type Vector } from '../vectors.ts';
import type { BsplineSurface, Range } from './data.ts';
import { pointOnSurface } from './evaluate.ts';
import { checkPlaces } from '../curves/fit.ts';

const MAX_REFINEMENTS = 4; // beyond what single curves across the surface ask for: the misses of both directions add up

/** Shares of the range where curves are laid across the surface to see how many spans it needs. */
const PROBES = [0, 0.31, 0.64, 1] as const;

/**
 * The spline surface through what `pointAt` tells, within the tolerance, with the same u and v. It may bend suddenly at
 * the breaks alone, of which the first and the last are its ends. Null for what isn't smooth between them.
 */
export function fitSurface(
  pointAt: (u: number, v: number) => Vector,
  breaksU: readonly number[],
  breaksV: readonly number[],
  tolerance: number,
  degrees: readonly [u?: number, v?: number] = [],
): BsplineSurface | null {
  const u: Range = [breaksU[0]!, breaksU.at(-1)!];
  const v: Range = [breaksV[0]!, breaksV.at(-1)!];
  for (let refinement = 0; refinement <= MAX_REFINEMENTS; refinement += 1) {
    const finer = tolerance / 4 ** refinement;
    const alongU = densest(v, (at) =>
      fitCurve((t) => pointAt(t, at), breaksU, finer, 1, degrees[0]),
    );
    const alongV = densest(u, (at) =>
      fitCurve((t) => pointAt(at, t), breaksV, finer, 1, degrees[1]),
    );
    if (!alongU || !alongV) return null;
    const surface = surfaceThrough(pointAt, alongU, alongV, u, v);
    const isClose = checkPlaces(alongU.knots).every((atU) =>
      checkPlaces(alongV.knots).every(
        (atV) => distance(pointOnSurface(surface, atU, atV), pointAt(atU, atV)) <= tolerance,
      ),
    );
    if (isClose) return surface;
  }
  return null;
}

interface Knots {
  readonly degree: number;
  readonly knots: readonly number[];
}

/** Spans are halved alike everywhere, so that the curve with the most of them has those of all others. */
function densest([from, to]: Range, fitAt: (at: number) => Knots | null): Knots | null {
  const curves = PROBES.map((share) => fitAt(from + share * (to - from)));
  if (curves.includes(null)) return null;
  return curves.reduce((most, curve) => (curve!.knots.length > most!.knots.length ? curve : most));
}

function surfaceThrough(
  pointAt: (u: number, v: number) => Vector,
  alongU: Knots,
  alongV: Knots,
  u: Range,
  v: Range,
): BsplineSurface {
  const placesU = grevillePlaces(alongU.degree, alongU.knots);
  const placesV = grevillePlaces(alongV.degree, alongV.knots);
  const points = placesU.map((atU) => placesV.flatMap((atV) => pointAt(atU, atV)));
  const rows = interpolate(alongU.degree, alongU.knots, placesU, points);
  const poles = rows.flatMap((row) => {
    const inRow = placesV.map((_, at) => row.slice(3 * at, 3 * at + 3));
    return interpolate(alongV.degree, alongV.knots, placesV, inRow) as unknown as Vector[];
  });
  return {
    kind: 'bspline',
    degreeU: alongU.degree,
    degreeV: alongV.degree,
    knotsU: alongU.knots,
    knotsV: alongV.knots,
    poles,
    weights: null,
    periodicU: false,
    periodicV: false,
    u,
    v,
  };
}
