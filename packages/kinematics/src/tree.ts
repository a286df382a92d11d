import type { MechanismDocument, MechanismIssue, MechanismJoint } from '@zorlen/types';
import { issue } from './issues.ts';

export interface PlacedJoint {
  readonly id: string;
  readonly joint: MechanismJoint;
}

/** The joints that hang their children on a link, by that link. */
type JointsBelow = ReadonlyMap<string, readonly PlacedJoint[]>;

/** Gives the joints from the root outwards, in breadth-first order, and what keeps them from being a tree. */
export function checkTree(mechanism: MechanismDocument): {
  issues: MechanismIssue[];
  joints: PlacedJoint[];
} {
  const { root, links } = mechanism;
  const { issues, attached, jointsBelow } = attachJoints(mechanism);
  if (!Object.hasOwn(links, root)) {
    const message = `Root "${root}" is not a declared link.`;
    issues.unshift(issue('UNKNOWN_LINK', ['root'], message, 'Name one of the links.'));
  }
  const reached = new Set([root]);
  const joints = walkFrom(root, jointsBelow, reached);

  const strays = Object.keys(links).filter((link) => !reached.has(link));
  // Whatever hangs from a loose link is loose too. What is left then can only hang from itself.
  const starts = strays.filter((link) => !attached.has(link));
  const loose = new Set(starts);
  for (const link of starts) walkFrom(link, jointsBelow, loose);
  for (const link of strays) issues.push(strayLink(link, root, loose.has(link)));
  return { issues, joints };
}

/** Hangs each child from the first joint that can carry it, and reports the other joints. */
function attachJoints({ root, links, joints }: MechanismDocument): {
  issues: MechanismIssue[];
  attached: ReadonlySet<string>;
  jointsBelow: JointsBelow;
} {
  const issues: MechanismIssue[] = [];
  const attached = new Set<string>();
  const jointsBelow = new Map<string, PlacedJoint[]>();
  for (const [id, joint] of Object.entries(joints)) {
    const { parent, child } = joint;
    const unknown = (['parent', 'child'] as const).filter(
      (end) => !Object.hasOwn(links, joint[end]),
    );
    for (const end of unknown) {
      const message = `Link "${joint[end]}" is not declared.`;
      issues.push(issue('UNKNOWN_LINK', ['joints', id, end], message, 'Name one of the links.'));
    }
    if (child === root || child === parent || attached.has(child)) {
      const message = `Link "${child}" cannot be the child of joint "${id}".`;
      const recovery = 'Each link but the root hangs from exactly one other link.';
      issues.push(issue('CYCLIC_GRAPH', ['joints', id, 'child'], message, recovery));
    } else if (unknown.length === 0) {
      attached.add(child);
      const siblings = jointsBelow.get(parent);
      if (siblings) siblings.push({ id, joint });
      else jointsBelow.set(parent, [{ id, joint }]);
    }
  }
  return { issues, attached, jointsBelow };
}

/** Adds every link below this one to those reached, and gives the joints that lead there. */
function walkFrom(start: string, jointsBelow: JointsBelow, reached: Set<string>): PlacedJoint[] {
  const joints: PlacedJoint[] = [];
  const queue = [start];
  for (const link of queue) {
    for (const placed of jointsBelow.get(link) ?? []) {
      joints.push(placed);
      reached.add(placed.joint.child);
      queue.push(placed.joint.child);
    }
  }
  return joints;
}

function strayLink(link: string, root: string, isLoose: boolean): MechanismIssue {
  return isLoose
    ? issue(
        'DISCONNECTED_LINK',
        ['links', link],
        `Link "${link}" is not connected to root "${root}".`,
        'Join it to the others; a "fixed" joint holds it in place.',
      )
    : issue(
        'CYCLIC_GRAPH',
        ['links', link],
        `Link "${link}" lies on or below a cycle of joints.`,
        'Remove the joint that closes the cycle, and hang the links from the root.',
      );
}
