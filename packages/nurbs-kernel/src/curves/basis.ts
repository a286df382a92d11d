/**
 * The B-spline functions that aren't zero at a parameter, and their derivatives, by the triangular scheme of Cox and de
 * Boor. Answers the number of the first of them, hence of the first pole that counts, and writes the derivative of
 * order `k` of the one `i` further to `into[k * (degree + 1) + i]`. Callers keep that array: this is the innermost loop
 * of everything that is measured.
 */
export function evaluateBasis(
  degree: number,
  knots: readonly number[],
  t: number,
  order: number,
  into: Float64Array,
): number {
  const span = findSpan(degree, knots, t);
  if (order < 2) evaluateFirst(degree, knots, t, order, span, into);
  else evaluateHigher(degree, knots, t, order, span, into);
  return span - degree;
}

/** Nearly all calls want no more than first derivatives, which need only the functions of one degree less. */
function evaluateFirst(
  degree: number,
  knots: readonly number[],
  t: number,
  order: number,
  span: number,
  into: Float64Array,
): void {
  into[0] = 1;
  for (let j = 1; j <= degree; j += 1) {
    const isLast = j === degree && order > 0;
    let saved = 0;
    let slope = 0;
    for (let r = 0; r < j; r += 1) {
      const right = knots[span + r + 1]!;
      const left = knots[span + 1 - j + r]!;
      const lower = into[r]!;
      const share = lower / (right - left);
      into[r] = saved + (right - t) * share;
      saved = (t - left) * share;
      if (isLast) {
        const change = (1 / (right - left)) * lower;
        into[degree + 1 + r] = (slope - change) * degree;
        slope = change;
      }
    }
    into[j] = saved;
    if (isLast) into[degree + 1 + j] = slope * degree;
  }
  if (degree === 0 && order > 0) into[1] = 0;
}

function evaluateHigher(
  degree: number,
  knots: readonly number[],
  t: number,
  order: number,
  span: number,
  into: Float64Array,
): void {
  const size = degree + 1;
  const triangle = triangleOf(size);
  triangle[0] = 1;
  for (let j = 1; j <= degree; j += 1) {
    let saved = 0;
    for (let r = 0; r < j; r += 1) {
      const right = knots[span + r + 1]!;
      const left = knots[span + 1 - j + r]!;
      triangle[j * size + r] = right - left;
      const share = triangle[r * size + j - 1]! / (right - left);
      triangle[r * size + j] = saved + (right - t) * share;
      saved = (t - left) * share;
    }
    triangle[j * size + j] = saved;
  }
  for (let i = 0; i <= degree; i += 1) into[i] = triangle[i * size + degree]!;
  differentiate(degree, order, triangle, into);
}

/** The span that holds the parameter. What lies outside the functions' common range belongs to the nearest one. */
export function findSpan(degree: number, knots: readonly number[], t: number): number {
  let low = degree;
  let high = knots.length - degree - 1;
  if (t >= knots[high]!) {
    while (knots[high - 1] === knots[high]) high -= 1;
    return high - 1;
  }
  if (t < knots[low]!) {
    while (knots[low + 1] === knots[low]) low += 1;
    return low;
  }
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (t < knots[middle]!) high = middle;
    else low = middle;
  }
  return low;
}

function differentiate(
  degree: number,
  order: number,
  triangle: Float64Array,
  into: Float64Array,
): void {
  const size = degree + 1;
  const rows = coefficients;
  for (let r = 0; r <= degree; r += 1) {
    let current = 0;
    rows[0] = 1;
    for (let k = 1; k <= order; k += 1) {
      const other = MAX_ORDER_SIZE - current;
      let sum = 0;
      if (k <= degree) {
        const lower = r - k;
        const row = degree - k;
        if (r >= k) {
          rows[other] = rows[current]! / triangle[(row + 1) * size + lower]!;
          sum = rows[other]! * triangle[lower * size + row]!;
        }
        const from = lower >= -1 ? 1 : -lower;
        const to = r - 1 <= row ? k - 1 : degree - r;
        for (let j = from; j <= to; j += 1) {
          rows[other + j] =
            (rows[current + j]! - rows[current + j - 1]!) / triangle[(row + 1) * size + lower + j]!;
          sum += rows[other + j]! * triangle[(lower + j) * size + row]!;
        }
        if (r <= row) {
          rows[other + k] = -rows[current + k - 1]! / triangle[(row + 1) * size + r]!;
          sum += rows[other + k]! * triangle[r * size + row]!;
        }
      }
      into[k * size + r] = sum;
      current = other;
    }
  }
  let factor = 1;
  for (let k = 1; k <= order; k += 1) {
    factor *= degree - k + 1;
    for (let i = 0; i <= degree; i += 1) into[k * size + i]! *= factor;
  }
}

const MAX_ORDER_SIZE = 32;
const coefficients = new Float64Array(2 * MAX_ORDER_SIZE);
const triangles: Float64Array[] = [];
const triangleOf = (size: number) => (triangles[size] ??= new Float64Array(size * size));
