/** The length without `Math.hypot`, whose last digit may differ between engines. */
export function lengthOf(x: number, y: number, z: number): number {
  return Math.sqrt(x * x + y * y + z * z);
}
