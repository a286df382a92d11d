/** Groups items that have keys in common, directly or by way of others. */
export function linkedGroups<Item>(
  items: readonly Item[],
  keysOf: (item: Item) => Iterable<number>,
): Item[][] {
  // Each item points towards the leader of its group, and a leader points to itself.
  const leaders = [...items.keys()];
  const leaderOf = (index: number): number => {
    let leader = index;
    while (leaders[leader] !== leader) leader = leaders[leader]!;
    leaders[index] = leader;
    return leader;
  };
  const firstWith = new Map<number, number>();
  for (const [index, item] of items.entries()) {
    for (const key of keysOf(item)) {
      // The whole group moves, not just the item: with keys [1], [2] and [1, 2], the third item
      // first joins the first, then takes it along to the second.
      leaders[leaderOf(index)] = leaderOf(firstWith.getOrInsert(key, index));
    }
  }
  const groups = Map.groupBy(items.keys(), leaderOf);
  return [...groups.values()].map((members) => members.map((index) => items[index]!));
}
