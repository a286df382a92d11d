/*
 * The functions that B-splines are made of. For a degree p and a knot span k, those that aren't zero belong to the
 * control points k - p to k, and every row below lists them in that order.
 */

type Row = readonly number[];

/**
 * Algorithm A2.3 of The NURBS Book: row k has the k-th derivatives at `u`, for k from 0 to `order`, which is at most
 * the degree.
 */
export function _basisDers(
  knots: Row,
  degree: number,
  span: number,
  u: number,
  order: number,
): number[][] {
  // Values above the diagonal, knot differences below it.
  const table = Array.from({ length: degree + 1 }, () => Array<number>(degree + 1).fill(0));
  table[0]![0] = 1;
  for (let j = 1; j <= degree; j += 1) {
    let saved = 0;
    for (let r = 0; r < j; r += 1) {
      const [left, right] = [knots[span + 1 - j + r]!, knots[span + 1 + r]!];
      table[j]![r] = right - left;
      const share = table[r]![j - 1]! / (right - left);
      table[r]![j] = saved + (right - u) * share;
      saved = (u - left) * share;
    }
    table[j]![j] = saved;
  }
  const derivatives = Array.from({ length: order + 1 }, () => Array<number>(degree + 1).fill(0));
  for (let r = 0; r <= degree; r += 1) {
    derivatives[0]![r] = table[r]![degree]!;
    let before = [1];
    for (let k = 1; k <= order; k += 1) {
      const low = r - k;
      const row = degree - k;
      const factors: number[] = [];
      let sum = 0;
      for (let j = 0; j <= k; j += 1) {
        if (low + j < 0 || low + j > row) {
          factors.push(0);
          continue;
        }
        const change = (before[j] ?? 0) - (before[j - 1] ?? 0);
        factors.push(change / table[row + 1]![low + j]!);
        sum += factors[j]! * table[low + j]![row]!;
      }
      derivatives[k]![r] = sum;
      before = factors;
    }
  }
  let factor = 1;
  for (let k = 1; k <= order; k += 1) {
    factor *= degree - k + 1;
    derivatives[k] = derivatives[k]!.map((value) => value * factor);
  }
  return derivatives;
}

/** Solves sub[i] x[i - 1] + diag[i] x[i] + sup[i] x[i + 1] = rhs[i], where each right side is a row of numbers. */
export function _thomas(sub: Row, diag: Row, sup: Row, rhs: readonly Row[]): number[][] {
  const above: number[] = [];
  const solved: number[][] = [];
  for (const [i, row] of rhs.entries()) {
    const pivot = i === 0 ? diag[i]! : diag[i]! - sub[i]! * above[i - 1]!;
    above.push(i < rhs.length - 1 ? sup[i]! / pivot : 0);
    solved.push(
      row.map((value, q) => (i === 0 ? value : value - sub[i]! * solved[i - 1]![q]!) / pivot),
    );
  }
  for (let i = rhs.length - 2; i >= 0; i -= 1) {
    solved[i] = solved[i]!.map((value, q) => value - above[i]! * solved[i + 1]![q]!);
  }
  return solved;
}

/** For each parameter its span, the values there and their first derivatives. */
export interface SpanTables {
  readonly spans: readonly number[];
  readonly values: readonly Row[];
  readonly derivatives: readonly Row[];
}

export function _spans(knots: Row, degree: number, parameters: Row): SpanTables {
  const count = knots.length - degree - 1;
  const spans: number[] = [];
  const values: number[][] = [];
  const derivatives: number[][] = [];
  for (const u of parameters) {
    const span = Math.min(Math.max(firstAbove(knots, u) - 1, degree), count - 1);
    let row = [1];
    let lower = row;
    for (let j = 1; j <= degree; j += 1) {
      lower = row;
      const next: number[] = [];
      let saved = 0;
      for (let r = 0; r < j; r += 1) {
        const right = knots[span + r + 1]! - u;
        const left = u - knots[span + 1 - j + r]!;
        const share = lower[r]! / (right + left);
        next.push(saved + right * share);
        saved = left * share;
      }
      next.push(saved);
      row = next;
    }
    const slopes = row.map((_, r) => {
      const i = span - degree + r;
      const before = r >= 1 ? knots[i + degree]! - knots[i]! : 0;
      const after = r < degree ? knots[i + degree + 1]! - knots[i + 1]! : 0;
      return (
        (before > 0 ? (degree * lower[r - 1]!) / before : 0) -
        (after > 0 ? (degree * lower[r]!) / after : 0)
      );
    });
    spans.push(span);
    values.push(row);
    derivatives.push(slopes);
  }
  return { spans, values, derivatives };
}

function firstAbove(knots: Row, u: number): number {
  let low = 0;
  let high = knots.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (knots[middle]! > u) high = middle;
    else low = middle + 1;
  }
  return low;
}
