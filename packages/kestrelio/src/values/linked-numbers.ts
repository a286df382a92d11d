/**
 * The numbers below `count` in groups that pairs join, directly or by way of others. Groups come in the order of their
 * first numbers.
 */
export function _linkedNumbers(
  count: number,
  pairs: Iterable<readonly [one: number, other: number]>,
): number[][] {
  const leaders = Array.from({ length: count }, (_, at) => at);
  const leaderOf = (number: number): number => {
    let at = number;
    while (leaders[at] !== at) {
      leaders[at] = leaders[leaders[at]!]!;
      at = leaders[at]!;
    }
    return at;
  };
  for (const pair of pairs) {
    const [one, other] = pair.map(leaderOf) as [number, number];
    leaders[Math.max(one, other)] = Math.min(one, other);
  }
  return [...Map.groupBy(leaders.keys(), leaderOf).values()];
}
