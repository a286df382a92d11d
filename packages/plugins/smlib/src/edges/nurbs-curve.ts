export type Point = readonly [x: number, y: number, z: number];

export interface NurbsCurve {
  readonly degree: number;
  readonly poles: readonly Point[];
  /** As many as poles, the degree and 1. */
  readonly knots: readonly number[];
  /** One for each pole. Without them, all are 1. */
  readonly weights?: readonly number[] | null;
}

/** The point of the curve, by de Boor's algorithm. */
export function evaluateNurbs(curve: NurbsCurve, parameter: number): Point {
  const { degree, poles, knots, weights } = curve;
  const span = findSpan(curve, parameter);
  const points = Array.from({ length: degree + 1 }, (_, offset) => {
    const index = span - degree + offset;
    const [x, y, z] = poles[index]!;
    const weight = weights?.[index] ?? 1;
    return [x * weight, y * weight, z * weight, weight];
  });
  for (let level = 1; level <= degree; level += 1) {
    for (let at = degree; at >= level; at -= 1) {
      const index = span - degree + at;
      const width = knots[index + degree - level + 1]! - knots[index]!;
      const share = width === 0 ? 0 : (parameter - knots[index]!) / width;
      const point = points[at]!;
      const before = points[at - 1]!;
      for (let axis = 0; axis < 4; axis += 1) {
        point[axis] = (1 - share) * before[axis]! + share * point[axis]!;
      }
    }
  }
  const [x, y, z, weight] = points[degree] as [number, number, number, number];
  return [x / weight, y / weight, z / weight];
}

/** The index of the knot that begins the span with this parameter. The curve's end belongs to its last span. */
export function findSpan({ degree, poles, knots }: NurbsCurve, parameter: number): number {
  const last = poles.length - 1;
  if (parameter >= knots[last + 1]!) return last;
  if (parameter <= knots[degree]!) return degree;
  let low = degree;
  let high = last + 1;
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (knots[middle]! <= parameter) low = middle;
    else high = middle;
  }
  return low;
}
