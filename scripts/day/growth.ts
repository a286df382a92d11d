/** Fewer of them tell nothing. */
export const MIN_ROUNDS = 8;

/**
 * Tells whether a figure goes on growing: all rounds of the last third are above those of the middle, and these above
 * those of the first third. The first rounds don't count, as all is loaded then.
 */
export function hasGrown(figures: readonly number[]): boolean {
  if (figures.length < MIN_ROUNDS) return false;
  const counted = figures.slice(Math.floor(figures.length / 4));
  const third = Math.floor(counted.length / 3);
  const [first, middle, last] = [
    counted.slice(0, third),
    counted.slice(third, -third),
    counted.slice(-third),
  ];
  return isAbove(middle, first) && isAbove(last, middle);
}

function isAbove(later: readonly number[], earlier: readonly number[]): boolean {
  return Math.min(...later) > Math.max(...earlier);
}
