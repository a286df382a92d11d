/** The middles of layers that are stacked from the lowest point up, as far as they lie below the highest one. */
export function _levels(low: number, high: number, step: number): number[] {
  const count = Math.max(0, Math.ceil((high - low) / step - 0.5 - 1e-9));
  return Array.from({ length: count }, (_, layer) => low + (layer + 0.5) * step);
}
