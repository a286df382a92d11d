import { ModelingError } from '../kernel/errors.ts';
import '../booleans/booleans.ts';
import type { Part } from '../bodies/part.ts';
import type { Edge } from '../topology/edge.ts';
import { _lawChains } from './tangent-edges.ts';

/**
 * Rounds that meet in mitred corners. The kernel blends rounds that it makes together, so edges that meet are rounded on
 * copies of the part: what all copies have in common has rounds that run on until they cut each other. Inner edges are
 * filled, and the copies are joined.
 */
export function _mitredRounds(
  part: Part,
  edges: readonly Edge[],
  round: (places: readonly number[]) => Part,
): Part {
  const groups = groupsApart(edges);
  if (groups.length > 1 && new Set(edges.map((edge) => edge.convexity)).size > 1) {
    throw new ModelingError(
      'fillet: corners between outer and inner edges are not mitred; round the outer and the inner edges one after the other',
    );
  }
  const [first, ...others] = groups.map(round);
  if (others.length === 0) return first!;
  const isOuter = edges[0]!.convexity === 'convex';
  const result = isOuter ? first!.intersect(...others) : first!.fuse(...others);
  const problem = result._solidProblem();
  if (problem === null) return part._like(result._h);
  throw new ModelingError(
    `fillet: the corners can't be mitred (the kernel's result is ${problem}); leave mitre out to have them blended`,
  );
}

/** Places of the edges in as few groups as come easily, in which no run of edges meets another. */
function groupsApart(edges: readonly Edge[]): number[][] {
  const groups: { places: number[]; corners: Set<string> }[] = [];
  for (const run of _lawChains(edges)) {
    const corners = new Set(
      run.flatMap((place) => edges[place]!.vertices().map((vertex) => vertex._identity())),
    );
    const group = groups.find((one) => one.corners.isDisjointFrom(corners));
    if (group) {
      group.places.push(...run);
      for (const corner of corners) group.corners.add(corner);
    } else {
      groups.push({ places: run, corners });
    }
  }
  // In the order of the selection, which tells the way that a changing radius goes.
  return groups.map(({ places }) => places.toSorted((one, other) => one - other));
}
