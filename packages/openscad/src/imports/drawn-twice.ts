import type { Point2 } from '../geometry/kernel.ts';

type Path = readonly Point2[];

/**
 * The paths without what was drawn twice by mistake. A copy may be meant, too: a disc repeats the inner outline of the ring
 * around it, and rooms side by side repeat the line between them. So copies are left out only where everything has as many,
 * and where lines that touch each other all meet without them, but not with them.
 */
export function withoutCopies<P extends Path>(
  paths: readonly P[],
  placeOf: (end: Point2) => string,
): readonly P[] {
  const groups = groupCopies(paths);
  if (groups.length === paths.length) return paths;
  const times = groups.reduce((least, { length }) => Math.min(least, length), Infinity);
  const isRepeated = groups.every(({ length }) => length % times === 0);
  const kept = groups.map((group) => group.slice(0, isRepeated ? group.length / times : Infinity));
  const copies = new Set(kept.flatMap((group) => group.slice(1)));
  const endsOf = (path: P) => [path[0]!, path.at(-1)!].map(placeOf);
  const left = new Set(kept.flat());
  for (const lines of touching(
    paths.filter((path) => left.has(path)),
    endsOf,
  )) {
    const single = lines.filter((line) => !copies.has(line));
    if (doMeet(lines.flatMap(endsOf)) || !doMeet(single.flatMap(endsOf))) continue;
    for (const line of lines) if (copies.has(line)) left.delete(line);
  }
  return paths.filter((path) => left.has(path));
}

/** Paths with the same corners, in whichever direction. */
function groupCopies<P extends Path>(paths: readonly P[]): P[][] {
  // Single corners are only compared where their sums are equal: drawings may have a million.
  const alike = Map.groupBy(paths, (path) => {
    let [right, up] = [0, 0];
    for (const [x, y] of path) {
      right += x;
      up += y;
    }
    return `${path.length} ${Math.round(right / SAME)} ${Math.round(up / SAME)}`;
  });
  return [...alike.values()].flatMap((candidates) => {
    const groups: P[][] = [];
    for (const path of candidates) {
      const known = groups.find(([first]) => isCopy(first!, path));
      if (known) known.push(path);
      else groups.push([path]);
    }
    return groups;
  });
}

const SAME = 1e-3; // as far as ends that meet may be apart

function isCopy(one: Path, other: Path): boolean {
  const isAt = ([x, y]: Point2, [u, v]: Point2) => Math.abs(x - u) < SAME && Math.abs(y - v) < SAME;
  return (
    one.every((corner, at) => isAt(corner, other[at]!)) ||
    one.every((corner, at) => isAt(corner, other.at(-1 - at)!))
  );
}

/** Lines that are joined by their ends, each with all others that it reaches. */
function* touching<P>(lines: readonly P[], endsOf: (line: P) => string[]): Generator<P[]> {
  const atEnd = new Map<string, P[]>();
  for (const line of lines) {
    for (const end of endsOf(line)) atEnd.getOrInsertComputed(end, () => []).push(line);
  }
  const left = new Set(lines);
  for (const first of left) {
    const reached = new Set([first]);
    for (const line of reached) {
      left.delete(line);
      for (const end of endsOf(line)) {
        for (const next of atEnd.get(end) ?? []) reached.add(next);
        atEnd.delete(end);
      }
    }
    yield [...reached];
  }
}

/** Whether as many lines end at each place as close it. */
function doMeet(ends: readonly string[]): boolean {
  const counts = Map.groupBy(ends, (end) => end);
  return [...counts.values()].every(({ length }) => length % 2 === 0);
}
