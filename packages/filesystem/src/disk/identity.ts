import type { Stats } from 'node:fs';

interface EntryNumbers {
  readonly dev: number | bigint;
  readonly ino: number | bigint;
}

export function isSameEntry(first: EntryNumbers, second: EntryNumbers): boolean {
  return first.dev === second.dev && first.ino === second.ino;
}

/** Tells an entry also from later ones, since the number of a removed entry may already belong to a new one. */
export function identityOf({ dev, ino, birthtimeMs }: Stats): string {
  return `${dev}:${ino}:${birthtimeMs}`;
}
