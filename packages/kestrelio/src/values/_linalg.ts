type Triple = [number, number, number];

const PAIRS = [
  [0, 1],
  [0, 2],
  [1, 2],
] as const;

const MAX_SWEEPS = 64;

/**
 * The eigenvalues of a symmetric 3 × 3 matrix, given row by row, in ascending order, each with its unit
 * eigenvector. By Jacobi's rotations, to full precision.
 */
export function eigh3(matrix: readonly number[]): {
  values: Triple;
  vectors: [Triple, Triple, Triple];
} {
  const a = [0, 3, 6].map((row) => matrix.slice(row, row + 3));
  const v = identity();
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep += 1) {
    const off = PAIRS.reduce((sum, [p, q]) => sum + Math.abs(a[p]![q]!), 0);
    const diagonal = [0, 1, 2].reduce((sum, at) => sum + Math.abs(a[at]![at]!), 0);
    if (off <= 1e-300 || off <= 1e-17 * diagonal) break;
    for (const [p, q] of PAIRS) {
      const entry = a[p]![q]!;
      if (entry === 0) continue;
      const [c, s] = rotation((a[q]![q]! - a[p]![p]!) / (2 * entry));
      turnColumns(a, p, q, c, s);
      turnRows(a, p, q, c, s);
      turnColumns(v, p, q, c, s);
    }
  }
  const order = [0, 1, 2].toSorted((i, j) => a[i]![i]! - a[j]![j]!);
  return {
    values: order.map((at) => a[at]![at]!) as Triple,
    vectors: order.map((at) => columnOf(v, at)) as [Triple, Triple, Triple],
  };
}

/**
 * How far points spread, largest first, and in which directions: the singular values of the points less
 * their mean. The rotations work on the points themselves, so that small values keep their digits; those
 * of a covariance matrix would lose half of them, and with them the test whether points lie in a plane.
 */
export function spread(points: readonly (readonly number[])[]): {
  values: number[];
  directions: [Triple, Triple, Triple];
} {
  const mean = [0, 1, 2].map(
    (at) => points.reduce((sum, point) => sum + point[at]!, 0) / points.length,
  );
  const rows = points.map((point) => mean.map((middle, at) => point[at]! - middle));
  const v = identity();
  for (let sweep = 0; sweep < MAX_SWEEPS; sweep += 1) {
    let hasTurned = false;
    for (const [i, j] of PAIRS) {
      let [alpha, beta, gamma] = [0, 0, 0];
      for (const row of rows) {
        alpha += row[i]! ** 2;
        beta += row[j]! ** 2;
        gamma += row[i]! * row[j]!;
      }
      if (gamma === 0 || Math.abs(gamma) <= 1e-17 * Math.sqrt(alpha * beta)) continue;
      const [c, s] = rotation((beta - alpha) / (2 * gamma));
      turnColumns(rows, i, j, c, s);
      turnColumns(v, i, j, c, s);
      hasTurned = true;
    }
    if (!hasTurned) break;
  }
  const lengths = [0, 1, 2].map((at) =>
    Math.sqrt(rows.reduce((sum, row) => sum + row[at]! ** 2, 0)),
  );
  const order = [0, 1, 2].toSorted((i, j) => lengths[j]! - lengths[i]!);
  return {
    values: order.slice(0, points.length).map((at) => lengths[at]!),
    directions: order.map((at) => columnOf(v, at)) as [Triple, Triple, Triple],
  };
}

/** The matrix X with `a` X = `b`, by elimination with partial pivoting. */
export function solve(
  a: readonly (readonly number[])[],
  b: readonly (readonly number[])[],
): number[][] {
  const left = a.map((row) => [...row]);
  const right = b.map((row) => [...row]);
  for (let column = 0; column < left.length; column += 1) {
    let pivot = column;
    for (let row = column + 1; row < left.length; row += 1) {
      if (Math.abs(left[row]![column]!) > Math.abs(left[pivot]![column]!)) pivot = row;
    }
    if (left[pivot]![column] === 0) throw new RangeError('Singular matrix');
    for (const rows of [left, right]) [rows[column], rows[pivot]] = [rows[pivot]!, rows[column]!];
    for (let row = column + 1; row < left.length; row += 1) {
      const factor = left[row]![column]! / left[column]![column]!;
      if (factor === 0) continue;
      for (const rows of [left, right]) {
        const above = rows[column]!;
        for (let at = rows === left ? column : 0; at < above.length; at += 1) {
          rows[row]![at]! -= factor * above[at]!;
        }
      }
    }
  }
  for (let row = left.length - 1; row >= 0; row -= 1) {
    for (let column = 0; column < right[row]!.length; column += 1) {
      let value = right[row]![column]!;
      for (let at = row + 1; at < left.length; at += 1)
        value -= left[row]![at]! * right[at]![column]!;
      right[row]![column] = value / left[row]![row]!;
    }
  }
  return right;
}

const identity = (): number[][] => [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

const columnOf = (rows: readonly (readonly number[])[], at: number) => rows.map((row) => row[at]!);

/** Cosine and sine of the smaller rotation that makes the entry vanish from which `slope` comes. */
function rotation(slope: number): [cosine: number, sine: number] {
  const tangent = (slope < 0 ? -1 : 1) / (Math.abs(slope) + Math.sqrt(slope * slope + 1));
  const cosine = 1 / Math.sqrt(tangent * tangent + 1);
  return [cosine, tangent * cosine];
}

function turnColumns(rows: number[][], i: number, j: number, c: number, s: number): void {
  for (const row of rows) [row[i], row[j]] = [c * row[i]! - s * row[j]!, s * row[i]! + c * row[j]!];
}

function turnRows(rows: number[][], i: number, j: number, c: number, s: number): void {
  const [above, below] = [[...rows[i]!], [...rows[j]!]];
  rows[i] = above.map((entry, at) => c * entry - s * below[at]!);
  rows[j] = above.map((entry, at) => s * entry + c * below[at]!);
}
