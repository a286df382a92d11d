/** Tells which of the numbers below `count` belong together, once they are joined in pairs. */
export function createGroups(count: number): {
  /** The member that stands for the group. */
  groupOf(member: number): number;
  join(one: number, other: number): void;
} {
  const parents = Uint32Array.from({ length: count }, (_, member) => member);
  const groupOf = (member: number) => {
    let at = member;
    while (parents[at] !== at) at = parents[at] = parents[parents[at]!]!;
    return at;
  };
  return {
    groupOf,
    join(one, other) {
      parents[groupOf(one)] = groupOf(other);
    },
  };
}
