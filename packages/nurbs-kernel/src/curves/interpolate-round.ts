import { evaluateBasis } from './basis.ts';

/** A spline that goes round: its knots reach some rounds further, and its poles repeat. */
export interface RoundSpline {
  readonly knots: readonly number[];
  readonly poles: readonly (readonly number[])[];
}

/**
 * The spline that takes the given values at the given places, and after the last place, where `places` has one more
 * than there are values, starts again as smoothly as it runs elsewhere.
 */
export function interpolateRound(
  degree: number,
  places: readonly number[],
  values: readonly (readonly number[])[],
): RoundSpline {
  const count = values.length;
  const period = places[count]! - places[0]!;
  const placeOf = (i: number) => {
    const round = Math.floor(i / count);
    return places[i - round * count]! + round * period;
  };
  // Splines of even degree swing unless their knots lie between the places.
  const knotAt = (i: number) => (degree % 2 ? placeOf(i) : (placeOf(i) + placeOf(i + 1)) / 2);
  const margin = degree + 1;
  const knots = Array.from({ length: count + 2 * margin + degree + 1 }, (_, i) =>
    knotAt(i - margin),
  );
  const basis = new Float64Array(degree + 1);
  const matrix = places.slice(0, count).map((place) => {
    const row = new Float64Array(count);
    const first = evaluateBasis(degree, knots, place, 0, basis);
    for (const [i, share] of basis.entries()) row[(first + i) % count]! += share;
    return row;
  });
  const solved = solve(
    matrix,
    values.map((value) => [...value]),
  );
  const poles = Array.from({ length: knots.length - degree - 1 }, (_, i) => solved[i % count]!);
  return { knots, poles };
}

/** Gauss' elimination. It uses up what it is given. */
export function solve(matrix: readonly Float64Array[], values: readonly number[][]): number[][] {
  const rows = matrix.map((factors, i) => ({ factors, value: values[i]! }));
  const count = rows.length;
  for (let column = 0; column < count; column += 1) {
    let best = column;
    for (let i = column + 1; i < count; i += 1) {
      if (Math.abs(rows[i]!.factors[column]!) > Math.abs(rows[best]!.factors[column]!)) best = i;
    }
    [rows[column], rows[best]] = [rows[best]!, rows[column]!];
    const { factors: pivot, value } = rows[column]!;
    for (let i = column + 1; i < count; i += 1) {
      const other = rows[i]!;
      const factor = other.factors[column]! / pivot[column]!;
      if (factor === 0) continue;
      for (let k = column; k < count; k += 1) other.factors[k]! -= factor * pivot[k]!;
      for (let k = 0; k < value.length; k += 1) other.value[k]! -= factor * value[k]!;
    }
  }
  for (let i = count - 1; i >= 0; i -= 1) {
    const { factors, value } = rows[i]!;
    for (let k = 0; k < value.length; k += 1) {
      let rest = value[k]!;
      for (let column = i + 1; column < count; column += 1) {
        rest -= factors[column]! * rows[column]!.value[k]!;
      }
      value[k] = rest / factors[i]!;
    }
  }
  return rows.map(({ value }) => value);
}
