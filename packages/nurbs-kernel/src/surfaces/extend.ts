/*
 * Lengthens a spline surface by treating it as a family of curves in the chosen direction. Each
 * curve is continued at its end, then turned round and continued again, so that one routine serves
 * both ends. The work is done on weighted poles, where a rational curve is a plain polynomial, and
 * the poles are put back row after row afterwards. The knots must be clamped, as the new range is
 * read from the first and last of them.
 */
import { findSpan } from '../curves/basis.ts';
import { fromWeighted, polesOver, toWeighted, type Weighted } from '../curves/refine.ts';
import { noResult } from '../runtime/failures.ts';
import type { BsplineSurface, Range } from './data.ts';

/**
 * The surface with its range in u, or in v, made longer at both ends. All its curves in that direction go on with as
 * many of their derivatives as `order` tells: 1 is straight ahead, and the degree their own polynomial.
 */
export function extendedSurface(
  surface: BsplineSurface,
  alongU: boolean,
  [before, after]: Range,
  order: number,
): BsplineSurface {
  const { degreeU, degreeV, knotsU, knotsV } = surface;
  const net = toWeighted(surface.poles, surface.weights);
  const countV = knotsV.length - degreeV - 1;
  const countU = net.length / countV;
  const [degree, knots] = alongU ? [degreeU, knotsU] : [degreeV, knotsV];
  const rows = alongU
    ? Array.from({ length: countV }, (_, v) => net.filter((__, at) => at % countV === v))
    : Array.from({ length: countU }, (_, u) => net.slice(u * countV, (u + 1) * countV));
  const longer = rows.map((row) => {
    const atEnd = continued(degree, knots, row, after, order);
    const turned = continued(
      degree,
      mirrored(atEnd.knots),
      atEnd.poles.toReversed(),
      before,
      order,
    );
    return { knots: mirrored(turned.knots), poles: turned.poles.toReversed() };
  });
  // The same knots and lengths go into each curve, so the first one's knots and pole count hold
  // for the rest.
  const newKnots = longer[0]!.knots;
  const count = longer[0]!.poles.length;
  const poles = alongU
    ? Array.from({ length: count }, (_, u) => longer.map((row) => row.poles[u]!)).flat()
    : longer.flatMap((row) => row.poles);
  // Weights are continued like coordinates and can fall to 0 or below on a long extension, where
  // the division by them breaks down.
  if (!poles.every(([x, y, z, w]) => w > 0 && Number.isFinite(x + y + z))) {
    throw noResult('the surface does not go on that far');
  }
  const range: Range = [newKnots[0]!, newKnots.at(-1)!];
  return {
    ...surface,
    ...fromWeighted(poles),
    ...(alongU ? { knotsU: newKnots, u: range } : { knotsV: newKnots, v: range }),
  };
}

/**
 * Reversing the poles needs the knots negated as well to keep them rising: 0, 0, 1, 3, 3 becomes
 * −3, −3, −1, 0, 0. Doing it twice restores them.
 */
const mirrored = (knots: readonly number[]) => knots.toReversed().map((knot) => -knot);

interface Row {
  readonly knots: readonly number[];
  readonly poles: readonly Weighted[];
}

/** A clamped spline with another piece at its end. */
function continued(
  degree: number,
  knots: readonly number[],
  poles: readonly Weighted[],
  by: number,
  order: number,
): Row {
  if (by === 0) return { knots, poles };
  const end = knots.at(-1)!;
  const start = knots[findSpan(degree, knots, end)]!;
  const ends = (knot: number, count = degree + 1) => Array.from({ length: count }, () => knot);
  const last = polesOver(degree, knots, poles, [...ends(start), ...ends(end)]);
  // Differences at the end, scaled from the last piece's length to the new one's.
  const differences: Weighted[] = [];
  let column = last;
  for (let k = 0; k <= Math.min(order, degree); k += 1) {
    const scale = (by / (end - start)) ** k;
    differences.push(column.at(-1)!.map((part) => part * scale) as unknown as Weighted);
    column = column
      .slice(1)
      .map((pole, i) => pole.map((part, axis) => part - column[i]![axis]!) as unknown as Weighted);
  }
  // With degree 2, order 1, last poles 0, 1, 3 and half the last piece's length, the differences
  // are 3 and 1, so the new poles are 3 + 1 = 4 and 3 + 2 = 5. The new piece's first pole is the
  // old end and isn't added again.
  const added = Array.from({ length: degree }, (_, i) => {
    const sum = [0, 0, 0, 0];
    let binomial = 1;
    for (const [k, difference] of differences.entries()) {
      for (const [axis, part] of difference.entries()) sum[axis]! += binomial * part;
      binomial *= (i + 1 - k) / (k + 1);
    }
    return sum as unknown as Weighted;
  });
  return {
    knots: [...knots.slice(0, -1), ...ends(end + by)],
    poles: [...poles, ...added],
  };
}
