import { evaluateBasis } from './basis.ts';

/**
 * The poles of the spline that takes the given values at the given places, one place for each pole, with each inside
 * the reach of its own. `values` are rows of any width. Where `isSpeed` says so, a value is the derivative there.
 */
export function interpolate(
  degree: number,
  knots: readonly number[],
  places: readonly number[],
  values: readonly (readonly number[])[],
  isSpeed: readonly boolean[] = [],
): number[][] {
  const size = degree + 1;
  const basis = new Float64Array(2 * size);
  const rows = places.map((place, i) => {
    const order = isSpeed[i] ? 1 : 0;
    const first = evaluateBasis(degree, knots, place, order, basis);
    const factors = [...basis.subarray(order * size, (order + 1) * size)];
    return { first, factors, value: [...values[i]!] };
  });
  // The matrix has no minor below 0, so elimination needs no exchange of rows, and stays within the band.
  for (const [i, row] of rows.entries()) {
    const pivot = row.factors[i - row.first]!;
    for (let below = i + 1; below < rows.length && rows[below]!.first <= i; below += 1) {
      const other = rows[below]!;
      const factor = (other.factors[i - other.first] ?? 0) / pivot;
      if (factor === 0) continue;
      for (let column = i; column < row.first + row.factors.length; column += 1) {
        other.factors[column - other.first] =
          (other.factors[column - other.first] ?? 0) - factor * row.factors[column - row.first]!;
      }
      for (const [k, value] of row.value.entries()) other.value[k]! -= factor * value;
    }
  }
  const poles: number[][] = [];
  for (let i = rows.length - 1; i >= 0; i -= 1) {
    const { first, factors, value } = rows[i]!;
    poles[i] = value.map((sum, k) => {
      let rest = sum;
      for (let column = i + 1; column < first + factors.length; column += 1) {
        rest -= factors[column - first]! * (poles[column]?.[k] ?? 0);
      }
      return rest / factors[i - first]!;
    });
  }
  return poles;
}

/** Places that suit every pole: the means of the knots that shape it. */
export function grevillePlaces(degree: number, knots: readonly number[]): number[] {
  return Array.from({ length: knots.length - degree - 1 }, (_, i) => {
    const shaping = knots.slice(i + 1, i + 1 + degree);
    return shaping.reduce((sum, knot) => sum + knot, 0) / degree;
  });
}
