import type { Point2 } from '../geometry/kernel.ts';
import { withoutCopies } from './drawn-twice.ts';

const GRID = 1e3; // ends that are up to a thousandth apart meet, as OpenSCAD joins them

/** Closes paths of lines that meet at their ends, as drawing programs leave them. */
export function joinEnds(drawn: readonly Point2[][]): Point2[][] {
  const keyOf = createMeetingPoints();
  const paths = withoutCopies(drawn, keyOf);
  const open = new Set<Point2[]>();
  const atEnd = new Map<string, Set<Point2[]>>();
  const closed: Point2[][] = [];
  for (const path of paths) {
    if (path.length < 2) continue;
    const ends = [keyOf(path[0]!), keyOf(path.at(-1)!)];
    if (ends[0] === ends[1]) closed.push(path.slice(0, -1));
    else {
      open.add(path);
      for (const end of ends) atEnd.set(end, (atEnd.get(end) ?? new Set()).add(path));
    }
  }
  for (const first of open) {
    open.delete(first);
    const joined = [...first];
    const start = keyOf(first[0]!);
    for (let end = keyOf(joined.at(-1)!); end !== start; end = keyOf(joined.at(-1)!)) {
      const next = [...(atEnd.get(end) ?? [])].find((path) => open.has(path));
      if (next === undefined) break;
      open.delete(next);
      joined.push(...(keyOf(next[0]!) === end ? next : next.toReversed()).slice(1));
    }
    if (joined.length > 2) closed.push(joined);
  }
  return closed;
}

/** Names the place of an end as the first one near it was named: ends in neighbouring cells of the grid are one, too. */
function createMeetingPoints(): (end: Point2) => string {
  const named = new Map<string, string>();
  const offsets = [0, -1, 1];
  return ([x, y]) => {
    const [column, row] = [Math.round(x * GRID), Math.round(y * GRID)];
    const own = `${column} ${row}`;
    const known = named.get(own);
    if (known !== undefined) return known;
    const near = offsets
      .flatMap((right) => offsets.map((up) => named.get(`${column + right} ${row + up}`)))
      .find((name) => name !== undefined);
    const name = near ?? own;
    named.set(own, name);
    return name;
  };
}
