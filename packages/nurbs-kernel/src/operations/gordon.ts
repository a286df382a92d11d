import { makeCompatible } from '../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import { interpolate } from '../curves/interpolate.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { add, distance, subtract, type Vector } from '../vectors.ts';
import { knotsFor } from './skin-surfaces.ts';

const DEGREE = 3;

/**
 * The surface through two families of curves, by Gordon: the skin through the sections and the one through the rails,
 * less the surface through the points where they cross, which both contain. `sectionsAt` tells where the sections lie
 * along every rail, `railsAt` where the rails lie along every section, from 0 to 1.
 */
export function gordonSurface(
  sections: readonly Curve[],
  sectionsAt: readonly number[],
  rails: readonly Curve[],
  railsAt: readonly number[],
): BsplineSurface {
  for (const [places, curves] of [
    [sectionsAt, sections],
    [railsAt, rails],
  ] as const) {
    const rises = places.every((place, i) => i === 0 || place > places[i - 1]!);
    if (places.length !== curves.length || curves.length < 2 || !rises) {
      throw invalidInput('a network needs two curves or more each way, in order');
    }
  }
  const alongU = makeCompatible(sections);
  const alongV = makeCompatible(rails);
  if ([...alongU, ...alongV].some(({ weights }) => weights)) {
    throw invalidInput('the curves of a network must not be rational');
  }
  const crossings = alongU.map((section) => railsAt.map((u) => pointOn(section, u)));
  requireCrossings(crossings, alongV, sectionsAt);

  const skinOfSections = across(
    sectionsAt,
    alongU.map(({ poles }) => poles),
  );
  const skinOfRails = across(
    railsAt,
    alongV.map(({ poles }) => poles),
  );
  const throughCrossings = across(sectionsAt, crossings);
  const grid = throughCrossings.poles.map((row) =>
    across(
      railsAt,
      row.map((point) => [point]),
    ),
  );

  // All three as curves along u, one for each pole along v, then the other way round.
  const [u1, u2, u3] = inCommon([
    skinOfSections.poles.map((poles) => splineOf(alongU[0]!.degree, alongU[0]!.knots, poles)),
    transposed(skinOfRails.poles).map((poles) =>
      splineOf(skinOfRails.degree, skinOfRails.knots, poles),
    ),
    grid.map(({ degree, knots, poles }) =>
      splineOf(
        degree,
        knots,
        poles.map(([pole]) => pole!),
      ),
    ),
  ]);
  const [v1, v2, v3] = inCommon([
    transposed(u1!.map(({ poles }) => poles)).map((poles) =>
      splineOf(skinOfSections.degree, skinOfSections.knots, poles),
    ),
    transposed(u2!.map(({ poles }) => poles)).map((poles) =>
      splineOf(alongV[0]!.degree, alongV[0]!.knots, poles),
    ),
    transposed(u3!.map(({ poles }) => poles)).map((poles) =>
      splineOf(throughCrossings.degree, throughCrossings.knots, poles),
    ),
  ]);
  return {
    kind: 'bspline',
    degreeU: u1![0]!.degree,
    degreeV: v1![0]!.degree,
    knotsU: u1![0]!.knots,
    knotsV: v1![0]!.knots,
    poles: v1!.flatMap(({ poles }, i) =>
      poles.map((pole, j) => subtract(add(pole, v2![i]!.poles[j]!), v3![i]!.poles[j]!)),
    ),
    weights: null,
    periodicU: false,
    periodicV: false,
    u: [0, 1],
    v: [0, 1],
  };
}

function requireCrossings(
  crossings: readonly (readonly Vector[])[],
  rails: readonly BsplineCurve[],
  sectionsAt: readonly number[],
): void {
  const points = crossings.flat();
  const size = Math.max(1, ...points.map((point) => distance(point, points[0]!)));
  for (const [section, row] of crossings.entries()) {
    for (const [rail, point] of row.entries()) {
      const gap = distance(point, pointOn(rails[rail]!, sectionsAt[section]!));
      if (gap > 1e-4 * size) {
        throw invalidInput(`section ${section + 1} misses rail ${rail + 1} by ${gap}`);
      }
    }
  }
}

interface Rows {
  readonly degree: number;
  readonly knots: readonly number[];
  /** For each pole across, the poles along. */
  readonly poles: readonly (readonly Vector[])[];
}

/** Splines through the poles of several rows. */
function across(places: readonly number[], rows: readonly (readonly Vector[])[]): Rows {
  const degree = Math.min(DEGREE, places.length - 1);
  const knots = knotsFor(degree, places);
  const values = rows.map((row) => row.flat());
  const poles = interpolate(degree, knots, places, values).map((row) =>
    rows[0]!.map((_, i): Vector => [row[3 * i]!, row[3 * i + 1]!, row[3 * i + 2]!]),
  );
  return { degree, knots, poles };
}

const splineOf = (
  degree: number,
  knots: readonly number[],
  poles: readonly Vector[],
): BsplineCurve => ({
  kind: 'bspline',
  degree,
  knots,
  poles,
  weights: null,
  periodic: false,
  from: 0,
  to: 1,
});

/** Groups of splines, each over one row of knots, over one row for all. */
function inCommon(groups: readonly (readonly BsplineCurve[])[]): BsplineCurve[][] {
  const all = makeCompatible(groups.flat());
  let first = 0;
  return groups.map(({ length }) => all.slice(first, (first += length)));
}

const transposed = (rows: readonly (readonly Vector[])[]): Vector[][] =>
  rows[0]!.map((_, i) => rows.map((row) => row[i]!));
