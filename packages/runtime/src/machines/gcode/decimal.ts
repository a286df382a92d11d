/** A number as the controller reads it: plain decimals, to a tenth of a micrometre. */
export function decimal(value: number): string {
  // A wrong number would send the bit somewhere, so the line is never made.
  if (!Number.isFinite(value)) throw new RangeError(`Not a length or a speed: ${value}`);
  return String(Number(value.toFixed(4)) || 0); // also turns -0 into 0
}
