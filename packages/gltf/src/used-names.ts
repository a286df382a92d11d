/** The names given so far within one file, each with the number that its last repetition got. */
export type UsedNames = Map<string, number>;

export function claimUnique(wanted: string, used: UsedNames, separator: string): string {
  let unique = wanted;
  let number = used.get(wanted) ?? 1;
  while (used.has(unique)) {
    number += 1;
    unique = `${wanted}${separator}${number}`;
  }
  used.set(unique, 1);
  used.set(wanted, number);
  return unique;
}
