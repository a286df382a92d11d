/** A number as the controller reads it: plain decimals, to a tenth of a micrometre. */
export function decimal(value: number): string {
  return String(Number(value.toFixed(4)) || 0); // also turns -0 into 0
}
