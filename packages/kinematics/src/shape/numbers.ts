/**
 * Guards that narrow unknown input to finite numbers, turning away NaN, infinities and numeric
 * strings.
 */
export function isPositive(value: unknown): value is number {
  return typeof value === 'number' && value > 0 && value < Infinity;
}

export function areFinite(values: readonly unknown[]): values is readonly number[] {
  return Array.from(values).every(Number.isFinite); // `every` alone passes over holes
}
