import type { Point } from '@zorlen/nurbs-kernel';
import { NodeGrid } from './node-grid.ts';

/** Curves that run end to end. */
export interface Chain {
  readonly curves: readonly (readonly [curve: number, reversed: boolean])[];
  readonly closed: boolean;
}

/** One end of a curve: 0 for its start, 1 for its end. */
export type CurveEnd = readonly [curve: number, side: 0 | 1];
/** For each place where curves meet, or where one ends alone, the ends there. */
export type Ends = ReadonlyMap<number, readonly CurveEnd[]>;

/** Where a curve starts and ends, or null for a whole circle or ellipse, which meets no other. */
export type CurveSpan = readonly [start: Point, end: Point] | null;

/**
 * Joins curves whose ends lie within the tolerance of each other, but never past a place where more than two meet. Curves
 * of different groups never meet.
 */
export function _chains(
  spans: readonly CurveSpan[],
  tolerance: number,
  groups: readonly unknown[] = [],
): [chains: Chain[], nodes: readonly Point[], ends: Ends] {
  const grid = new NodeGrid(tolerance);
  const ends = new Map<number, CurveEnd[]>();
  const nodesOf = spans.map((span, at) => {
    if (!span) return null;
    const nodes = [grid.nodeAt(span[0], groups[at]), grid.nodeAt(span[1], groups[at])] as const;
    for (const side of [0, 1] as const) {
      ends.getOrInsertComputed(nodes[side], () => []).push([at, side]);
    }
    return nodes;
  });

  const taken = new Set<number>();
  const walk = (curve: number, reversed: boolean) => _walk(curve, reversed, nodesOf, ends, taken);
  const chains: Chain[] = [];
  for (const [curve, nodes] of nodesOf.entries()) {
    if (nodes) continue;
    taken.add(curve);
    chains.push({ curves: [[curve, false]], closed: true });
  }
  for (const here of ends.values()) {
    if (here.length === 2) continue;
    for (const [curve, side] of here) if (!taken.has(curve)) chains.push(walk(curve, side === 1));
  }
  for (const curve of spans.keys()) if (!taken.has(curve)) chains.push(walk(curve, false));
  return [chains, grid.nodes, ends];
}

/** Follows curves from one of them on, up to a loose end, a branch, or the place where it began. */
export function _walk(
  first: number,
  startsReversed: boolean,
  nodesOf: readonly (readonly [start: number, end: number] | null)[],
  ends: Ends,
  taken: Set<number>,
): Chain {
  const curves: [curve: number, reversed: boolean][] = [];
  const start = nodesOf[first]![startsReversed ? 1 : 0];
  let [curve, reversed] = [first, startsReversed];
  while (true) {
    taken.add(curve);
    curves.push([curve, reversed]);
    const side = reversed ? 0 : 1;
    const node = nodesOf[curve]![side];
    if (node === start) return { curves, closed: true };
    const here = ends.get(node)!;
    if (here.length !== 2) return { curves, closed: false };
    const [next, nextSide] = here.find(([at, end]) => at !== curve || end !== side)!;
    if (taken.has(next)) return { curves, closed: false };
    [curve, reversed] = [next, nextSide === 1];
  }
}
