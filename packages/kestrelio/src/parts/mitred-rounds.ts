import { ModelingError } from '../kernel/errors.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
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
  const copies = groups.map(round);
  if (copies.length === 1) return copies[0]!;
  const isOuter = edges[0]!.convexity === 'convex';
  // The copies have most of their faces in common. The kernel may fail with these in one order, and not in the next.
  for (const at of copies.keys()) {
    const result = combined([...copies.slice(at), ...copies.slice(0, at)], isOuter);
    if (result && hasAllRounds(result, part, copies)) return part._like(result._h);
  }
  throw new ModelingError(
    "fillet: the corners can't be mitred, since the kernel can't combine the rounds; leave mitre out to have them blended",
  );
}

function combined([first, ...others]: readonly Part[], isOuter: boolean): Part | null {
  try {
    return isOuter ? first!.intersect(...others) : first!.fuse(...others);
  } catch (error) {
    if (!(error instanceof ModelingError) || _isCrash(error)) throw _crashOf(error);
    return null;
  }
}

/** Whether a result differs from the part by what all copies do, of which corners have some in common. */
function hasAllRounds(result: Part, part: Part, copies: readonly Part[]): boolean {
  if (result._solidProblem() !== null) return false;
  const changeOf = (one: Part) => Math.abs(part.volume - one.volume);
  const changes = copies.map(changeOf);
  const slack = 1e-6 * part.volume;
  const all = changes.reduce((sum, change) => sum + change, 0);
  const change = changeOf(result);
  return change >= Math.max(...changes) - slack && change <= all + slack;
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
