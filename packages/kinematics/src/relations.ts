/*
 * Checks that couplings and animations refer to degrees of freedom that exist and may be driven,
 * and sorts the couplings for evaluation. Couplings are first gathered by follower, then each
 * chain is walked from follower to driver, which yields both the order and the circles. Keyframes
 * are checked last, against the same map, since a follower must not be animated. The two issue
 * builders at the end also serve the coordinates of a requested pose.
 */
import type { MechanismAnimation, MechanismCoupling, MechanismIssue } from '@zorlen/types';
import { issue, type IssuePath } from './issues.ts';

export interface MechanismMotion {
  readonly couplings?: readonly MechanismCoupling[] | undefined;
  readonly animations?: readonly MechanismAnimation[] | undefined;
}

/** The couplings by follower. */
type CouplingOf = ReadonlyMap<string, MechanismCoupling>;

/**
 * Checks what couplings and animations refer to, and gives the couplings in an order in which every driver is
 * known before its followers.
 */
export function checkRelations(
  { couplings = [], animations = [] }: MechanismMotion,
  dofs: ReadonlySet<string>,
): { issues: MechanismIssue[]; couplings: MechanismCoupling[] } {
  const { issues, couplingOf } = assignFollowers(couplings, dofs);
  const { ordered, cyclic } = orderCouplings(couplingOf);
  // The ordered couplings are returned even when there are issues, and then may lack refused
  // couplings or hold circles, so they can be relied on only if the issues are empty.
  return {
    issues: [
      ...issues,
      ...couplings.flatMap((coupling, index) =>
        cyclic.has(coupling) ? [cyclicCoupling(coupling, ['couplings', index])] : [],
      ),
      ...animations.flatMap((animation, index) =>
        checkDrivers(animation, ['animations', index], dofs, couplingOf),
      ),
    ],
    couplings: ordered,
  };
}

function assignFollowers(
  couplings: readonly MechanismCoupling[],
  dofs: ReadonlySet<string>,
): { issues: MechanismIssue[]; couplingOf: CouplingOf } {
  const issues: MechanismIssue[] = [];
  const couplingOf = new Map<string, MechanismCoupling>();
  for (const [index, coupling] of couplings.entries()) {
    const unknown = (['driver', 'follower'] as const).filter((end) => !dofs.has(coupling[end]));
    for (const end of unknown) issues.push(unknownDof(coupling[end], ['couplings', index, end]));
    // Of two couplings with one follower the first is kept, so each follower has a single driver.
    // A coupling with an unknown end is never stored, and so doesn't make a later one count as a
    // second.
    if (couplingOf.has(coupling.follower)) {
      const message = `"${coupling.follower}" is already the follower of another coupling.`;
      const path = ['couplings', index, 'follower'];
      issues.push(issue('DRIVEN_FOLLOWER', path, message, 'Let one coupling alone drive it.'));
    } else if (unknown.length === 0) {
      couplingOf.set(coupling.follower, coupling);
    }
  }
  return { issues, couplingOf };
}

/** Walks from each coupling to what drives it, and meets every coupling once. */
function orderCouplings(couplingOf: CouplingOf): {
  ordered: MechanismCoupling[];
  cyclic: ReadonlySet<MechanismCoupling>;
} {
  const ordered = new Set<MechanismCoupling>();
  const cyclic = new Set<MechanismCoupling>();
  for (const start of couplingOf.values()) {
    const chain = new Set<MechanismCoupling>();
    let next: MechanismCoupling | undefined = start;
    // A walk ends at a driver that no coupling moves, at a coupling sorted by an earlier walk, or
    // at one met in this walk, which closes a circle. Without the last test a circle would never
    // end.
    while (next && !ordered.has(next) && !chain.has(next)) {
      chain.add(next);
      next = couplingOf.get(next.driver);
    }
    // The walk went from follower to driver. If a lever follows a rod and the rod a cam, the chain
    // is lever, rod, and reversed it is rod, lever.
    const driversFirst = [...chain].toReversed();
    if (next && chain.has(next)) {
      // Couplings that merely hang on a circle aren't part of it. If d follows a, a follows b and
      // b follows a, the chain d, a, b closes at a; reversed it is b, a, d, and the slice keeps b
      // and a.
      const circle = driversFirst.slice(0, driversFirst.indexOf(next) + 1);
      for (const coupling of circle) cyclic.add(coupling);
    }
    // Circles are added too, so that no later start walks them and reports them again.
    for (const coupling of driversFirst) ordered.add(coupling);
  }
  return { ordered: [...ordered], cyclic };
}

function checkDrivers(
  { keyframes }: MechanismAnimation,
  path: IssuePath,
  dofs: ReadonlySet<string>,
  couplingOf: CouplingOf,
): MechanismIssue[] {
  return keyframes.flatMap(({ coordinates }, position) =>
    Object.keys(coordinates).flatMap((id) => {
      const coordinatePath = [...path, 'keyframes', position, 'coordinates', id];
      // An unknown id gets this issue alone, as it can't be in the map of followers either.
      if (!dofs.has(id)) return [unknownDof(id, coordinatePath)];
      return couplingOf.has(id) ? [drivenFollower(id, coordinatePath, 'animate')] : [];
    }),
  );
}

function cyclicCoupling({ follower }: MechanismCoupling, path: IssuePath): MechanismIssue {
  const message = `"${follower}" drives itself through couplings.`;
  return issue('CYCLIC_COUPLING', path, message, 'Remove one coupling of the circle.');
}

export function unknownDof(id: string, path: IssuePath): MechanismIssue {
  const message = `Degree of freedom "${id}" does not exist.`;
  const recovery =
    'Use the id of a joint, followed by ".x" or the like where it moves in several ways.';
  return issue('UNKNOWN_DEGREE_OF_FREEDOM', path, message, recovery);
}

export function drivenFollower(
  id: string,
  path: IssuePath,
  verb: 'animate' | 'set',
): MechanismIssue {
  const message = `"${id}" is a coupling follower; ${verb} its driver instead.`;
  return issue('DRIVEN_FOLLOWER', path, message, 'Followers move by themselves.');
}
