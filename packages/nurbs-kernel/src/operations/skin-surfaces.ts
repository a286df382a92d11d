import { makeCompatible } from '../curves/compatible.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { interpolate } from '../curves/interpolate.ts';
import { interpolateRound, type RoundSpline } from '../curves/interpolate-round.ts';
import { polesOver, toWeighted, type Weighted } from '../curves/refine.ts';
import { invalidInput } from '../runtime/failures.ts';
import { distance } from '../vectors.ts';
import type { Band } from './skin-body.ts';
import { evenFormOf, isWholeRound, ovalFormOf, smoothFormOf } from './smooth-form.ts';

/** Curves of all sections that one face runs through: splines of one degree over one row of knots from 0 to 1. */
export type Column = readonly BsplineCurve[];

/** How the poles of the sections move on where a skin begins or ends: for each column, for each pole. */
export type EndSpeeds = readonly (readonly Weighted[])[];

export function columnOf(curves: readonly Curve[]): Column {
  const isMixed = hasRoundBesideSpline(curves);
  const formOf = (curve: Curve) =>
    isMixed && isWholeRound(curve) ? evenFormOf(curve) : withUnitEnds(smoothFormOf(curve));
  return makeCompatible(curves.map(formOf));
}

const hasRoundBesideSpline = (curves: readonly Curve[]) =>
  curves.some(isWholeRound) && curves.some((curve) => curve.kind === 'bspline' && !curve.weights);

/**
 * The poles that tell how far apart sections lie: a column's own, but where drawn outlines stand beside circles, those
 * that circles and ovals in their place would have. So a skin keeps its form when one of its circles is drawn.
 */
export const measuringColumn = (column: Column, curves: readonly Curve[]): Column =>
  hasRoundBesideSpline(curves) ? curves.map(ovalFormOf) : column;

/**
 * The same curve, with another parameter, so that its weights at both ends are 1. Faces that share an end then have the
 * same edge there.
 */
function withUnitEnds(curve: BsplineCurve): BsplineCurve {
  const { degree, weights, from, to } = curve;
  if (!weights) return curve;
  const [first, last] = [weights[0]!, weights.at(-1)!];
  if (Math.abs(first - 1) < 1e-15 && Math.abs(last - 1) < 1e-15) return curve;
  // The parameter goes through (a + b · t) / (…), which keeps the ends and the points between them.
  const [low, high] = [first ** (1 / degree), last ** (1 / degree)];
  const shares = curve.knots.map((knot) => (knot - from) / (to - from));
  const factors = shares.map((share) => low + (high - low) * share);
  return {
    ...curve,
    knots: shares.map((share, i) => (high * share) / factors[i]!),
    weights: weights.map((weight, pole) =>
      factors.slice(pole + 1, pole + 1 + degree).reduce((rest, factor) => rest / factor, weight),
    ),
    from: 0,
    to: 1,
  };
}

/** The parameter at each section, and at the end of a closed skin: as far apart as the sections lie on the mean. */
export function placesOf(columns: readonly Column[], closed: boolean): number[] {
  const count = columns[0]!.length;
  const steps = Array.from({ length: closed ? count : count - 1 }, () => 0);
  for (const column of columns) {
    const gaps = column[0]!.poles.map((_, pole) =>
      steps.map((_, i) => distance(column[i]!.poles[pole]!, column[(i + 1) % count]!.poles[pole]!)),
    );
    for (const row of gaps) {
      const length = row.reduce((sum, gap) => sum + gap, 0);
      if (length > 0) for (const [i, gap] of row.entries()) steps[i]! += gap / length;
    }
  }
  const total = steps.reduce((sum, step) => sum + step, 0);
  const same = steps.findIndex((step) => !(step > 1e-9 * total));
  if (same >= 0) {
    throw invalidInput(`sections ${same + 1} and ${((same + 1) % count) + 1} lie in one place`);
  }
  let place = 0;
  return [0, ...steps.map((step) => (place += step / total))];
}

/** Lays splines through the poles of all sections. Straight ones make a band for each step. */
export function bandsThrough(
  columns: readonly Column[],
  places: readonly number[],
  wantedDegree: number,
  closed: boolean,
  startSpeeds?: EndSpeeds,
  endSpeeds?: EndSpeeds,
): Band[] {
  const rows = columns[0]!.map((_, section) =>
    columns.flatMap((column) => {
      const { poles, weights } = column[section]!;
      return toWeighted(poles, weights).flat();
    }),
  );
  const flat = (speeds: EndSpeeds | undefined) => (speeds ? [speeds.flat(2)] : []);
  const [start, end] = [flat(startSpeeds), flat(endSpeeds)];
  if (closed && wantedDegree > 1) return [roundBand(columns, places, rows, wantedDegree)];

  const values = closed
    ? [...rows, rows[0]!]
    : [rows[0]!, ...start, ...rows.slice(1, -1), ...end, rows.at(-1)!];
  const degree = Math.min(wantedDegree, values.length - 1);
  if (degree <= 1) {
    return places.slice(1).map((end, step): Band => ({
      degree: 1,
      knots: [places[step]!, places[step]!, end, end],
      columns: columnsOf(columns, (at) =>
        values.slice(step, step + 2).map((row) => fourAt(row, at)),
      ),
    }));
  }
  const conditions = [...start.map(() => places[0]!), ...places, ...end.map(() => places.at(-1)!)];
  const isSpeed = values.map(
    (_, i) => (i === 1 && start.length > 0) || (i === values.length - 2 && end.length > 0),
  );
  const knots = knotsFor(degree, conditions);
  const poles = interpolate(degree, knots, conditions, values, isSpeed);
  const across = (at: number) => poles.map((row) => fourAt(row, at));
  return [{ degree, knots, columns: columnsOf(columns, across) }];
}

function roundBand(
  columns: readonly Column[],
  places: readonly number[],
  rows: readonly (readonly number[])[],
  degree: number,
): Band {
  const round: RoundSpline = interpolateRound(degree, places, rows);
  const [from, to] = [places[0]!, places.at(-1)!];
  const inner = round.knots.filter((knot) => knot > from + 1e-12 && knot < to - 1e-12);
  const ends = (knot: number) => Array.from({ length: degree + 1 }, () => knot);
  const knots = [...ends(from), ...inner, ...ends(to)];
  const clamped = (at: number) => {
    const poles = round.poles.map((row) => fourAt(row, at));
    const row = polesOver(degree, round.knots, poles, knots);
    return [...row.slice(0, -1), row[0]!]; // it ends exactly where it begins
  };
  return { degree, knots, columns: columnsOf(columns, clamped) };
}

/** Each inner knot is the mean of the places that shape it, so that every pole has its place. */
export function knotsFor(degree: number, places: readonly number[]): number[] {
  const ends = (knot: number) => Array.from({ length: degree + 1 }, () => knot);
  const inner = Array.from({ length: places.length - degree - 1 }, (_, i) => {
    const shaping = places.slice(i + 1, i + 1 + degree);
    return shaping.reduce((sum, place) => sum + place, 0) / degree;
  });
  return [...ends(places[0]!), ...inner, ...ends(places.at(-1)!)];
}

function columnsOf(
  columns: readonly Column[],
  rowAt: (at: number) => readonly Weighted[],
): Band['columns'] {
  let at = 0;
  return columns.map(([first]) =>
    first!.poles.map(() => {
      const row = rowAt(at);
      at += 4;
      return row;
    }),
  );
}

const fourAt = (row: readonly number[], at: number): Weighted => [
  row[at]!,
  row[at + 1]!,
  row[at + 2]!,
  row[at + 3]!,
];
